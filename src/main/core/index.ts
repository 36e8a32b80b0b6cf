export * from './backends.ts';
export * from './data-folder.ts';
export * from './ends.ts';
export * from './events.ts';

export * from './later.ts';
export * from './paths.ts';
export * from './push.ts';
export * from './read-text.ts';
export * from './registrar.ts';
export * from './regular-file.ts';
export * from './replace-file.ts';
export * from './state.ts';
export * from './time-limit.ts';
