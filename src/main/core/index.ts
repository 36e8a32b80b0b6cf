export * from './data-folder.ts';
export * from './host.ts';
export * from './later.ts';
export * from './paths.ts';
export * from './push.ts';
export * from './registrar.ts';
export * from './replace-file.ts';
export * from './state.ts';
