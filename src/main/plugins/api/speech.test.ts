/*
 * Tests how plugins register speech adapters and how their replies are read. The plugin is a mock
 * whose `ask` gives a fixed reply, and `find` fetches the adapter from the contributions, so a
 * request goes through `handle` to `ask` and the reply comes back checked.
 */
import { expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import type { HostCall } from './handler.ts';
import { createSpeechHandlers } from './speech.ts';

function setUp(reply: unknown = {}) {
  const contributions = createContributions();
  const handlers = createSpeechHandlers({ contributions });
  const ask = vi.fn(async () => reply);
  // The cast is needed because this call has only a few of the real one's fields.
  const callOf = (id: string) => ({ run: { id, ask }, audit() {} }) as unknown as HostCall;
  const register = (protocol: string, roles: unknown = ['transcribe'], id = 'a') =>
    handlers['speech.registerAdapter'](callOf(id), { protocol, roles });
  const find = (protocol: string) => contributions.find('speechAdapters', protocol);
  return { handlers, ask, callOf, register, find };
}

it.each([
  ['Local', ['transcribe'], 'speech protocol is invalid'],
  ['openai_audio', ['transcribe'], 'speech protocol is reserved'],
  ['taken', ['transcribe'], 'speech protocol in use: taken'],
  ['local', ['listen'], 'speech roles are required'],
])('refuses %s for %j: %s', (protocol, roles, words) => {
  const { register } = setUp();
  // Another plugin holds 'taken' with a different role, so the third row shows that the protocol
  // alone makes the clash.
  register('taken', ['synthesize'], 'b');
  expect(() => register(protocol, roles)).toThrow(words);
});

it('lets a plugin take back only its own adapter', () => {
  const { handlers, callOf, register, find } = setUp();
  register('local');
  // This does nothing and doesn't throw, as the adapter belongs to 'a'. The owner's call below
  // works despite the spaces around the name.
  handlers['speech.unregisterAdapter'](callOf('b'), 'local');
  expect(find('local')).toMatchObject({ label: 'local', roles: ['transcribe'], pluginId: 'a' });
  handlers['speech.unregisterAdapter'](callOf('a'), ' local ');
  expect(find('local')).toBeUndefined();
});

const call = { url: 'https://speech.example/v1', parse: 'bytes', method: 'PUT' };

// A result given as text is the expected error, and an object is the expected answer. Text loses
// its outer spaces, and audio without a type is given a general one.
it.each([
  [
    { kind: 'text', text: ' hi ' },
    { kind: 'text', text: 'hi' },
  ],
  [
    { kind: 'audio', data: 'AAAA' },
    { kind: 'audio', data: 'AAAA', mimeType: 'application/octet-stream' },
  ],
  [
    { kind: 'http', call },
    { kind: 'http', call },
  ],
  [[], 'speech adapter reply is invalid'],
  [{ kind: 'text', text: ' ' }, 'speech adapter returned empty text'],
  [{ kind: 'audio', data: ' ' }, 'speech adapter returned empty audio'],
  [{ kind: 'http', call: { parse: 'bytes' } }, 'speech adapter http call is invalid'],
  [{ kind: 'http', call: { ...call, parse: 'xml' } }, 'speech adapter http parse is invalid'],
  [{ kind: 'other' }, 'speech adapter reply kind is invalid'],
])('reads the reply %j', async (reply, result) => {
  const { register, find, ask } = setUp(reply);
  register('local');
  const answer = find('local')?.handle('transcribe', { modelId: 'm', role: 'other' });
  if (typeof result === 'string') await expect(answer).rejects.toThrow(result);
  else expect(await answer).toEqual(result);
  // The role that `handle` was called with wins over the 'other' in the request, and the protocol
  // is added.
  const sent = { modelId: 'm', protocol: 'local', role: 'transcribe' };
  expect(ask).toHaveBeenCalledWith('speech.handle', sent);
});
