export { Logger } from './logger.ts';
export {
  ignoreBrokenStdio,
  installMainProcessErrorHandlers,
  type MainProcessErrorRecord,
} from './process-errors.ts';
export { consoleLine, type LogChannel, type LogLevel } from './records.ts';
export { redactString } from './redaction.ts';
export { redactValue, safeJson, summarizeToolResult } from './values.ts';
