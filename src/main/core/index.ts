export * from './data-folder.ts';
export * from './later.ts';
export * from './paths.ts';
export * from './push.ts';
export * from './registrar.ts';
export * from './state.ts';
