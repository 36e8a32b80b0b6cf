export * from './clone-url.ts';
export * from './folders.ts';
export * from './scope.ts';
