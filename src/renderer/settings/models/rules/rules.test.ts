/*
 * Runs the settings rules on small in-memory providers and models and compares what they return,
 * without a network, a store or a window. Two builders, one for a provider row and one for
 * catalogue model data, supply usable defaults, and each case overrides just the fields that its
 * rule looks at. Expected values are mostly written out in full, so a change of order, spelling or
 * fallback in a rule shows up as a failure here. The cases share no state that they change, so
 * they can run in any order.
 */
import { describe, expect, it } from 'vitest';
import {
  bindingForCatalogModel,
  type ModelBinding,
  type ModelInfo,
  type ProviderRow,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
} from '#shared/models';
import { classifyModelFetchError } from './fetch-failures.ts';
import { headerNotes, mergeImportedHeaders, parseHeadersJson } from './headers.ts';
import { imageSettingsAfterSave } from './image-settings.ts';
import { orphanModelPin, resolvePinToChoice, subagentModelChoices } from './pins.ts';
import { recommendModels } from './recommendations.ts';
import { settingsAfterSave } from './saving.ts';
import { countedLimits, modelRows, withLimit, withRows, withThinkingLevel } from './selection.ts';

/**
 * The defaults describe a provider that is ready: switched on, with a secret and one language
 * model, "sol". Two rows built this way share their vendor key, which the pin cases use to force
 * the fallback to name or id.
 */
const row = (id: string, fields: Partial<ProviderRow> = {}): ProviderRow => ({
  id,
  name: id,
  enabled: true,
  vendorKey: 'tessary',
  baseUrl: TESSARY_BASE_URL,
  authKind: 'api_key',
  apiStyle: 'responses',
  models: platformMediaModelBindings([{ id: 'sol' }]),
  hasSecret: true,
  hasOauth: false,
  updatedAt: '',
  ...fields,
});

// Some texts are recognised by status alone, others by words alone. The 407 text also holds a bare
// 200, but just the number in brackets has a form that the status pattern reads. "HTTP 500" fits
// no listed kind and falls through to the general status message; undefined becomes an empty text
// with status 0 and gets the plain failure.
it.each([
  ['Wrong key (401)', 'errors.PROVIDER_UNAUTHORIZED'],
  ['Invalid API key', 'errors.PROVIDER_UNAUTHORIZED'],
  ['Proxy response (407) !== 200 when HTTP Tunneling', 'errors.PROXY_UNAUTHORIZED'],
  ['The proxy refuses its user name or password', 'errors.PROXY_UNAUTHORIZED'],
  ['No such page (404)', 'settings.modelsFetchNotFound'],
  ['HTTP 500', 'settings.modelsFetchFailedStatus'],
  ['TypeError: fetch failed', 'errors.NETWORK_ERROR'],
  ['The operation was aborted due to timeout', 'errors.TIMEOUT'],
  ['Unexpected token < in JSON', 'settings.modelsFetchInvalidResponse'],
  [undefined, 'settings.modelsFetchFailed'],
])('says of "%s" what it means', (error, summaryKey) => {
  expect(classifyModelFetchError(error).summaryKey).toBe(summaryKey);
});

// White space is collapsed before the length is measured. 150 characters are cut to 140 plus an
// ellipsis, while 200 exceed the limit of 180 and are dropped whole.
it('shows words that it does not know only where they can be read', () => {
  const detailOf = (error: string) => classifyModelFetchError(error).detail;
  expect(detailOf('out  of\norder')).toBe('out of order');
  expect(detailOf('x'.repeat(150))).toBe(`${'x'.repeat(140)}…`);
  expect(detailOf('x'.repeat(200))).toBeUndefined();
  expect(detailOf('<html>')).toBeUndefined();
});

/**
 * The catalogue source matters: without it on at least one candidate, recommendModels skips
 * ranking and returns just the first one. The last case below therefore uses bare objects.
 */
const model = (modelId: string, fields: Partial<ModelInfo> = {}): ModelInfo => ({
  modelId,
  toolCall: true,
  catalogSource: 'catalogue',
  releaseDate: '2026-01-01',
  ...fields,
});

// In the ranking case the points are compared in order: an unknown namespace outweighs a high
// price, and that outweighs a beta status. This gives e, openai/d, c, b, nobody/a, cut to three.
// The date decides just between e and openai/d, which have no points against them. In the family
// case "f" and "F" are one family, and a model without a family counts under its own id.
it.each<[string, ModelInfo[], string[]]>([
  [
    'the newest of each family',
    [
      model('old', { family: 'f', releaseDate: '2025-01-01' }),
      model('new', { family: 'F' }),
      model('other', { releaseDate: '2024-01-01' }),
    ],
    ['new', 'other'],
  ],
  [
    'what is known, affordable and finished before the rest',
    [
      model('nobody/a'),
      model('b', { cost: { output: 150 } }),
      model('c', { status: 'beta' }),
      model('openai/d', { releaseDate: '2020-01-01' }),
      model('e', { cost: { output: 20 } }),
    ],
    ['e', 'openai/d', 'c'],
  ],
  [
    'nothing that one cannot talk to',
    [
      model('text-embedding'),
      model('gone', { status: 'deprecated' }),
      model('deaf', { toolCall: false }),
      model('painter', { modalities: { output: ['image'] } }),
    ],
    [],
  ],
  ['the first one of an unknown list', [{ modelId: 'a' }, { modelId: 'b' }], ['a']],
])('proposes %s', (_, models, ids) => {
  expect(recommendModels(models).map(({ id }) => id)).toEqual(ids);
});

