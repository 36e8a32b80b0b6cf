export * from './clone-url.ts';
export * from './scope.ts';
