import type { PluginHostLog } from '#shared/plugins';

const LINES_A_SECOND = 100;
const MAX_LINE_LENGTH = 8000;

/** A line as the log has it. */
export interface LogLine extends Pick<PluginHostLog, 'level' | 'message'> {
  /** Whether the plugin wrote it through its API or to its output, or its page has failed. */
  api: 'plugin.log' | 'plugin.stdio' | 'plugin.page';
}

/** Passes on what a plugin says, as long as somebody could read it. */
export function createLineLimit(log: (line: LogLine) => void): (line: LogLine) => void {
  let second = 0;
  let lines = 0;
  return ({ api, level, message }) => {
    const now = Math.floor(performance.now() / 1000);
    if (now !== second) {
      second = now;
      lines = 0;
    }
    lines += 1;
    if (lines <= LINES_A_SECOND) log({ api, level, message: message.slice(0, MAX_LINE_LENGTH) });
    else if (lines === LINES_A_SECOND + 1) {
      log({ api, level: 'warn', message: 'the other lines of this second are dropped' });
    }
  };
}
