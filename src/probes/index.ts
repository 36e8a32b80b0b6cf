/** Runs of the whole application that watch themselves, tell what they saw, and end. */
export { runBootProbe } from './boot.ts';
export { runSupervisionProbe } from './supervision.ts';
export { type TerminalRoadOptions, walkTerminalRoad } from './terminal-road.ts';
