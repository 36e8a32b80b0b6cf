// How fast a reply gets through the agent sidecar in each of the formats, against reading the same
// stream alone, and how late its pieces are at the pace of a fast model.
import type { ServerResponse } from 'node:http';
import { performance } from 'node:perf_hooks';
import { type ModelAnswer, piece, send, usage } from '#test/scripted-model';
import { startSidecar } from '#test/sidecar';

const PIECES = 50_000;
/**
 * Together with the seconds below this makes 2,000 × 3 = 6,000 paced pieces for each format.
 */
const PACED_PER_SECOND = 2_000;
const PACED_SECONDS = 3;

/**
 * The events of one streamed reply: `begin` goes out once, `piece` wraps each bit of text, and
 * `end` closes the reply. A plain string such as `[DONE]` has no type and is sent without a name.
 */
interface Format {
  begin: object[];
  piece(text: string): object;
  end: (object | string)[];
}

/**
 * The keys are also passed to the provider as its `apiStyle`, so each must match the events listed
 * under it.
 */
const FORMATS: Record<'chat_completions' | 'responses' | 'anthropic_messages', Format> = {
  chat_completions: {
    begin: [],
    piece,
    end: [{ choices: [{ delta: {}, finish_reason: 'stop' }] }, usage(1, 1), '[DONE]'],
  },
  responses: {
    begin: [
      {
        type: 'response.output_item.added',
        output_index: 0,
        item: { type: 'message', content: [] },
      },
    ],
    piece: (delta) => ({ type: 'response.output_text.delta', output_index: 0, delta }),
    end: [{ type: 'response.completed', response: { status: 'completed' } }],
  },
  anthropic_messages: {
    begin: [{ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } }],
    piece: (text) => ({
      type: 'content_block_delta',
      index: 0,
      delta: { type: 'text_delta', text },
    }),
    end: [{ type: 'message_delta', delta: { stop_reason: 'end_turn' } }, { type: 'message_stop' }],
  },
};

/** Sends events with their names, without which some clients do not see them. */
function sendNamed(response: ServerResponse, ...events: (object | string)[]): void {
  for (const event of events) {
    if (typeof event === 'object' && 'type' in event) {
      // The first write fixes the headers of a response, so `send` goes first while they are still
      // open.
      if (!response.headersSent) send(response);
      // The name line has to come directly before its data, as a blank line ends an event in this
      // kind of stream.
      response.write(`event: ${event.type}\n`);
    }
    send(response, event);
  }
}

/** Writes the whole reply as fast as the reader takes it. */
const flood =
  (format: Format): ModelAnswer =>
  async (response) => {
    sendNamed(response, ...format.begin);
    for (let index = 0; index < PIECES; index += 1) {
      // Each piece ends in its only space, which lets the pieces be counted later even if several
      // were joined on the way.
      sendNamed(response, format.piece(`word${index % 10} `));
      // Without this wait, whatever the reader has not taken yet would pile up in memory.
      if (response.writableNeedDrain) {
        await new Promise((resolve) => response.once('drain', resolve));
      }
    }
    sendNamed(response, ...format.end);
    response.end();
  };

/** Writes pieces that hold the time at which they were written, at a steady pace. */
const pace =
  (format: Format): ModelAnswer =>
  async (response) => {
    sendNamed(response, ...format.begin);
    const began = performance.now();
    const total = PACED_PER_SECOND * PACED_SECONDS;
    for (let sent = 0; sent < total; ) {
      // The number due follows from the clock, not from the count of rounds: after 10 ms, 20
      // pieces are due. A timer that fires late is made up for in the next round, and the total is
      // never exceeded.
      const due = Math.min(total, ((performance.now() - began) / 1000) * PACED_PER_SECOND);
      for (; sent < due; sent += 1) {
        // Adding `timeOrigin` turns the process's own clock into milliseconds since the epoch,
        // which can be compared with the `ts` of an event.
        const now = (performance.timeOrigin + performance.now()).toFixed(2);
        sendNamed(response, format.piece(`${now} `));
      }
      await new Promise((resolve) => setTimeout(resolve, 1));
    }
    sendNamed(response, ...format.end);
    response.end();
  };

const sidecar = await startSidecar();

async function readAlone(): Promise<number> {
  const began = performance.now();
  const response = await fetch(sidecar.model.baseUrl, { method: 'POST', body: '{}' });
  let pieces = 0;
  let rest = '';
  for await (const chunk of response.body ?? []) {
    const events = (rest + Buffer.from(chunk).toString()).split('\n\n');
    // A chunk can end in the middle of an event. The last part after splitting is unfinished or
    // empty, so it is kept and put before the next chunk.
    rest = events.pop() ?? '';
    for (const event of events) {
      const data = event.slice(event.indexOf('data: ') + 6);
      // Parsing is part of the baseline, since a client has to do it too; `[DONE]` is not an
      // object and is passed over.
      if (data.startsWith('{')) JSON.parse(data);
      pieces += 1;
    }
  }
  return (pieces / (performance.now() - began)) * 1000;
}

for (const [apiStyle, format] of Object.entries(FORMATS)) {
  await sidecar.reset();
  // The order matters: the first flood is for `readAlone`, the second for the `Flood` prompt and
  // the paced answer for the `Pace` prompt.
  sidecar.model.script(flood(format), flood(format), pace(format));
  const provider = { ...sidecar.launch().provider, apiStyle: apiStyle as keyof typeof FORMATS };
  const baseline = await readAlone();

  const began = performance.now();
  await sidecar.prompt('Flood', { provider });
  await sidecar.ended();
  const rate = (PIECES / (performance.now() - began)) * 1000;
  const text = sidecar.all('message_update').map(({ deltaText }) => deltaText ?? '');
  // Splitting `a b ` at its spaces gives three parts for two pieces, hence the one more.
  if (text.join('').split(' ').length !== PIECES + 1) throw new Error('Pieces got lost');

  console.log(`\n${apiStyle}`);
  console.log(`reading the stream alone:   ${Math.round(baseline)} pieces a second`);
  console.log(`through the sidecar:        ${Math.round(rate)} pieces a second`);
  console.log(`ratio:                      ${(rate / baseline).toFixed(2)}`);

  const delays: number[] = [];
  // Marks where the events of the flood end, since its words hold no times.
  const seen = sidecar.events.length;
  await sidecar.prompt('Pace', { provider });
  await sidecar.ended();
  for (const { event, ts } of sidecar.events.slice(seen)) {
    if (event.type !== 'message_update') continue;
    // One update may carry several pieces, and each of them gets its own delay.
    for (const sent of (event.deltaText ?? '').trim().split(' ')) delays.push(ts - Number(sent));
  }
  delays.sort((left, right) => left - right);
  // With 6,000 delays in rising order, 0.5 takes index 3000, 0.99 takes 5940 and 0.9999 takes
  // 5999, which is the last.
  const at = (share: number) => `${delays[Math.floor(delays.length * share)]?.toFixed(1)} ms`;
  console.log(`at ${PACED_PER_SECOND} pieces a second, from the service to the sidecar's output:`);
  console.log(`median ${at(0.5)}, 99 % within ${at(0.99)}, longest ${at(0.9999)}`);
}
await sidecar.stop();
