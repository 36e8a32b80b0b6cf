/** Runs of the whole application that watch themselves, tell what they saw, and end. */
export { runBootProbe } from './boot.ts';
export { runCaptureProbe } from './capture.ts';
export { runPlanUiProbe } from './plan-ui.ts';
export { runSupervisionProbe } from './supervision.ts';
export { walkTerminalRoad } from './terminal-road.ts';
