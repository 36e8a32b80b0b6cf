/*
 * Checks which models plugins are offered and what is asked of a model on their behalf. Provider
 * rows go into `listReadyPluginModels` and come back under keys of provider and model, which
 * `parsePluginModelKey` takes apart again. The last table follows a request through
 * `pluginCompleteContext`, with and without the talk of a session.
 */
import { describe, expect, it } from 'vitest';
import type { ModelBinding, ProviderRow } from '#shared/models';
import { TESSARY_BASE_URL } from '#shared/models';
import {
  asPluginThinkingLevel,
  listReadyPluginModels,
  parsePluginModelKey,
  pluginCompleteContext,
  pluginSessionContextFromSession,
} from './index.ts';

/**
 * Passes every filter as it stands, so a case names just the field that should keep the row out.
 */
const provider = (id: string, fields: Partial<ProviderRow> = {}): ProviderRow => ({
  id,
  name: id.toUpperCase(),
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  apiStyle: 'chat_completions',
  models: [{ id: 'm' }],
  hasSecret: true,
  hasOauth: false,
  updatedAt: '',
  ...fields,
});

/**
 * Puts a star behind the default: `b/y/z*` is model `y/z` of provider `b`.
 */
const brief = (rows: ProviderRow[], settings = {}) =>
  listReadyPluginModels(rows, settings).map(
    ({ key, isDefault }) => `${key}${isDefault ? '*' : ''}`,
  );

describe('the models that plugins can use', () => {
  // Without a default in the settings the first ready model gets the star. A default whose
  // provider is not ready leaves all without one, and of a model that is listed twice the first is
  // starred.
  it.each<[string, ProviderRow[], object, string[]]>([
    ['none without a key', [provider('a', { hasSecret: false }), provider('b')], {}, ['b/m*']],
    ['none that are off', [provider('a', { enabled: false })], {}, []],
    ['none of other services', [provider('a', { baseUrl: 'https://x.example' })], {}, []],
    [
      'the default of the settings',
      [provider('a'), provider('b', { models: [{ id: 'x' }, { id: 'y/z' }, { id: 'y/z' }] })],
      { defaultProviderId: 'b', defaultModelId: 'y/z' },
      ['a/m', 'b/x', 'b/y/z*', 'b/y/z'],
    ],
    [
      'no default when its provider has no key',
      [provider('a', { hasSecret: false }), provider('b')],
      { defaultProviderId: 'a' },
      ['b/m'],
    ],
    [
      'the one model of an older row',
      [provider('a', { models: [], defaultModelId: 'd' })],
      {},
      ['a/d*'],
    ],
    [
      'only what can be talked to',
      [provider('a', { models: [{ id: 'gpt-image-2.5-flare' }] })],
      {},
      [],
    ],
  ])('are %s', (_, rows, settings, expected) => {
    expect(brief(rows, settings)).toEqual(expected);
  });

  it.each<[ModelBinding, boolean, string[]]>([
    [{ id: 'm', thinkingLevels: ['off'] }, false, ['off']],
    [{ id: 'm' }, true, ['off']],
    [{ id: 'm', thinkingLevels: ['low', 'high'] }, true, ['low', 'high']],
    [{ id: 'grok-5' }, true, ['low', 'medium', 'high', 'xhigh']],
  ])('think as %j says', (binding, supportsReasoning, thinkingLevels) => {
    // The row claims reasoning in each case, so `false` can only come from the model's own levels,
    // where `off` stands alone.
    const rows = [provider('a', { models: [binding], supportsReasoning: true })];
    expect(listReadyPluginModels(rows)).toMatchObject([{ supportsReasoning, thinkingLevels }]);
  });
});

it.each([
  ['a/b/c', { providerId: 'a', modelId: 'b/c' }],
  ['/x', undefined],
  ['x/', undefined],
  ['x', undefined],
])('the key %s', (key, expected) => {
  // The first slash parts the key, as model ids may hold slashes themselves. A key with an empty
  // half is none.
  expect(parsePluginModelKey(key)).toEqual(expected);
});

it.each([
  ['ultra', 'ultra'],
  ['omit', 'off'],
  [3, 'off'],
])('the thinking level %s is %s to plugins', (level, expected) => {
  expect(asPluginThinkingLevel(level)).toBe(expected);
});

/**
 * Has a provider but no model id, which is why its `modelKey` has to be null.
 */
const sessionContext = pluginSessionContextFromSession('s', {
  providerId: 'p',
  messages: [
    { id: '1', role: 'user', content: 'Hello', createdAt: '', status: 'complete' },
    { id: '2', role: 'assistant', content: 'Hi', createdAt: '', status: 'complete' },
  ],
});
const TAIL = 'Please respond to the request.';
const TALK = '### User\nHello\n\n### Assistant\nHi';

it.each([
  [{ system: ' Be short. ' }, 'Be short.', [TAIL]],
  [{ sessionContext, includeSessionContext: true }, undefined, [TALK, TAIL]],
  [{ sessionContext }, undefined, [TAIL]],
  [
    {
      sessionContext,
      includeSessionContext: true,
      messages: [
        { role: 'system', content: 'no' },
        { role: 'assistant', content: ' so ' },
        { role: 'user', content: ' ' },
        { role: 'user', content: 'go' },
      ],
    },
    undefined,
    [TALK, '### Assistant\nso', 'go'],
  ],
])('a completion asks %#', (completion, systemPrompt, contents) => {
  const request = pluginCompleteContext(completion);
  expect(request.systemPrompt).toBe(systemPrompt);
  // Of the four messages in the last case two are left: the system one is dropped and does not
  // become the prompt, and so is the blank one. As `go` ends the list, `TAIL` is not added.
  expect(request.messages.map(({ content }) => content)).toEqual(contents);
  expect(sessionContext.modelKey).toBeNull();
});
