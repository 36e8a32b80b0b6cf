// Reads which utility processes run: "+" and the number of a new one, "-" and that of one that has
// ended. When its input ends, so has the application, and whatever still runs is ended. On Windows,
// empty lines tell that the application is at work.
import process from 'node:process';
import { createInterface } from 'node:readline';

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {});

/** Seconds without a line. */
const PATIENCE = 8;

const running = new Set();
let silence = 0;

function endAll() {
  for (const pid of running) {
    try {
      process.kill(process.platform === 'win32' ? pid : -pid, 'SIGKILL');
    } catch {
      // The process has ended meanwhile.
    }
  }
}

const lines = createInterface({ input: process.stdin });
lines.on('line', (line) => {
  silence = 0;
  if (line === '') return;
  const pid = Number(line.slice(1));
  if (line.startsWith('+')) running.add(pid);
  else running.delete(pid);
});
lines.on('close', () => {
  endAll();
  process.exit();
});
// On Windows, half a message of a process halts the application until the other half comes, or the
// process ends.
if (process.platform === 'win32') {
  setInterval(() => {
    silence += 1;
    if (silence === PATIENCE) endAll();
  }, 1000);
}
