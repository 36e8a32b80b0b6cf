/*
 * Pins down the model rules of this folder through its index: ids, thinking levels, token limits,
 * web search, provider and model choice, menus and endpoint presets. Most tests are tables, in
 * which a row holds an input and the answers expected for it, so a new edge case usually needs a
 * new row only. The functions under test are called with plain objects and judged by what they
 * return. `row` and `LOW_HIGH` supply shared input, and no test depends on another having run
 * before it.
 */
import { expect, it } from 'vitest';
import type { ThinkingLevel } from '#shared/chat';
import {
  bindingForCatalogModel,
  bindingForCustomModel,
  catalogThinkingLevels,
  clampThinkingLevel,
  effectiveContextWindow,
  formatContextWindow,
  imageGenerationBindings,
  isImageGenerationModel,
  isPlatformLanguageModel,
  isTessaryProvider,
  matchNamedPreset,
  modelBadges,
  modelDisplayLabel,
  modelHasCapability,
  modelIdsEqual,
  modelMatchesQuery,
  NAMED_ENDPOINT_PRESETS,
  nativeWebSearchTransport,
  nearestThinkingLevel,
  type ProviderRow,
  pickThinkingLevel,
  platformLanguageBinding,
  platformMediaKind,
  platformMediaModelBindings,
  providerModelOptions,
  resolveDefaultThinkingLevel,
  resolveDefaultThinkingLevelOrOff,
  resolveNativeWebSearch,
  selectPlatformChatModel,
  selectPlatformChatProvider,
  sessionThinkingLevelOptions,
  sortThinkingLevels,
  stripReleaseSuffix,
  supportsHostedWebSearch,
  TESSARY_BASE_URL,
  thinkingLevelChoices,
  withPlatformImageModels,
} from './index.ts';

/**
 * Without fields this is a row that `isTessaryProvider` accepts and that has its secret. The
 * fields are spread last, so a case names only what makes it differ, and a refusal can be traced
 * to that one member.
 */
const row = (fields: Partial<ProviderRow> = {}): ProviderRow => ({
  id: 'p',
  name: 'Mine',
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  apiStyle: 'responses',
  models: [],
  hasSecret: true,
  hasOauth: false,
  updatedAt: '',
  ...fields,
});

// A suffix goes only if it is a possible date at the very end. 1234 would be month 12, day 34 and
// stays; 0230 is no day, while 0229 passes although no year is given. The year 3000 is refused in
// the form of eight digits, but the dashed form takes even the year 0001. In the last row
// something follows the digits, so they stay.
it.each([
  ['claude-3-5-sonnet-20241022', 'claude-3-5-sonnet'],
  ['gpt-4o-2024-08-06', 'gpt-4o'],
  ['gpt-4-0613', 'gpt-4'],
  ['model-1234', 'model-1234'],
  ['model-0230', 'model-0230'],
  ['model-0229', 'model'],
  ['m-30000101', 'm-30000101'],
  ['x-0001-01-01', 'x'],
  ['gpt-4-1106-preview', 'gpt-4-1106-preview'],
])('%s was released as %s', (id, model) => {
  expect(stripReleaseSuffix(id)).toBe(model);
});

// Case and outer blanks don't count, but a vendor prefix does. Two empty ids are unequal, so an id
// that is not set cannot find a model whose id is empty.
it('compares whole ids, and never an empty one', () => {
  expect(modelIdsEqual(' GPT-X', 'gpt-x ')).toBe(true);
  expect(modelIdsEqual('openai/gpt-x', 'gpt-x')).toBe(false);
  expect(modelIdsEqual('', '')).toBe(false);
});

