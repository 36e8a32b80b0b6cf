/** The remote agent control protocol: what a host of agent sessions and its clients share. */
export { RACP_ERROR_CODES, RacpError, type RacpRemoteError } from './errors.ts';
export * from './records.ts';
export * from './roles.ts';
