export * from './is-folder.ts';
export * from './path-is-within.ts';
export * from './regular-file.ts';
export * from './remove-leftover.ts';
export * from './replace-file.ts';
export * from './scratch-folder.ts';
export * from './servers.ts';