// The two lists differ only for a model whose single level is `off`: the composer adds `omit`
// there and the settings don't. Without known levels both offer just `off`.
it.each([
  [undefined, ['off'], ['off']],
  [['off'], ['off'], ['omit', 'off']],
  [
    ['low', 'high'],
    ['omit', 'low', 'high'],
    ['omit', 'low', 'high'],
  ],
] as const)('of %j the settings offer %j and the composer %j', (levels, choices, options) => {
  expect(thinkingLevelChoices(levels)).toEqual(choices);
  expect(sessionThinkingLevelOptions(levels)).toEqual(options);
});

/**
 * Serves as input and as expected value in several tests, so nothing may sort or change it in
 * place. Its ascending order is part of what they check.
 */
const LOW_HIGH: ThinkingLevel[] = ['low', 'high'];

// `medium` lies between the two and goes up, not down. What is above the list comes down to
// `high`, and what is below it, `off` and `omit` included, comes up to `low`.
it.each([
  ['medium', 'high'],
  ['ultra', 'high'],
  ['off', 'low'],
  ['omit', 'low'],
] as const)('of low and high, %s is nearest to %s', (requested, nearest) => {
  expect(nearestThinkingLevel(requested, LOW_HIGH)).toBe(nearest);
});

it('settles the level of a model', () => {
  // Picking doesn't look for the nearest level: `max` becomes `low` here, while the clamp further
  // down turns the same request into `high`. `omit` passes though it isn't listed, and without a
  // list the answer is null.
  expect(pickThinkingLevel('max', LOW_HIGH)).toBe('low');
  expect(pickThinkingLevel('omit', LOW_HIGH)).toBe('omit');
  expect(pickThinkingLevel('high', undefined)).toBeNull();
  // Sorting drops duplicates too: three entries go in and two come out.
  expect(sortThinkingLevels(['high', 'low', 'high'])).toEqual(LOW_HIGH);
  const thinks = { supportsReasoning: true, supportedThinkingLevels: LOW_HIGH };
  expect(clampThinkingLevel(thinks, 'omit')).toBe('omit');
  expect(clampThinkingLevel(thinks, 'max')).toBe('high');
  // The missing ability to reason outweighs the levels that are still listed, so even a listed
  // level ends as `off`.
  expect(clampThinkingLevel({ ...thinks, supportsReasoning: false }, 'high')).toBe('off');
});

// The columns are the binding, the answer of `resolveDefaultThinkingLevel` and that of the `OrOff`
// variant. They part only in the first row, where the binding sets nothing. An empty list of its
// own already counts as an answer and hides `LOW_HIGH`. A default of `medium` moves to `high`, and
// `omit` holds unless the binding's own levels are just `off`.
it.each([
  [{}, 'high', 'off'],
  [{ thinkingLevels: [] }, 'off', 'off'],
  [{ defaultThinkingLevel: 'medium' }, 'high', 'high'],
  [{ defaultThinkingLevel: 'omit' }, 'omit', 'omit'],
  [{ defaultThinkingLevel: 'omit', thinkingLevels: ['off'] }, 'off', 'off'],
] as const)(
  'a model with %j starts with %s, or %s when it is not listed',
  (binding, listed, not) => {
    expect(resolveDefaultThinkingLevel(binding, LOW_HIGH)).toBe(listed);
    expect(resolveDefaultThinkingLevelOrOff(binding, LOW_HIGH)).toBe(not);
  },
);

// A bare `reasoning: true` stands for three usual levels, and `reasoning: false` beats a list of
// levels. In the map, null removes a level but 0 does not, and unknown keys are ignored: of `max`,
// `low`, `other` and `none`, only `none` and `max` remain, in ascending order.
it.each([
  [{ reasoning: true }, ['low', 'medium', 'high']],
  [{ reasoning: false, supportedThinkingLevels: LOW_HIGH }, []],
  [{ supportedThinkingLevels: ['high', 'low'] as ThinkingLevel[] }, LOW_HIGH],
  [{ thinkingLevelMap: { max: 9, low: null, other: 1, none: 0 } }, ['none', 'max']],
  [{}, []],
])('the catalogue entry %j thinks at %j', (model, levels) => {
  expect(catalogThinkingLevels(model)).toEqual(levels);
});

