import type { PluginLogLine } from '#shared/plugins';

const LINES_A_SECOND = 100;
const LONGEST_LINE = 8000;

export type LogLine = Omit<PluginLogLine, 't'>;

/** Passes on what a plugin says, as long as somebody could read it. */
export function createLineLimit(log: (line: LogLine) => void): (line: LogLine) => void {
  let second = 0;
  let lines = 0;
  return ({ level, message }) => {
    const now = Math.floor(performance.now() / 1000);
    if (now !== second) {
      second = now;
      lines = 0;
    }
    lines += 1;
    if (lines <= LINES_A_SECOND) log({ level, message: message.slice(0, LONGEST_LINE) });
    else if (lines === LINES_A_SECOND + 1) {
      log({ level: 'warn', message: 'the other lines of this second are dropped' });
    }
  };
}
