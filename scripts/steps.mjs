// The output of a command while it works: a line for each step, with the progress of long ones.
import process from 'node:process';

/** In a terminal the line renews itself; a file gets a new one now and then. */
const TERMINAL_MS = 500;
const FILE_MS = 5000;

/** Says what begins, and goes on telling until the task is done. */
export async function step(title, task, progress = () => '') {
  const began = performance.now();
  const { stdout } = process;
  const write = (text, end = '\n') =>
    stdout.write(stdout.isTTY ? `\r\u001b[K${text}${end === '\n' ? end : ''}` : `${text}\n`);
  const line = () => {
    const seconds = Math.round((performance.now() - began) / 1000);
    return [title, progress(), `${seconds} s`].filter(Boolean).join(' · ');
  };
  write(title, '');
  const timer = setInterval(() => write(line(), ''), stdout.isTTY ? TERMINAL_MS : FILE_MS);
  try {
    return await task;
  } finally {
    clearInterval(timer);
    write(line());
  }
}
