// How far the window is behind an agent that calls one tool after the other, faster than it can be
// drawn: node scripts/bench.mjs calls 200 20 is 200 calls a second for 20 seconds.
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { IPC } from '#shared/ipc';
import { startWholeApplication } from '#test/whole-application';

const [perSecond = 200, seconds = 15] = process.argv.slice(2, 4).map(Number);
const CALLS = perSecond * seconds;

/** An agent that answers every prompt by reading files of 9 KB, one after the other. */
const AGENT = `
import { createInterface } from 'node:readline';
const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n');
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  if (method === 'agent.getStatus') return send({ id, result: { status: { isRunning: false } } });
  send({ id, result: { turnId: params.turnId, accepted: true, ok: true } });
  if (method === 'agent.prompt') setImmediate(work, params);
}).on('close', () => process.exit());

const content = 'A line of a file that is read.\\n'.repeat(290);
function work({ sessionId, turnId }) {
  const tell = (event) =>
    send({ method: 'agent.event', params: { sessionId, turnId, ts: Date.now(), event } });
  const call = (n) => {
    const message = { id: turnId + n, role: 'assistant', content: '', createdAt: new Date().toISOString(), status: 'streaming' };
    const toolCallId = 'call-' + turnId + n;
    tell({ type: 'message_start', message });
    tell({ type: 'message_update', message, stream: 'delta', deltaText: 'I read on.' });
    tell({ type: 'message_end', message: { ...message, status: 'complete', content: 'I read on.' } });
    tell({ type: 'tool_start', toolCallId, toolName: 'Read', args: { path: 'notes-' + n + '.txt' } });
    tell({ type: 'tool_end', toolCallId, toolName: 'Read', result: { content }, isError: false });
  };
  tell({ type: 'agent_start' });
  const began = performance.now();
  let sent = 0;
  const timer = setInterval(() => {
    const due = Math.min(${CALLS}, (performance.now() - began) * ${perSecond / 1000});
    for (; sent < due; sent += 1) call(sent);
    if (sent < ${CALLS}) return;
    clearInterval(timer);
    tell({ type: 'agent_end' });
  }, 1);
}
`;

/** Runs in the page: notes how late it hears of each call. */
const LISTEN = `globalThis.heard = [];
  wexaDesktop.on(${JSON.stringify(IPC.event.agentMessage)}, ({ ts, event }) => {
    if (event.type === 'tool_end') heard.push(Date.now() - ts);
    if (event.type === 'agent_end') globalThis.isOver = true;
  });
  0`;

const { application, page, end } = await startWholeApplication((folder) => {
  const resourcesPath = join(folder, 'resources');
  cpSync('resources', resourcesPath, { recursive: true });
  mkdirSync(join(resourcesPath, 'agent-runtime'));
  writeFileSync(join(resourcesPath, 'agent-runtime', 'agent-sidecar.mjs'), AGENT);
  return { resourcesPath };
});
const { session } = await application.invokeInternal('sessionCreate', {});
application.events.sessions.emit({ reason: 'probe', selectSessionId: session.id });
await page.evaluate(LISTEN);

const began = Date.now();
await application.invokeInternal('agentPrompt', { sessionId: session.id, content: 'read' });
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