// Found models come first in their own order, and a saved one that was not found follows at the
// end.
it('lists each model once, and finds a typed one in another case', () => {
  const found = [model('Sol', { contextWindow: 5 }), model('luna')];
  const rows = modelRows(found, [{ id: 'sol' }, { id: 'own' }]);
  expect(rows.map(({ id, binding }) => [id, binding?.id])).toEqual([
    ['Sol', 'sol'],
    ['luna', undefined],
    ['own', 'own'],
  ]);
  // The saved spelling "sol" survives, although the row was found as "Sol".
  expect(withRows([{ id: 'sol' }], rows.slice(0, 2)).map(({ id }) => id)).toEqual(['sol', 'luna']);
});

// The source field goes along with the number: "user" while a limit is typed, "catalog" once it is
// emptied and 400,000 returns.
it('takes back what is known of a model when a limit is emptied', () => {
  const info = model('sol', { contextWindow: 400_000 });
  const own = withLimit({ id: 'sol' }, 'contextWindow', 9, info);
  expect(own).toMatchObject({ contextWindow: 9, contextWindowSource: 'user' });
  expect(withLimit(own, 'contextWindow', undefined, info)).toMatchObject({
    contextWindow: 400_000,
    contextWindowSource: 'catalog',
  });
});

it('shows the limits that requests keep to', () => {
  const published = model('sol', { limit: { context: 200_000, output: 9000 } });
  const [binding] = platformMediaModelBindings([bindingForCatalogModel(published)]);
  const { context: contextWindow, output: maxTokens } = published.limit ?? {};
  // Within this test the name hides the provider builder above.
  const [row] = modelRows([], [binding as ModelBinding], new Map([['sol', published]]));
  expect(row).toMatchObject({ contextWindow, maxTokens });
  // Overriding one limit leaves the other at its published value, so 9 stands beside 9000.
  const own = withLimit(binding as ModelBinding, 'contextWindow', 9, published);
  expect(countedLimits(own, published)).toEqual({ contextWindow: 9, maxTokens });
});

it('keeps the default level among the levels', () => {
  const binding = {
    id: 'sol',
    thinkingLevels: ['low', 'high'],
    defaultThinkingLevel: 'high',
  } as const;
  // The constant's list is read-only, so a fresh array is passed. Taking away the default level
  // "high" must move the default to one that remains.
  const without = withThinkingLevel({ ...binding, thinkingLevels: ['low', 'high'] }, 'high');
  expect(without).toMatchObject({ thinkingLevels: ['low'], defaultThinkingLevel: 'low' });
  // A level that is added takes its place in the order of levels, here before "low", not at the
  // end.
  expect(withThinkingLevel(without, 'none').thinkingLevels).toEqual(['none', 'low']);
});

it('reads headers from a file without losing what was typed', () => {
  const typed = [
    { key: 'X-Team', value: 'harbour' },
    { key: 'x-title ', value: ' ' },
  ];
  const imported = parseHeadersJson({ headers: { 'x-team': 'other', 'X-Title': 'Tides' } });
  expect(imported).toEqual(parseHeadersJson({ 'x-team': 'other', 'X-Title': 'Tides' }));
  // The typed "X-Team" wins over the imported value. The blank "x-title " matches despite its case
  // and trailing space, and the imported pair replaces it whole, name included.
  expect(mergeImportedHeaders(typed, imported)).toEqual([
    typed[0],
    { key: 'X-Title', value: 'Tides' },
  ]);
  for (const wrong of [[], 5, null, { a: 1 }]) expect(() => parseHeadersJson(wrong)).toThrow();
});

// A full-width letter can be folded, which is reported just when the header has a name. A value
// that can't be sent is reported even without one.
it.each([
  ['', 'Ａ', { isFolded: false, hasFault: false }],
  ['X', 'Ａ', { isFolded: true, hasFault: false }],
  ['', '中', { isFolded: false, hasFault: true }],
])('tells what becomes of the header "%s: %s"', (key, value, notes) => {
  expect(headerNotes([{ key, value }])).toEqual(notes);
});

