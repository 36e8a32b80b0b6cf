/*
 * Runs the speech service against a local HTTP server in the role of the provider. setUp builds a
 * service with stubbed host calls and a binding for one role; the server keeps what it receives in
 * asked and replies with answer, which a test sets before it calls the service. Both are reset
 * before each test, while the server, the data folder and the recording are shared by the whole
 * file.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { createContributions, type SpeechAdapterReply } from '#main/contributions';
import type { SpeechBinding, SpeechRole } from '#shared/speech';
import { createSpeechService } from './speech.ts';

const dataDir = mkdtempSync(join(tmpdir(), 'speech-'));
/**
 * The folder of session "s", which the stubbed session.getScratchPath answers.
 */
const scratch = join(dataDir, 'scratch', 's');
const recording = join(scratch, 'a.wav');

/** The provider: keeps what it was sent, and answers what the test wants. */
const asked: { url?: string | undefined; headers: IncomingMessage['headers']; body: string }[] = [];
let answer: { status?: number; type?: string; body: string | Buffer };
const provider = createServer(async (request, response) => {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  // In latin1 each byte becomes one character, so no byte of a form is lost or merged.
  const body = Buffer.concat(chunks).toString('latin1');
  asked.push({ url: request.url, headers: request.headers, body });
  const { status = 200, type = 'application/json' } = answer;
  // The location matters only with a redirecting status, such as the 307 in a later test.
  response.writeHead(status, { 'content-type': type, location: '/elsewhere' }).end(answer.body);
});
let baseUrl = '';

beforeAll(async () => {
  mkdirSync(scratch, { recursive: true });
  writeFileSync(recording, 'sound');
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((listening) => provider.listen(0, '127.0.0.1', listening));
  // The slash at the end is there to be removed: together with "/listen" the request must arrive
  // at /v1/listen.
  baseUrl = `http://127.0.0.1:${(provider.address() as AddressInfo).port}/v1/`;
});
afterAll(() => {
  provider.close();
  rmSync(dataDir, { recursive: true });
});
beforeEach(() => {
  // Emptied in place, since the server's handler pushes to this same array.
  asked.length = 0;
  answer = { body: '{"text":" hello "}' };
});

/**
 * Configures one role only; the other stays without a binding. Members of the given binding
 * replace the usual ones, and baseUrl is read when the stub is called, after the server has
 * started.
 */
function setUp(role: SpeechRole, binding: Partial<SpeechBinding> = {}) {
  const answers: Record<string, () => unknown> = {
    'settings.get': () => ({
      speech: { [role]: { providerId: 'p', modelId: 'm', protocol: 'openai_audio', ...binding } },
    }),
    'providers.get': () => ({ provider: { id: 'p', baseUrl } }),
    'providers.getSecret': () => ({ value: 'secret' }),
    'session.getScratchPath': () => ({ path: scratch }),
  };
  const host = { isAvailable: () => true, call: async (name: string) => answers[name]?.() };
  const contributions = createContributions();
  const speech = createSpeechService({
    dataDir,
    backends: { getHost: () => host as never, host: () => host as never },
    contributions,
    logger: { app: vi.fn() },
  });
  /** A plugin that speaks the protocol "own". */
  const adapt = (reply: SpeechAdapterReply) => {
    // A mock, so that a test can look at what the plugin was given.
    const handle = vi.fn(async () => reply);
    const adapter = { pluginId: 'x', protocol: 'own', label: 'Own', roles: [role], handle };
    contributions.add('speechAdapters', {}, adapter);
    return handle;
  };
  return { speech, adapt };
}

const input = { sessionId: 's', path: recording };

it('sends a recording as a form, below the address of the provider', async () => {
  // The model in extra replaces the "m" of the binding but keeps its place as the first field,
  // while prompt is added at the end.
  const extra = { model: 'other', prompt: 'names' };
  const { speech } = setUp('transcribe', { extra, path: '/listen' });
  expect(await speech.transcribe({ ...input, language: 'en' })).toEqual({ text: 'hello' });
  const [{ url, headers, body } = { headers: {}, body: '' }] = asked;
  expect([url, headers.authorization]).toEqual(['/v1/listen', 'Bearer secret']);
  // Captures the name, the file name if there is one, and the content of each part. The optional
  // group in the middle skips the type line that only the file's part has.
  const fields = [...body.matchAll(/name="(\w+)"(?:; filename="(.*)")?\r\n(?:.+\r\n)?\r\n(.*)/g)];
  expect(fields.map(([, ...field]) => field)).toEqual([
    ['model', undefined, 'other'],
    ['language', undefined, 'en'],
    ['prompt', undefined, 'names'],
    ['file', 'a.wav', 'sound'],
  ]);
});

it('says a text into a new file of the session', async () => {
  // The parameter after the semicolon must not reach the media type or the data URL.
  answer = { type: 'audio/mpeg; x', body: 'spoken' };
  const { speech } = setUp('synthesize', { voice: 'ash' });
  // The spaces around the text are trimmed before sending. The format is sent to the provider and
  // also names the ending of the file, although the answer's type is audio/mpeg.
  const spoken = await speech.synthesize({ sessionId: 's', text: ' hello ', format: 'opus' });
  expect(JSON.parse(asked[0]?.body ?? '')).toEqual({
    model: 'm',
    input: 'hello',
    voice: 'ash',
    response_format: 'opus',
  });
  expect(spoken).toMatchObject({
    mimeType: 'audio/mpeg',
    dataUrl: 'data:audio/mpeg;base64,c3Bva2Vu',
  });
  expect(basename(spoken.path)).toMatch(/^speech-.*\.opus$/);
  expect(readFileSync(spoken.path, 'utf8')).toBe('spoken');
});

