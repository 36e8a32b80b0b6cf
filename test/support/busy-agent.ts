/*
 * Starts the application with an agent program that only sends events at a set rate. The program's
 * source is built from the pace and written into a copy of the resources folder, which the
 * application is then given as its own. The program accepts requests that have an id, and a prompt
 * sets off the steps between `agent_start` and `agent_end`. Every prompt goes to the one session
 * created here.
 */
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startWholeApplication } from './whole-application.ts';

export interface Pace {
  perSecond: number;
  seconds: number;
  /** Source of a function that tells the application of the step with this number. */
  step: string;
  /** Source of what is told before the first step and after the last, where there is something. */
  begin?: string;
  /**
   * Runs inside the same function as `begin`, so it can use variables that `begin` declares.
   */
  finish?: string;
}

/**
 * The pieces are pasted in as text and run in another process: they can use `tell` and `reply`,
 * but no variable of the test. Steps follow the clock, not the number of ticks. At 200 per second
 * for 5 seconds, 12.5 ms make 2.5 due, so steps 0, 1 and 2 have been sent; a late tick catches up,
 * and the last step is 999.
 */
const sourceOf = ({ perSecond, seconds, step, begin = '', finish = '' }: Pace) => `
import { createInterface } from 'node:readline';
const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n');
createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  if (method === 'agent.getStatus') return send({ id, result: { status: { isRunning: false } } });
  send({ id, result: { turnId: params.turnId, accepted: true, ok: true } });
  if (method === 'agent.prompt') setImmediate(work, params);
}).on('close', () => process.exit());

function work({ sessionId, turnId }) {
  const tell = (event) =>
    send({ method: 'agent.event', params: { sessionId, turnId, ts: Date.now(), event } });
  const reply = (id) =>
    ({ id, role: 'assistant', content: '', createdAt: new Date().toISOString(), status: 'streaming' });
  const step = ${step};
  tell({ type: 'agent_start' });
  ${begin}
  const began = performance.now();
  let sent = 0;
  const timer = setInterval(() => {
    const due = Math.min(${perSecond * seconds}, (performance.now() - began) * ${perSecond / 1000});
    for (; sent < due; sent += 1) step(sent);
    if (sent < ${perSecond * seconds}) return;
    clearInterval(timer);
    ${finish}
    tell({ type: 'agent_end' });
  }, 1);
}
`;

/** The whole application, in a session whose agent answers every prompt with steps at a steady pace. */
export async function startWithBusyAgent(pace: Pace) {
  const { application, page, end } = await startWholeApplication((folder) => {
    const resourcesPath = join(folder, 'resources');
    cpSync('resources', resourcesPath, { recursive: true });
    // Fails if the copied resources already hold this folder, so the written program never mixes
    // with another.
    mkdirSync(join(resourcesPath, 'agent-runtime'));
    writeFileSync(join(resourcesPath, 'agent-runtime', 'agent-sidecar.mjs'), sourceOf(pace));
    return { resourcesPath };
  });
  const { session } = await application.invokeInternal('sessionCreate', {});
  application.events.sessions.emit({ reason: 'probe', selectSessionId: session.id });
  const prompt = () =>
    application.invokeInternal('agentPrompt', { sessionId: session.id, content: 'work' });
  return { page, prompt, end };
}