it('configures a model as the catalogue knows it', () => {
  // A context window of 0 counts as not given, so the 9 from `limit` is used.
  const model = {
    modelId: 'm',
    reasoning: true,
    contextWindow: 0,
    limit: { context: 9, output: 5 },
  };
  // `toEqual` also fails on additional members that are set, so this fixes the whole binding. The
  // nulls leave images and documents to the catalogue.
  expect(bindingForCatalogModel(model)).toEqual({
    id: 'm',
    contextWindow: 9,
    contextWindowSource: 'catalog',
    maxTokens: 5,
    maxTokensSource: 'catalog',
    thinkingLevels: ['low', 'medium', 'high'],
    defaultThinkingLevel: 'medium',
    supportsImages: null,
    supportsDocuments: null,
  });
  // A model typed by hand gets its id trimmed and fixed limits, as there is no entry to take them
  // from.
  expect(bindingForCustomModel(' own ')).toMatchObject({
    id: 'own',
    contextWindow: 128_000,
    maxTokens: 8192,
    thinkingLevels: [],
    defaultThinkingLevel: null,
  });
  expect(modelHasCapability({ modalities: { input: ['image'] } }, 'vision')).toBe(true);
  // Vision can be read from the kinds of input, but the word `reasoning` among the capabilities
  // does not make a model a reasoning one.
  expect(modelHasCapability({ capabilities: ['reasoning'] }, 'reasoning')).toBe(false);
});

// The configured 5 beats the published 9 only if its source is the user. A configured 0 is no
// setting, and a published NaN is passed over for the configured number, which is cut from 5.4 to
// 5.
it.each([
  ['catalog', 9, 5, 9],
  ['user', 9, 5, 5],
  [undefined, 9, 0, 9],
  ['catalog', Number.NaN, 5.4, 5],
] as const)(
  'with source %s, of %s published and %s configured %s counts',
  (source, published, configured, count) => {
    expect(effectiveContextWindow(published, configured, source)).toBe(count);
  },
);

// Thousands show at most one decimal here and millions two: 1,234 gives 1.2K and 1,048,576 gives
// 1.05M. 999,999 must move on to the next unit, as rounding would otherwise write 1000K.
it.each([
  [null, '—'],
  [999, '999'],
  [1000, '1K'],
  [1234, '1.2K'],
  [128_000, '128K'],
  [999_999, '1M'],
  [1_048_576, '1.05M'],
  [2_000_000, '2M'],
])('%s tokens are written as %s', (count, text) => {
  expect(formatContextWindow(count)).toBe(text);
});

// Only the plain address of a known vendor is rerouted. `/v1/` loses its slash and matches, `/v2`
// isn't among the paths, a query or a user name disqualifies the address, and `half` is no URL.
// Whatever isn't rerouted comes back exactly as given.
it.each([
  ['https://api.openai.com/v1/', 'responses', 'https://api.openai.com/v1'],
  ['https://api.openai.com/v2', 'chat_completions', 'https://api.openai.com/v2'],
  ['https://api.openai.com/v1?x=1', 'chat_completions', 'https://api.openai.com/v1?x=1'],
  ['https://u@api.openai.com/v1', 'chat_completions', 'https://u@api.openai.com/v1'],
  ['https://api.deepseek.com', 'anthropic_messages', 'https://api.deepseek.com/anthropic'],
  ['half', 'chat_completions', 'half'],
])('the provider at %s searches the web by %s', (baseUrl, apiStyle, searchUrl) => {
  const provider = { apiStyle: 'chat_completions', baseUrl };
  expect(nativeWebSearchTransport({ ...provider, enabled: true })).toEqual({
    apiStyle,
    baseUrl: searchUrl,
  });
  expect(nativeWebSearchTransport({ ...provider, enabled: false })).toEqual(provider);
  // The provider starts with chat completions, which cannot search, so search is on offer exactly
  // where the expected style is another one.
  expect(supportsHostedWebSearch('chat_completions', baseUrl)).toBe(
    apiStyle !== 'chat_completions',
  );
});

