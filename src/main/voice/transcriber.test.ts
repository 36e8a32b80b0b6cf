/*
 * Runs the real authorization, WAV encoding and request code against a fake account, a fake host
 * and a stubbed `fetch`. Each test builds its own world with `setUp`, prepares a transcriber from
 * it, and then hands over samples. The tables change one thing in that world, either before
 * preparing or while the request is under way, and check which error comes out. The count of
 * `fetch` calls shows that a recording is not sent again. The last test calls the encoder alone,
 * at the limits of its input.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import { TESSARY_BASE_URL } from '#shared/models';
import { platformVoiceAuthorization } from './transcriber.ts';
import { MAX_ASR_SAMPLES, pcmToWav } from './wave-file.ts';

const provider = {
  id: 'p',
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
};

function setUp() {
  // The provider is copied, so a case that changes its address or turns it off leaves the other
  // tests alone. The answers below read these fields at call time, so a later change is seen by
  // the next call.
  const stored = {
    defaultProviderId: 'p' as string | undefined,
    provider: { ...provider },
    key: 'sk-1',
  };
  const account = { epoch: 1, refusal: undefined as Error | undefined };
  const answers: Record<string, () => unknown> = {
    'settings.get': () => ({ defaultProviderId: stored.defaultProviderId }),
    'providers.get': () => ({ provider: stored.provider }),
    'providers.getSecret': () => ({ value: stored.key }),
  };
  // Each call gives a new object with the same answers, because the transcriber compares hosts by
  // identity.
  const newHost = () => ({
    isAvailable: () => true,
    call: async (name: string) => answers[name]?.(),
  });
  const backends = { host: newHost() as ReturnType<typeof newHost> | null };
  const prepare = platformVoiceAuthorization({
    backends: { getHost: () => backends.host as never },
    async assertChatAccount() {
      if (account.refusal) throw account.refusal;
      // Keeps the epoch of this call. The returned test fails once `account.epoch` has moved on,
      // as after a new sign-in.
      const { epoch } = account;
      return () => {
        if (epoch !== account.epoch) {
          throw new CodedError('auth_required', 'Account session changed');
        }
      };
    },
  });
  return { stored, account, backends, newHost, prepare };
}

type World = ReturnType<typeof setUp>;

const sent = vi.fn<typeof fetch>();
/**
 * Builds a new `Response` for each call, since a body can be read just once. Headers in `init`
 * replace the JSON content type, while a bare status keeps it.
 */
const say = (body: string, init?: ResponseInit) => async () =>
  new Response(body, { headers: { 'content-type': 'application/json' }, ...init });
/**
 * Encoded as 0, 32767, -32768 and 16384: a sample of 1 would be 32768, which 16 bits cannot hold,
 * so it is clamped. Four samples take 8 bytes after the 44 of the header.
 */
const samples = new Float32Array([0, 1, -1, 0.5]);
const { signal } = new AbortController();

beforeEach(() => {
  sent.mockReset().mockImplementation(say('{"text":" hello "}'));
  vi.stubGlobal('fetch', sent);
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => vi.unstubAllGlobals();
});

it('sends a recording to the service once, with the key of the default provider', async () => {
  const transcribe = await setUp().prepare(signal);
  expect(await transcribe(samples, signal)).toBe(' hello ');
  expect(sent).toHaveBeenCalledTimes(1);
  const [address, request] = sent.mock.calls[0] ?? [];
  expect(address).toBe(`${TESSARY_BASE_URL}/audio/transcriptions`);
  expect(request).toMatchObject({ redirect: 'error', headers: { authorization: 'Bearer sk-1' } });
  const form = request?.body as FormData;
  expect([form.get('model'), form.get('response_format')]).toEqual(['sensevoice-small', 'json']);
  const file = Buffer.from(await (form.get('file') as File).arrayBuffer());
  expect(file.toString('hex')).toBe(
    '524946462c000000' + // "RIFF", length
      '57415645666d742010000000' + // "WAVEfmt "
      '01000100803e0000007d000002001000' + // 16,000 samples of 16 bits
      '6461746108000000' + // "data"
      '0000ff7f00800040',
  );
});

