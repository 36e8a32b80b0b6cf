// How far the window is behind the agent while a reply streams in at 2,000 updates a second, on the
// whole way: the sidecar's output, the main process, the bridge, the page's own listener.
import { IPC } from '#shared/ipc';
import { startWithBusyAgent } from '#test/busy-agent';

const UPDATES_PER_SECOND = 2000;
const SECONDS = 5;
const ROUNDS = 3;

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

const { page, prompt, end } = await startWithBusyAgent({
  perSecond: UPDATES_PER_SECOND,
  seconds: SECONDS,
  begin: `const message = reply(turnId); tell({ type: 'message_start', message });`,
  step: `() => tell({ type: 'message_update', message, stream: 'delta', deltaText: 'word ' })`,
  finish: `tell({ type: 'message_end', message: { ...message, status: 'complete', content: 'word '.repeat(sent) } });`,
});

console.log(`${UPDATES_PER_SECOND} updates a second for ${SECONDS} s, from the agent to the page:`);
for (let round = 0; round < ROUNDS; round += 1) {
  const heard = page.evaluate(LISTEN) as Promise<number[]>;
  await prompt();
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
