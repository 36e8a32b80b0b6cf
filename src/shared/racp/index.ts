/** The remote agent control protocol: what a host of agent sessions and its clients share. */

export * from './bundle.ts';
export { RacpError, type RacpRemoteError } from './errors.ts';
export * from './events.ts';
export * from './frames.ts';
export * from './methods.ts';
export * from './records.ts';
export * from './roles.ts';
