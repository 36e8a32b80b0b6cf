/** What the agent sidecar is asked, and what it asks: the contract between the two. */
export type * from './extensions.ts';
export type * from './launch.ts';
export type * from './methods.ts';
export type * from './proxy.ts';
