/** The contract between the main process and the agent sidecar. */
export type * from './extensions.ts';
export type * from './launch.ts';
export type * from './methods.ts';
export type * from './proxy.ts';
