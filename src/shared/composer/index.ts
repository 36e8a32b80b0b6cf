export * from './builtin-commands.ts';
export * from './commands.ts';
export * from './files.ts';
export * from './matching.ts';
export * from './tokens.ts';
