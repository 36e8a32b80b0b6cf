export { Logger } from './logger.ts';
export { ignoreBrokenStdio, installMainProcessErrorHandlers } from './process-errors.ts';
export { summarizeToolResult } from './values.ts';
