// How far the window is behind the agent while a reply streams in at 2,000 updates a second, on the
// whole way: the sidecar's output, the main process, the bridge, the page's own listener.
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { IPC } from '#shared/ipc';
import { startWholeApplication } from '#test/whole-application';

const UPDATES_PER_SECOND = 2000;
const SECONDS = 5;
const ROUNDS = 3;

/** An agent that answers every prompt with words at a steady pace, each in an update of its own. */
const AGENT = `
import { createInterface } from 'node:readline';
const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n');
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  if (method === 'agent.getStatus') return send({ id, result: { status: { isRunning: false } } });
  send({ id, result: { turnId: params.turnId, accepted: true, ok: true } });
  if (method === 'agent.prompt') setImmediate(speak, params);
}).on('close', () => process.exit());

function speak({ sessionId, turnId }) {
  const tell = (event) =>
    send({ method: 'agent.event', params: { sessionId, turnId, ts: Date.now(), event } });
  const message = { id: turnId, role: 'assistant', content: '', createdAt: new Date().toISOString(), status: 'streaming' };
  tell({ type: 'agent_start' });
  tell({ type: 'message_start', message });
  const began = performance.now();
  let sent = 0;
  const timer = setInterval(() => {
    const due = Math.min(${UPDATES_PER_SECOND * SECONDS}, (performance.now() - began) * ${UPDATES_PER_SECOND / 1000});
    for (; sent < due; sent += 1) tell({ type: 'message_update', message, stream: 'delta', deltaText: 'word ' });
    if (sent < ${UPDATES_PER_SECOND * SECONDS}) return;
    clearInterval(timer);
    tell({ type: 'message_end', message: { ...message, status: 'complete', content: 'word '.repeat(sent) } });
    tell({ type: 'agent_end' });
  }, 1);
}
`;

/** Runs in the page: answers how late each update was, once the reply has ended. */
const LISTEN = `new Promise((resolve) => {
  const delays = [];
  const stop = wexaDesktop.on(${JSON.stringify(IPC.event.agentMessage)}, ({ ts, event }) => {
    if (event.type === 'message_update') delays.push(Date.now() - ts);
    if (event.type !== 'agent_end') return;
    stop();
    resolve(delays);
  });
})`;

const { application, page, end } = await startWholeApplication((folder) => {
  const resourcesPath = join(folder, 'resources');
  cpSync('resources', resourcesPath, { recursive: true });
  mkdirSync(join(resourcesPath, 'agent-runtime'));
  writeFileSync(join(resourcesPath, 'agent-runtime', 'agent-sidecar.mjs'), AGENT);
  return { resourcesPath };
});
const { session } = await application.invokeInternal('sessionCreate', {});
application.events.sessions.emit({ reason: 'probe', selectSessionId: session.id });

console.log(`${UPDATES_PER_SECOND} updates a second for ${SECONDS} s, from the agent to the page:`);
for (let round = 0; round < ROUNDS; round += 1) {
  const heard = page.evaluate(LISTEN) as Promise<number[]>;
  await application.invokeInternal('agentPrompt', { sessionId: session.id, content: 'speak' });
  const delays = await heard;
  const last = delays.at(-1);
  const sorted = delays.toSorted((left, right) => left - right);
  const at = (share: number) => sorted[Math.floor(sorted.length * share)];
  console.log(
    `  ${delays.length} arrived, the last ${last} ms after it was sent; ` +
      `median ${at(0.5)} ms, 99 % within ${at(0.99)} ms, longest ${sorted.at(-1)} ms`,
  );
}

await end();