it('has a chat model speak, in the manner that was asked for', async () => {
  // The answer does not name a type for its audio, so the audio/mpeg expected below comes from the
  // binding's format mp3.
  answer = { body: '{"choices":[{"message":{"audio":{"data":"c3Bva2Vu"}}}]}' };
  // The style has to turn into a user message, while seed stays a field of the request.
  const extra = { style: 'softly', seed: '1' };
  const { speech } = setUp('synthesize', { protocol: 'openai_chat_audio', format: 'mp3', extra });
  expect(await speech.synthesize({ sessionId: 's', text: 'hello' })).toMatchObject({
    mimeType: 'audio/mpeg',
  });
  expect(JSON.parse(asked[0]?.body ?? '')).toEqual({
    model: 'm',
    messages: [
      { role: 'user', content: 'softly' },
      { role: 'assistant', content: 'hello' },
    ],
    audio: { format: 'mp3', voice: 'alloy' },
    seed: '1',
  });
});

it('sends what a plugin describes with the key that no plugin sees', async () => {
  answer = { body: '{"results":[{"words":"hello"}]}' };
  const { speech, adapt } = setUp('transcribe', { protocol: 'own' });
  // No adapter speaks "own" yet, so the role is configured but not available. Adding one changes
  // that for the same service, as the protocols are gathered anew on each call.
  expect((await speech.status()).transcribe).toMatchObject({ configured: true, available: false });
  // Written in capitals to show that the plugin's header is replaced whatever its letter case,
  // while its other headers pass.
  const headers = { AUTHORIZATION: 'Bearer stolen', 'x-a': '1' };
  const body = { type: 'raw', mimeType: 'audio/x', bytes: 'sound' };
  const url = `${baseUrl}own`;
  const call = { url, headers, body, parse: 'json-path', jsonPath: 'results.0.words' } as const;
  const handle = adapt({ kind: 'http', call });
  expect((await speech.status()).transcribe).toMatchObject({ available: true });
  expect(await speech.transcribe(input)).toEqual({ text: 'hello' });
  expect(asked[0]).toMatchObject({
    url: '/v1/own',
    headers: { authorization: 'Bearer secret', 'x-a': '1', 'content-type': 'audio/x' },
  });
  // The mock holds the arguments the plugin received, and the key must not be among them.
  expect(JSON.stringify(handle.mock.calls)).not.toContain('secret');
});

it('gives neither key nor recording to another address', async () => {
  // Covers three ways to another address: the call of a plugin, the path in a binding, and a
  // redirect by the provider.
  const other = 'https://elsewhere.example/v1';
  const outside = 'speech request URL must stay on the provider origin';
  const { speech, adapt } = setUp('transcribe', { protocol: 'own' });
  adapt({ kind: 'http', call: { url: other, parse: 'json-text' } });
  await expect(speech.transcribe(input)).rejects.toThrow(outside);
  const builtin = setUp('transcribe', { path: other }).speech;
  await expect(builtin.transcribe(input)).rejects.toThrow(outside);
  // A 307 asks for the same method and body again, so following it would hand on the recording.
  // fetch has to fail instead.
  answer = { status: 307, body: '' };
  await expect(setUp('transcribe').speech.transcribe(input)).rejects.toMatchObject({
    errorCode: 'NETWORK_ERROR',
  });
  // Only the redirected request reached the server; the other two were refused before sending.
  expect(asked).toHaveLength(1);
});

it('reads files of the session alone', async () => {
  const { speech } = setUp('transcribe');
  const link = join(scratch, 'link.wav');
  writeFileSync(join(dataDir, 'secret'), 'secret');
  symlinkSync(join(dataDir, 'secret'), link);
  // A file outside, the folder itself, and a link inside that leads out. The link passes the check
  // of the given path and fails on its real one.
  for (const path of [join(dataDir, 'secret'), scratch, link]) {
    await expect(speech.transcribe({ ...input, path })).rejects.toThrow(
      'speech input must be a session file',
    );
  }
  // A path inside the folder without a file is reported as missing, not as outside.
  await expect(speech.transcribe({ ...input, path: join(scratch, 'b.wav') })).rejects.toThrow(
    'speech input file is missing',
  );
  expect(asked).toEqual([]);
});

// An empty body gives way to the status in the message, and a body with text becomes the message.
// In the last row the blank text counts, not the transcript beside it.
it.each([
  [{ status: 401, body: '' }, 'PROVIDER_UNAUTHORIZED', 'speech provider returned 401'],
  [{ status: 500, body: '' }, 'PROVIDER_ERROR', 'speech provider returned 500'],
  [{ status: 500, body: 'busy' }, 'PROVIDER_ERROR', 'busy'],
  [{ body: '{"text":" ","transcript":"x"}' }, 'PROVIDER_ERROR', 'speech response had no text'],
])('tells what the provider means by %j', async (given, errorCode, message) => {
  answer = given;
  const { speech } = setUp('transcribe');
  await expect(speech.transcribe(input)).rejects.toMatchObject({ errorCode, message });
});

it('pays for no speech that it has no place for', async () => {
  // The role is configured, so the missing session is the sole reason to fail, and it must do so
  // before the provider is asked.
  const { speech } = setUp('synthesize');
  await expect(speech.synthesize({ text: 'hello' })).rejects.toThrow('sessionId is required');
  expect(asked).toEqual([]);
});