it('searches only where protocol and model agree', () => {
  expect(resolveNativeWebSearch({ wireApi: ' OpenAI-Responses', modelWebSearch: true })).toBe('on');
  // The flag has to be `true` itself; a truthy 1 is not enough.
  expect(resolveNativeWebSearch({ wireApi: 'openai-responses', modelWebSearch: 1 })).toBe('off');
  expect(resolveNativeWebSearch({ wireApi: undefined, modelWebSearch: true })).toBe('off');
  // This name is in the set of wire protocols only, where it is found once its underscores have
  // become hyphens. The empty address doesn't matter, as only chat styles are rerouted.
  expect(supportsHostedWebSearch('azure_openai_responses', '')).toBe(true);
});

// Slashes at the end, an empty style and a harmless header are tolerated. Below them, one
// deviating member at a time is enough for a refusal.
it.each([
  [{}, true],
  [{ baseUrl: `${TESSARY_BASE_URL}//`, apiStyle: '' as never, headers: { 'X-Title': 'x' } }, true],
  [{ baseUrl: 'https://example.com/v1' }, false],
  [{ vendorKey: 'openai' }, false],
  [{ authKind: 'oauth' }, false],
  [{ ownerPluginId: 'x' }, false],
  [{ apiStyle: 'google_generative_ai' as const }, false],
  [{ headers: { 'X-API-Key': 'x' } }, false],
])('a provider with %j is the service: %s', (fields, own) => {
  expect(isTessaryProvider(row(fields))).toBe(own);
});