it('keeps the image model in use, as long as it is there', () => {
  const [flare, sunburst] = ['gpt-image-2.5-flare', 'gpt-image-2.5-sunburst'];
  const providers = [row('a'), row('b')];
  const used = { providerId: 'a', modelId: 'gpt-image-2.5-sunburst' };
  const save = (providerId: string, imageModelIds: string[]) =>
    imageSettingsAfterSave({
      settings: { imageGeneration: used },
      providerId,
      imageModelIds,
      providers,
    }).imageGeneration;
  expect(save('b', [flare])).toEqual(used);
  // The model in use is second in the list, so this would fail if the first usable one were simply
  // taken.
  expect(save('a', [flare, sunburst])).toEqual(used);
  expect(save('a', [])).toBeNull();

  // With both providers off no model is usable, so the active one rests in place instead of being
  // cleared.
  const off = providers.map((provider) => ({ ...provider, enabled: false }));
  const settings = { imageGeneration: used };
  const rested = { settings, providerId: 'a', imageModelIds: [flare, sunburst], providers: off };
  expect(imageSettingsAfterSave(rested).imageGeneration).toEqual(used);

  // 129 models plus the active one make 130 for a limit of 128. The active one lies beyond the cut
  // and takes the last place, after m0 to m126.
  const many = Array.from({ length: 129 }, (_, index) => ({
    providerId: 'b',
    modelId: `m${index}`,
  }));
  const { imageGenerationModels: kept } = imageSettingsAfterSave({
    settings: { imageGeneration: used, imageGenerationModels: [...many, used] },
    providerId: 'c',
    imageModelIds: [],
    providers,
  });
  expect([kept.length, kept.at(-1)]).toEqual([128, used]);
});

describe('a provider that was saved', () => {
  const saved = (id: string, isNew: boolean, ids = ['luna']) => {
    const models = platformMediaModelBindings(ids.map((modelId) => ({ id: modelId })));
    return { provider: row(id, { models }), models, imageModelIds: [], isNew };
  };
  const usual = { defaultProviderId: 'a', defaultModelId: 'sol' };

  // The last column lists just the default fields that the save sets, so an empty object means
  // that the stored default stays. "Sol" still counts as the default "sol".
  it.each([
    [
      'is the default while there is none',
      {},
      saved('b', true),
      { defaultProviderId: 'b', defaultModelId: 'luna' },
    ],
    ['leaves a default that can be used', usual, saved('b', true), {}],
    ['is not the default when it is a copy', {}, saved('b', false), {}],
    [
      'moves the default to a model that it has',
      usual,
      saved('a', false),
      { defaultModelId: 'luna' },
    ],
    ['keeps the default that it still has', usual, saved('a', false, ['luna', 'Sol']), {}],
  ])('%s', (_, settings, provider, changes) => {
    const { defaultProviderId, defaultModelId } = settingsAfterSave(settings, provider, [row('a')]);
    expect({
      ...(defaultProviderId && { defaultProviderId }),
      ...(defaultModelId && { defaultModelId }),
    }).toEqual(changes);
  });

  // The settings name no image model here, yet the result must name provider "a" rather than the
  // newly added "b".
  it('leaves the image model that was used without having been chosen', () => {
    expect(settingsAfterSave(usual, saved('b', true), [row('a')]).imageGeneration?.providerId).toBe(
      'a',
    );
  });
});

describe('pins', () => {
  // "A." and "a" are alike once normalised, so neither name is unique and the id is used. "custom"
  // is passed over even though just one provider has it.
  it.each([
    ['the vendor where there is one', [row('1', { vendorKey: 'Acme' })], 'Acme/sol'],
    ['the name where two have a vendor', [row('1', { name: 'Mine' }), row('2')], 'Mine/sol'],
    [
      'the id where names are alike too',
      [row('1', { name: 'A.' }), row('2', { name: 'a' })],
      '1/sol',
    ],
    ['never "custom"', [row('1', { vendorKey: 'custom', name: 'Mine' })], 'Mine/sol'],
  ])('name %s', (_, providers, value) => {
    expect(subagentModelChoices(providers)[0]?.value).toBe(value);
  });

  it('are found again however they were written', () => {
    const choices = subagentModelChoices([
      row('1', { vendorKey: 'acme-cloud' }),
      row('2', { vendorKey: 'off', enabled: false }),
    ]);
    expect(choices).toHaveLength(1);
    expect(resolvePinToChoice('Acme Cloud/SOL', choices)).toBe('acme-cloud/sol');
    // The provider's id is accepted too, although the choice's own value is written with the
    // vendor.
    expect(resolvePinToChoice('1/sol', choices)).toBe('acme-cloud/sol');
    expect(orphanModelPin('gone/sol ', choices)).toBe('gone/sol');
    // A model id without a provider matches no choice, even where just one provider offers that
    // model.
    expect(orphanModelPin('sol', choices)).toBe('sol');
    expect(orphanModelPin('', choices)).toBeUndefined();
  });
});
