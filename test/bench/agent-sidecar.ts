// How fast a reply gets through the agent sidecar, against reading the same stream alone, and how
// late its pieces are at the pace of a fast model.
import { performance } from 'node:perf_hooks';
import { type ModelAnswer, piece, send, usage } from '#test/scripted-model';
import { startSidecar } from '#test/sidecar';

const PIECES = 50_000;
const PACED_PER_SECOND = 2_000;
const PACED_SECONDS = 3;

const finish: ModelAnswer = (response) => {
  send(response, { choices: [{ delta: {}, finish_reason: 'stop' }] }, usage(1, 1), '[DONE]');
  response.end();
};

/** Writes the whole reply as fast as the reader takes it. */
const flood: ModelAnswer = async (response, call) => {
  for (let index = 0; index < PIECES; index += 1) {
    send(response, piece(`word${index % 10} `));
    if (response.writableNeedDrain) await new Promise((resolve) => response.once('drain', resolve));
  }
  await finish(response, call);
};

/** Writes pieces that hold the time at which they were written, at a steady pace. */
const pace: ModelAnswer = async (response, call) => {
  const began = performance.now();
  const total = PACED_PER_SECOND * PACED_SECONDS;
  for (let sent = 0; sent < total; ) {
    const due = Math.min(total, ((performance.now() - began) / 1000) * PACED_PER_SECOND);
    for (; sent < due; sent += 1) {
      send(response, piece(`${(performance.timeOrigin + performance.now()).toFixed(2)} `));
    }
    await new Promise((resolve) => setTimeout(resolve, 1));
  }
  await finish(response, call);
};

const sidecar = await startSidecar();
sidecar.model.script(flood, flood, pace);

async function readAlone(): Promise<number> {
  const began = performance.now();
  const response = await fetch(`${sidecar.model.baseUrl}/chat/completions`, {
    method: 'POST',
    body: '{}',
  });
  let pieces = 0;
  let rest = '';
  for await (const chunk of response.body ?? []) {
    const events = (rest + Buffer.from(chunk).toString()).split('\n\n');
    rest = events.pop() ?? '';
    for (const event of events) {
      if (event.startsWith('data: {')) JSON.parse(event.slice(6));
      pieces += 1;
    }
  }
  return (pieces / (performance.now() - began)) * 1000;
}
const baseline = await readAlone();

const began = performance.now();
await sidecar.prompt('Flood');
await sidecar.ended();
const rate = (PIECES / (performance.now() - began)) * 1000;
const text = sidecar.all('message_update').map(({ deltaText }) => deltaText ?? '');
if (text.join('').split(' ').length !== PIECES + 1) throw new Error('Pieces got lost');

console.log(`reading the stream alone:   ${Math.round(baseline)} pieces a second`);
console.log(`through the sidecar:        ${Math.round(rate)} pieces a second`);
console.log(`ratio:                      ${(rate / baseline).toFixed(2)}`);

const delays: number[] = [];
const seen = sidecar.events.length;
await sidecar.prompt('Pace');
await sidecar.ended();
for (const { event, ts } of sidecar.events.slice(seen)) {
  if (event.type !== 'message_update') continue;
  for (const sent of (event.deltaText ?? '').trim().split(' ')) delays.push(ts - Number(sent));
}
delays.sort((left, right) => left - right);
const at = (share: number) => `${delays[Math.floor(delays.length * share)]?.toFixed(1)} ms`;
console.log(`at ${PACED_PER_SECOND} pieces a second, from the service to the sidecar's output:`);
console.log(`median ${at(0.5)}, 99 % within ${at(0.99)}, longest ${at(0.9999)}`);
await sidecar.stop();
