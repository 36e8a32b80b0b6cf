/*
 * Answers two POST routes: one turns a WAV recording into text, the other turns text into WAV
 * audio. Both check the request first, then wait for `takeOrder` with a cost, and only then start
 * an external program, so a malformed request is refused before any order is taken. A recording
 * goes from the form through `readWave`, which gives its length and whether it is silent, to
 * `hearSentences`. Speech comes straight from the standard output of espeak-ng.
 */
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { trimmed } from '#shared/values';
import { type Exchange, type Route, readBody, readJson, ServiceError, sendJson } from '../http.ts';
import type { TakeOrder } from '../orders.ts';
import { hearSentences } from './ears.ts';
import { readWave } from './wave.ts';

const run = promisify(execFile);

const MODEL = 'sensevoice-small';
const COST_PER_SECOND = 10;
const MAX_SPOKEN_LENGTH = 4096;

async function readForm({ request }: Exchange): Promise<FormData> {
  const body = await readBody(request);
  const type = request.headers['content-type'] ?? '';
  try {
    // `Response` does the form parsing. It needs the request's own content type, because a
    // multipart body can only be split with the boundary named there.
    return await new Response(body, { headers: { 'content-type': type } }).formData();
  } catch {
    throw new ServiceError(400, 'The body must be a form.');
  }
}

const wrong = (param: string, message: string) => new ServiceError(400, message, { param });

async function transcribe(exchange: Exchange, takeOrder: TakeOrder): Promise<void> {
  const form = await readForm(exchange);
  const file = form.get('file');
  if (form.get('model') !== MODEL) throw wrong('model', `The only model here is '${MODEL}'.`);
  if (!(file instanceof File)) throw wrong('file', 'The recording is missing.');
  const bytes = new Uint8Array(await file.arrayBuffer());
  const wave = readWave(bytes);
  if (!wave) throw wrong('file', 'The recording must be a WAV file of 16 bits and 16 kHz, mono.');
  // Rounded up to a whole number: 1.25 seconds cost 13, not 12.5.
  await takeOrder({ kind: 'speech', cost: Math.ceil(wave.seconds * COST_PER_SECOND) });
  const heard = wave.isSilent ? '' : await hearSentences(bytes, exchange.signal);
  // Where nothing was recognized in a recording with sound, its length stands in, such as "2.0
  // seconds of speech". Silence gives an empty text.
  const text = heard || (wave.isSilent ? '' : `${wave.seconds.toFixed(1)} seconds of speech`);
  sendJson(exchange.response, 200, { text });
}

/** Has the machine's own voice say it, where there is one. */
async function speak({ request, response, signal }: Exchange, takeOrder: TakeOrder) {
  const { input, response_format: format = 'mp3' } = await readJson(request);
  const text = trimmed(input);
  if (!text || text.length > MAX_SPOKEN_LENGTH) throw wrong('input', 'There must be a short text.');
  if (format !== 'wav') throw wrong('response_format', "The only format here is 'wav'.");
  await takeOrder({ kind: 'speech', prompt: text, cost: text.length });
  const options = { signal, encoding: 'buffer', maxBuffer: 32 * 1024 * 1024 } as const;
  // The `--` ends the options, so a text such as "-5 degrees" is spoken and not taken for a flag.
  const { stdout } = await run('espeak-ng', ['--stdout', '--', text], options).catch(() => {
    throw new ServiceError(503, 'This machine has no voice: install espeak-ng.');
  });
  response.writeHead(200, { 'content-type': 'audio/wav' }).end(stdout);
}

/** Speech to text, and text to speech. */
export const speechRoutes = (takeOrder: TakeOrder): Route[] => [
  {
    method: 'POST',
    path: /^\/v1\/audio\/transcriptions$/,
    handle: (exchange) => transcribe(exchange, takeOrder),
  },
  {
    method: 'POST',
    path: /^\/v1\/audio\/speech$/,
    handle: (exchange) => speak(exchange, takeOrder),
  },
];
