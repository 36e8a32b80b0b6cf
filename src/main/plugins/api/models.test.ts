/*
 * Runs the model handlers against a small fake backend and a spy in place of the model. `setUp`
 * builds new handlers for each use, so no rate count passes from one test to another. The tests
 * then go through the request that the model gets, the refusals, the rate, both ways of being
 * aborted, and a missing backend.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import type { HostCall } from './handler.ts';
import { createModelHandlers, type ModelHandlerOptions } from './models.ts';

/**
 * The second row is the running call of the tool "ask" itself. It has to be missing from the
 * context that the model gets.
 */
const session = {
  id: 's',
  messages: [
    { id: '1', role: 'user', content: 'Why is it slow?', status: 'complete' },
    { id: '2', role: 'tool', toolName: 'plugin_a_b_ask', toolStatus: 'running', content: '' },
  ],
};
const host = {
  isAvailable: () => true,
  call: async (method: string) => (method === 'session.get' ? { session } : {}),
} as unknown as HostClient;

function setUp({ completeOneShot, ...options }: Partial<ModelHandlerOptions> = {}) {
  const asked = vi.fn(completeOneShot ?? (async () => ({ text: 'Because.' })));
  const audit = vi.fn();
  const handlers = createModelHandlers({
    backends: { getHost: () => host },
    // Hands back the provider, model and level it was asked for, so the answer shows what the
    // handler made of the key.
    resolveChatModel: async (_session, _settings, { providerId: id, modelId, thinkingLevel }) => ({
      provider: { id, modelId } as Awaited<
        ReturnType<ModelHandlerOptions['resolveChatModel']>
      >['provider'],
      thinkingLevel,
    }),
    completeOneShot: asked,
    ...options,
  });
  const stop = new AbortController();
  const page = {
    run: { id: 'a.b' },
    assertPermission() {},
    audit,
    signal: stop.signal,
  } as unknown as HostCall;
  // Shares run, audit and stop signal with `page`; the tool with its session is the difference.
  const tool = { ...page, tool: { toolName: 'ask', sessionId: 's' } } as HostCall;
  const ask = async (call: HostCall, more: object = {}) =>
    handlers['agent.complete'](call, {
      modelKey: ' p/x/y ',
      messages: [{ role: 'user', content: 'Say it shorter' }],
      ...more,
    });
  return { handlers, asked, audit, page, tool, ask, stop };
}

afterEach(() => void vi.useRealTimers());

it('asks the model that the plugin names, with the chat when it may read it', async () => {
  const { ask, asked, tool, page, audit } = setUp();
  // "huge" is no known level and comes back as "off"; the key comes back without its spaces.
  // `toEqual` overlooks the undefined `usage`.
  const answer = { text: 'Because.', modelKey: 'p/x/y', thinkingLevel: 'off' };
  expect(await ask(page, { system: 'Be brief', thinkingLevel: 'huge' })).toEqual(answer);
  expect(asked.mock.lastCall?.[1]).toEqual({
    systemPrompt: 'Be brief',
    messages: [{ role: 'user', content: 'Say it shorter' }],
  });
  expect(audit).toHaveBeenCalledWith(
    expect.objectContaining({ ok: true, messageChars: 14, outputChars: 8 }),
  );
  await ask(tool, { includeSessionContext: true });
  const contents = asked.mock.lastCall?.[1]?.messages.map(({ content }) => content);
  expect(contents).toEqual(['### User\nWhy is it slow?', 'Say it shorter']);
});

// Both lengths are one above their limit: 32,769 against 32,768 and 200,001 against 200,000.
it.each([
  [{ modelKey: 'gpt' }, 'modelKey must be providerId/modelId'],
  [{ system: 'x'.repeat(32_769) }, 'system prompt exceeds 32 KiB'],
  [{ messages: [{ content: 'x'.repeat(200_001) }] }, 'messages exceed 200k characters'],
  [{ includeSessionContext: true }, 'session context is only available during tool execution'],
])('refuses %#: %s', async (input, words) => {
  const { ask, page, asked } = setUp();
  await expect(ask(page, input)).rejects.toThrow(words);
  expect(asked).not.toHaveBeenCalled();
});

it('answers a plugin eight times a minute, however often it is reloaded', async () => {
  // Fakes `performance` alone, the clock of the rate; other timers stay real.
  vi.useFakeTimers({ toFake: ['performance'] });
  const { ask, page } = setUp();
  for (let count = 0; count < 8; count += 1) await ask(page);
  // A new run object with the same id meets the same count, so the ninth call is refused.
  const reloaded = { ...page, run: { ...page.run } } as HostCall;
  await expect(ask(reloaded)).rejects.toMatchObject({ errorCode: 'RATE_LIMITED' });
  vi.advanceTimersByTime(60_000);
  await ask(page);
});

it('gives a model up that takes too long, or whose answer nobody waits for', async () => {
  const completeOneShot: ModelHandlerOptions['completeOneShot'] = (
    _provider,
    _request,
    _level,
    { signal },
  ) =>
    new Promise((_resolve, reject) =>
      signal.addEventListener('abort', () => reject(new CodedError('TURN_ABORTED', 'aborted'))),
    );
  // This model settles only by an abort. Here the 10 ms limit aborts while the call's own signal
  // does not, hence TIMEOUT; below, the call itself is stopped and the model's error passes
  // through.
  const slow = setUp({ completeOneShot, timeoutMs: 10 });
  await expect(slow.ask(slow.page)).rejects.toMatchObject({ errorCode: 'TIMEOUT' });
  const stopped = setUp({ completeOneShot });
  const answer = stopped.ask(stopped.tool);
  setTimeout(() => stopped.stop.abort(), 5);
  await expect(answer).rejects.toMatchObject({ errorCode: 'TURN_ABORTED' });
});

it('lists no models while nobody can tell them', async () => {
  const { handlers, page, audit } = setUp({ backends: { getHost: () => null } });
  expect(await handlers['models.list'](page)).toEqual([]);
  expect(audit).toHaveBeenCalledWith({ ok: true, count: 0 });
});
