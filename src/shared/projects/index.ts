export * from './clone-url.ts';
export * from './folders.ts';
export type * from './place.ts';
export * from './scope.ts';
