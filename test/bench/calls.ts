// How far the window is behind an agent that calls one tool after the other, faster than it can be
// drawn: node scripts/bench.mjs calls 200 20 is 200 calls a second for 20 seconds.
import process from 'node:process';
import { IPC } from '#shared/ipc';
import { startWithBusyAgent } from '#test/busy-agent';

const [perSecond = 200, seconds = 15] = process.argv.slice(2, 4).map(Number);
const CALLS = perSecond * seconds;

/** Reads a file of 9 KB. */
const READ = `(n) => {
  const message = reply(turnId + n);
  const toolCallId = 'call-' + turnId + n;
  const content = 'A line of a file that is read.\\n'.repeat(290);
  tell({ type: 'message_start', message });
  tell({ type: 'message_update', message, stream: 'delta', deltaText: 'I read on.' });
  tell({ type: 'message_end', message: { ...message, status: 'complete', content: 'I read on.' } });
  tell({ type: 'tool_start', toolCallId, toolName: 'Read', args: { path: 'notes-' + n + '.txt' } });
  tell({ type: 'tool_end', toolCallId, toolName: 'Read', result: { content }, isError: false });
}`;

/** Runs in the page: notes how late it hears of each call. */
const LISTEN = `globalThis.heard = [];
  wexaDesktop.on(${JSON.stringify(IPC.event.agentMessage)}, ({ ts, event }) => {
    if (event.type === 'tool_end') heard.push(Date.now() - ts);
    if (event.type === 'agent_end') globalThis.isOver = true;
  });
  0`;

const { page, prompt, end } = await startWithBusyAgent({ perSecond, seconds, step: READ });
await page.evaluate(LISTEN);

const began = Date.now();
await prompt();
const limit = began + (seconds * 10 + 10) * 1000;
while (Date.now() < limit && !(await page.evaluate('globalThis.isOver'))) {
  await new Promise((later) => setTimeout(later, 100));
}
const took = (Date.now() - began) / 1000;
const delays = (await page.evaluate('heard')) as number[];
console.log(
  `${CALLS} calls in ${seconds} s: the page had ${delays.length} after ${took.toFixed(1)} s`,
);
const step = Math.ceil(CALLS / 6);
for (let call = step; call <= delays.length; call += step) {
  console.log(`  call ${call}: ${delays[call - 1]} ms late`);
}
await end();
