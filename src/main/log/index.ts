export { Logger } from './logger.ts';
export { ignoreBrokenStdio, installMainProcessErrorHandlers } from './process-errors.ts';
export { maskSecrets, REDACTED, SECRET_MEMBER } from './redaction.ts';
export { summarizeToolResult } from './values.ts';
