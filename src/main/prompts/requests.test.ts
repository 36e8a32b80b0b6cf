/*
 * Tests the two handlers for prompt enhancement and session titles, with a fake host, a fake
 * choice of the model and fake requests to it. The registrar given to registerOneShotIpc merely
 * collects the handlers by their key, and the tests call them as an IPC request would. What the
 * fake choice answers depends on the provider asked for, so the enhanced draft shows which model
 * was taken in the end. The timeout is tested by itself, on a fake clock.
 */
import { expect, it, vi } from 'vitest';
import type { ResolveChatModel } from '#main/agent';
import { CodedError } from '#shared/errors';
import type { PromptEnhanceRequest, SessionTitleSummaryRequest } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import type { OneShotRequests } from './one-shot-requests.ts';
import { registerOneShotIpc, withPromptEnhancementTimeout } from './requests.ts';

function setUp(settings: AppSettings = {}) {
  const resolveChatModel = vi.fn(async (_session, _settings, overrides = {}) => {
    const { providerId: id = 'usual', modelId = 'm', thinkingLevel = 'medium' } = overrides;
    // The provider "broken" makes the choice fail, while "gone" is quietly replaced by the usual
    // one. The handler has to treat both as unavailable.
    if (id === 'broken') throw new CodedError('PROVIDER_SECRET_MISSING', 'no key');
    return { provider: { id: id === 'gone' ? 'usual' : id, modelId }, thinkingLevel, rows: [] };
  }) as unknown as ResolveChatModel & ReturnType<typeof vi.fn>;
  const oneShotRequests = {
    enhancePromptDraft: vi.fn(async ({ id, modelId }) => `better by ${id}/${modelId}`),
    summarizeSessionTitle: vi.fn(async () => 'Title'),
  } satisfies OneShotRequests;
  // Records the calls, so that warnings can be counted.
  const logger = { app: vi.fn() };
  const handlers: Record<string, (request: never) => Promise<object>> = {};
  registerOneShotIpc({
    registrar: {
      handle: (key: string, handler: never) => {
        handlers[key] = handler;
      },
    } as never,
    assertChatAccount: async () => () => {},
    backends: fakeBackends(() =>
      createFakeHost({
        'settings.get': settings,
        'session.get': ({ id }) => (id === 's' ? { session: { id, providerId: 'own' } } : {}),
      }),
    ),
    logger,
    resolveChatModel,
    oneShotRequests,
  });
  const enhance = (request: PromptEnhanceRequest) => handlers.promptEnhance?.(request as never);
  const name = (request: SessionTitleSummaryRequest) =>
    handlers.sessionSummarizeTitle?.(request as never);
  return { enhance, name, oneShotRequests, logger, resolveChatModel };
}

// The third request passes the checks of the draft and fails at the host, which knows only the
// session "s".
it.each([
  [{ draft: ' ' }, 'Prompt draft must not be empty'],
  [{ draft: ' /new x' }, 'Slash command drafts cannot be enhanced'],
  [{ draft: 'x', sessionId: 'unknown' }, 'Session not found'],
])('refuses to enhance %j', async (request, message) => {
  await expect(setUp().enhance(request)).rejects.toThrow(message);
});

// Each row gives the request, the settings, the model that must be used and the number of
// warnings. A provider from the settings wins over that of the request; if it cannot be had, the
// request's own model steps in and one warning is logged.
it.each([
  [{}, {}, 'usual/m', 0],
  [{ providerId: 'c', modelId: ' x ' }, {}, 'c/x', 0],
  [
    { providerId: 'c' },
    { promptEnhancementProviderId: 'p', promptEnhancementModelId: 'e' },
    'p/e',
    0,
  ],
  [{ providerId: 'c' }, { promptEnhancementProviderId: 'broken' }, 'c/m', 1],
  [{ providerId: 'c' }, { promptEnhancementProviderId: 'gone' }, 'c/m', 1],
])('enhances %j with the settings %j by %s', async (request, settings, model, warnings) => {
  const { enhance, logger } = setUp(settings);
  expect(await enhance({ draft: 'x', ...request })).toEqual({
    enhancedDraft: `better by ${model}`,
  });
  // Success is logged as well, at another level, so only the warnings are counted.
  expect(logger.app.mock.calls.filter(([, level]) => level === 'warn')).toHaveLength(warnings);
});

it('asks with the thinking level and the template of the settings', async () => {
  const { enhance, oneShotRequests, resolveChatModel } = setUp({
    promptEnhancementThinkingLevel: 'omit',
    promptEnhancementCustomTemplate: true,
    promptEnhancementUserTemplate: '{{draft}}',
  });
  // The blanks around the draft must survive: trimming serves the checks alone. The level "omit"
  // of the settings arrives at the model as "off".
  await enhance({ draft: ' x ', sessionId: 's' });
  expect(resolveChatModel.mock.calls[0]?.[0]).toMatchObject({ providerId: 'own' });
  expect(oneShotRequests.enhancePromptDraft).toHaveBeenCalledWith(
    expect.anything(),
    ' x ',
    'off',
    expect.objectContaining({ customTemplate: true, userTemplate: '{{draft}}' }),
  );
});

it('names a session', async () => {
  const { name, oneShotRequests } = setUp();
  // Here the prompt is trimmed before it is sent, unlike a draft.
  expect(await name({ sessionId: 's', userPrompt: ' p ' })).toEqual({ title: 'Title' });
  expect(oneShotRequests.summarizeSessionTitle).toHaveBeenCalledWith(
    { id: 'usual', modelId: 'm' },
    'p',
    undefined,
    'off',
  );
  await expect(name({ sessionId: 's', userPrompt: ' ' })).rejects.toMatchObject({
    errorCode: 'INVALID_ARGUMENT',
  });
});

it('gives up a slow model, and hears no more of it', async () => {
  vi.useFakeTimers();
  try {
    const outcome = withPromptEnhancementTimeout(
      (signal) =>
        new Promise((_, reject) => {
          // The work fails by itself when it is aborted, yet the caller must see the timeout and
          // not this error.
          signal.addEventListener('abort', () => reject(new Error('aborted')));
        }),
    );
    // The expectation is attached before the clock moves; otherwise the rejection would come while
    // nobody handles it.
    const failure = expect(outcome).rejects.toMatchObject({
      errorCode: 'TIMEOUT',
      message: expect.stringContaining('after 60s.'),
    });
    await vi.advanceTimersByTimeAsync(60_000);
    await failure;
  } finally {
    // Done even after a failed expectation, so that the real clock is back for whatever runs next.
    vi.useRealTimers();
  }
});