// The prefix `tessary/` and the suffix `:beta` don't hinder the match, but `gpt-6-solar` is not
// taken for `gpt-6-sol`: it gets the window and no levels. The embedding model keeps its 5, since
// the service's values are laid over language models only.
it.each([
  ['tessary/GPT-6-Sol', 272_000, ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'], 'medium'],
  ['gpt-6-luna:beta', 272_000, ['low', 'medium', 'high', 'xhigh', 'max'], 'medium'],
  ['gpt-6-solar', 272_000, undefined, undefined],
  ['deepseek-v4.1-flash', 1_000_000, ['none', 'low', 'high', 'max'], 'none'],
  ['grok-5', 272_000, ['low', 'medium', 'high', 'xhigh'], 'medium'],
  ['text-embedding-3', 5, undefined, undefined],
])('the service sets %s to %s tokens and %j', (id, contextWindow, thinkingLevels, level) => {
  const binding = { id, contextWindow: 5, contextWindowSource: 'catalog' as const };
  const laid = platformLanguageBinding(binding);
  expect(laid).toMatchObject({ id, contextWindow });
  expect([laid.thinkingLevels, laid.defaultThinkingLevel]).toEqual([thinkingLevels, level]);
});

// A source of `user` protects the window or the levels it belongs to. The default level `omit` is
// kept without such a mark.
it('leaves alone what the user set', () => {
  const binding = { id: 'grok', contextWindow: 5, defaultThinkingLevel: 'omit' as const };
  expect(platformLanguageBinding({ ...binding, contextWindowSource: 'user' })).toMatchObject(
    binding,
  );
  const levels = { thinkingLevels: LOW_HIGH, thinkingLevelsSource: 'user' as const };
  expect(platformLanguageBinding({ ...binding, ...levels })).toMatchObject(levels);
});

// The user's `minimax-h3` moves behind the language model and takes the service's spelling. Its
// alias survives, but its thinking levels are emptied, and media models that the user never listed
// are added.
it('puts the media models of the service behind the others', () => {
  const bindings = platformMediaModelBindings([
    { id: 'minimax-h3', alias: 'Film', thinkingLevels: ['low'] },
    { id: 'grok' },
  ]);
  expect(bindings.map(({ id }) => id)).toEqual([
    'grok',
    'gpt-image-2.5-flare',
    'gpt-image-2.5-sunburst',
    'MiniMax-H3',
  ]);
  expect(bindings[3]).toMatchObject({ alias: 'Film', thinkingLevels: [], nativeWebSearch: false });
  expect(platformMediaKind(' minimax-h3 ')).toBe('video');
  expect(platformMediaKind('gpt-image')).toBeUndefined();
});

// A stated output of images outweighs a name that sounds like a chat model. Without one the name
// decides: `whisper-1` is recognised behind its vendor prefix, while `minimax-h3` must be the
// whole name, so `minimax-h3-chat` can be talked to.
it.each([
  ['gpt-6', undefined, true],
  ['gpt-6', ['image'], false],
  ['openai/whisper-1', undefined, false],
  ['minimax-h3', undefined, false],
  ['minimax-h3-chat', undefined, true],
])('%s with output %j can be talked to: %s', (modelId, output, talks) => {
  expect(isPlatformLanguageModel({ modelId, modalities: { output } })).toBe(talks);
});

it('chooses provider and model of a chat', () => {
  const rows = [row({ id: 'a', hasSecret: false }), row({ id: 'b' }), row({ id: 'c' })];
  expect(selectPlatformChatProvider(rows, 'c', {})?.id).toBe('c');
  // The usual provider is taken although it has no secret; only the last resort, tested next,
  // skips `a` and lands on `b`.
  expect(selectPlatformChatProvider(rows, 'x', { defaultProviderId: 'a' })?.id).toBe('a');
  expect(selectPlatformChatProvider(rows, undefined, {})?.id).toBe('b');
  expect(selectPlatformChatProvider([], undefined, {})).toBeUndefined();

  const provider = row({ models: [{ id: 'whisper' }, { id: 'first' }], defaultModelId: 'last' });
  const usual = { defaultProviderId: 'p', defaultModelId: 'usual' };
  // The asked model wins though the provider doesn't list it.
  expect(selectPlatformChatModel(provider, 'p', 'asked', usual)).toBe('asked');
  // The request was meant for another provider than `p`, so its model is dropped for the usual
  // one.
  expect(selectPlatformChatModel(provider, 'other', 'asked', usual)).toBe('usual');
  // `tts-1` can't be talked to and nothing is usual, so the list is searched. It skips `whisper`
  // and takes `first`, ahead of the provider's own default `last`.
  expect(selectPlatformChatModel(provider, 'p', 'tts-1', {})).toBe('first');
});

it('knows the image models, each once', () => {
  const [a, b] = [
    { providerId: 'p', modelId: 'A' },
    { providerId: 'p', modelId: 'b' },
  ];
  const again = { providerId: 'p', modelId: ' a ' };
  // The first spelling stays: ` a ` repeats `A` and is dropped, and the single binding is
  // appended.
  expect(imageGenerationBindings([a, again], b)).toEqual([a, b]);
  expect(imageGenerationBindings(undefined, null)).toEqual([]);
  expect(isImageGenerationModel([a, b], 'p', 'a')).toBe(true);
  expect(isImageGenerationModel(a, 'q', 'a')).toBe(false);
});

// Without a usual provider, one is chosen only if it is the sole ready one; two ready ones give no
// answer. A usual provider that isn't ready isn't replaced by another. A stored choice stays even
// if its provider is not among the rows.
it.each([
  ['the only ready one', [row(), row({ id: 'q', enabled: false })], {}, 'p'],
  ['none of two', [row(), row({ id: 'q' })], {}, undefined],
  ['the usual one', [row(), row({ id: 'q' })], { defaultProviderId: 'q' }, 'q'],
  ['none when the usual one is not ready', [row()], { defaultProviderId: 'q' }, undefined],
  ['the stored one', [row()], { imageGeneration: { providerId: 'gone', modelId: 'm' } }, 'gone'],
])('makes images with %s', (_, providers, settings, providerId) => {
  const laid = withPlatformImageModels(settings, providers);
  expect(laid.imageGeneration?.providerId).toBe(providerId);
  const stored = 'imageGeneration' in settings ? 1 : 0;
  // Each provider brings two image models, a disabled one too, so the first case counts four. The
  // stored model belongs to none of them and adds one.
  expect(laid.imageGenerationModels).toHaveLength(2 * providers.length + stored);
});

it('offers the chosen models that can be talked to', () => {
  // Five entries leave two: the two spellings of `Sol` become one after trimming, `tts-1` is no
  // language model, and `painter` is bound as an image model under another case.
  const provider = row({
    models: [
      { id: ' Sol ', alias: ' Sunny ' },
      { id: 'Sol' },
      { id: 'tts-1' },
      { id: 'painter' },
      { id: 'own', supportsImages: true },
    ],
  });
  const catalog = [{ modelId: 'sol', displayName: 'Sol 6', reasoning: true }];
  const painter = { providerId: 'p', modelId: 'Painter' };
  const [sol, own, ...others] = providerModelOptions(provider, catalog, [painter]);
  expect(others).toEqual([]);
  // The catalogue entry is found despite its case, but id and display name come from the chosen
  // id, so `Sol 6` doesn't show.
  expect(sol).toEqual({ modelId: 'Sol', displayName: 'Sol', providerId: 'p', reasoning: true });
  expect(own).toMatchObject({ capabilities: ['text'], source: 'user' });
  expect(sol && modelBadges(sol, provider)).toEqual(['reasoning']);
  // The entry made for an unknown model lists text only; the badge comes from `supportsImages` in
  // the user's binding.
  expect(own && modelBadges(own, provider)).toEqual(['vision']);
  expect(modelDisplayLabel(provider, 'sol', 'Sol 6')).toBe('Sunny');
  expect(modelDisplayLabel(undefined, 'sol', ' ')).toBe('sol');
  expect(modelMatchesQuery({ modelId: 'x' }, 'Mine', ' mi ')).toBe(true);
  expect(modelMatchesQuery({ modelId: 'x' }, undefined, 'mi')).toBe(false);
});

// The rows follow the order of the clues: exact address, host of a vendor with two plans, the
// OpenCode Go style, then the vendor key. That is why the style beats the key `openai` on an
// unknown host. `minimax-cn` is shared by two presets and gives the first.
it.each([
  [{ baseUrl: 'HTTPS://API.openai.com/v1/' }, 'openai'],
  [{ baseUrl: 'https://open.bigmodel.cn/api/coding/other' }, 'zhipuai-coding-plan'],
  [{ baseUrl: 'https://open.bigmodel.cn/x' }, 'zhipuai'],
  [{ baseUrl: 'https://my.host', apiStyle: 'opencode_go', vendorKey: 'openai' }, 'opencode_go'],
  [{ vendorKey: ' OpenCode_Go ' }, 'opencode_go'],
  [{ vendorKey: 'minimax-cn' }, 'minimax-cn'],
  [{ vendorKey: 'custom', baseUrl: 'half' }, undefined],
  [{}, undefined],
])('a provider with %j was made from %s', (provider, id) => {
  expect(matchNamedPreset(provider)?.id).toBe(id);
});

it('has presets that can be told apart', () => {
  // Adding or removing a preset means changing both counts. A repeated id or address would hide
  // the later preset, as lookups stop at the first match.
  expect(new Set(NAMED_ENDPOINT_PRESETS.map(({ id }) => id)).size).toBe(39);
  expect(new Set(NAMED_ENDPOINT_PRESETS.map(({ baseUrl }) => baseUrl)).size).toBe(39);
});