it.each<[string, (world: World) => void, string]>([
  [
    'without a plan',
    ({ account }) => {
      account.refusal = new CodedError('subscription_required', 'Please select a subscription');
    },
    'subscription',
  ],
  [
    'signed out',
    ({ account }) => {
      account.refusal = new CodedError('auth_required', 'Sign in');
    },
    'subscription',
  ],
  [
    'without host-core',
    ({ backends }) => {
      // The account passes, but the first recheck finds no host and fails before any call is made.
      backends.host = null;
    },
    'account',
  ],
  [
    'without a provider',
    ({ stored }) => {
      stored.defaultProviderId = undefined;
    },
    'key',
  ],
  [
    "with another service's provider",
    ({ stored }) => {
      stored.provider.baseUrl = 'https://elsewhere.example/v1';
    },
    'key',
  ],
  [
    'with a provider that is off',
    ({ stored }) => {
      stored.provider.enabled = false;
    },
    'key',
  ],
  [
    'without a key',
    ({ stored }) => {
      // A key of blanks counts as none, because it is trimmed before the test.
      stored.key = ' ';
    },
    'key',
  ],
])('is not prepared %s', async (_name, change, reason) => {
  const world = setUp();
  change(world);
  await expect(world.prepare(signal)).rejects.toThrow(`asr.errors.${reason}`);
});

it.each<[string, (world: World) => void, string]>([
  [
    'another provider',
    ({ stored }) => {
      stored.defaultProviderId = 'q';
    },
    'asr.errors.account',
  ],
  [
    'another key',
    ({ stored }) => {
      stored.key = 'sk-2';
    },
    'asr.errors.account',
  ],
  [
    'another account',
    ({ account }) => {
      // This message comes from the account's own test and passes through unchanged, unlike the
      // others, which are voice failures.
      account.epoch += 1;
    },
    'Account session changed',
  ],
  [
    'a new host-core',
    (world) => {
      world.backends.host = world.newHost();
    },
    'asr.errors.account',
  ],
])('keeps a recording from %s', async (_name, change, reason) => {
  const world = setUp();
  const transcribe = await world.prepare(signal);
  // Changed while the service works, its answer is for nobody.
  sent.mockImplementationOnce(async () => {
    change(world);
    return say('{"text":"late"}')();
  });
  await expect(transcribe(samples, signal)).rejects.toThrow(reason);
  // The change is still in place, so the second attempt fails before it sends anything and the
  // count stays at one.
  await expect(transcribe(samples, signal)).rejects.toThrow(reason);
  expect(sent).toHaveBeenCalledTimes(1);
});

/**
 * The JSON around the text adds 11 characters, which puts the answer just over the limit of
 * 1,048,576 bytes.
 */
const huge = JSON.stringify({ text: 'x'.repeat(1024 * 1024) });
const json = 'Application/JSON; charset=utf-8';
it.each<[string, () => Promise<Response>, string]>([
  ['an empty text', say('{"text":""}', { headers: { 'content-type': json } }), ''],
  ['401', say('', { status: 401 }), 'unauthorized'],
  ['503', say('', { status: 503 }), 'http:503'],
  ['a page', say('<p>', { headers: { 'content-type': 'text/html' } }), 'response'],
  ['no text', say('{"text":5}'), 'response'],
  ['too much', say(huge), 'response'],
  ['nothing', () => Promise.reject(new TypeError('fetch failed')), 'network'],
])('tells what it means when the service answers %s', async (_name, answer, reason) => {
  sent.mockImplementation(answer);
  const transcribe = await setUp().prepare(signal);
  // Text and error message land in one variable, so that one table covers success and failure.
  const outcome = await transcribe(samples, signal).catch((error) => error.message);
  // An empty reason stays an empty string here, which is the transcript expected for an empty
  // text.
  expect(outcome).toBe(reason && `asr.errors.${reason}`);
  expect(sent).toHaveBeenCalledTimes(1);
});

it('ends with the wish to cancel, which is no failure of the service', async () => {
  const transcribe = await setUp().prepare(signal);
  const request = new AbortController();
  // Aborts first and then fails as a broken connection would. The abort has to win, or this would
  // be told as `network`.
  sent.mockImplementation(async () => {
    request.abort();
    throw new TypeError('terminated');
  });
  await expect(transcribe(samples, request.signal)).rejects.toMatchObject({ name: 'AbortError' });
});

it('fills a file to the last byte that the service takes', () => {
  // (26,214,400 - 44) / 2 gives 13,107,178 samples, with no byte left over.
  expect(pcmToWav(new Float32Array(MAX_ASR_SAMPLES)).length).toBe(25 * 1024 * 1024);
  expect(() => pcmToWav(new Float32Array(MAX_ASR_SAMPLES + 1))).toThrow('asr.errors.tooLarge');
  expect(() => pcmToWav(new Float32Array())).toThrow('asr.errors.empty');
  expect(() => pcmToWav(new Float32Array([Number.NaN]))).toThrow('asr.errors.audio');
});
