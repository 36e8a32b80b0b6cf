/*
 * Checks the subagent functions from document to provider record, without files or network.
 * Documents are built as strings and go through the real parser, so the expected diagnostics pin
 * down both the parser's wording and the prefix and path that the loader puts around it. The
 * provider tests use small hand-made rows, and a mocked secret reader whose calls are counted.
 */
import { expect, it, vi } from 'vitest';
import type { ProviderRow } from '#shared/models';
import type { SubagentDefinition, SubagentProviderRecord } from '#shared/sidecar';
import {
  findSubagentProviderSource,
  loadSubagentDefinitions,
  resolveSubagentProviders,
  subagentProviderLookupError,
} from './index.ts';

/**
 * The parser expects settings between two `---` lines and the prompt below them; the text `no
 * head` used further down has neither.
 */
const document = (head: string, body = 'Do it.') => `---\n${head}\n---\n${body}\n`;
/**
 * Each key serves as the subagent's id and also makes its path, which is why a problem in `broken`
 * ends in `(/broken.md)`.
 */
const load = (documents: Record<string, string>, disabledBuiltins: string[] = []) =>
  loadSubagentDefinitions({
    userDocuments: Object.entries(documents).map(([id, text]) => ({
      id,
      document: text,
      filePath: `/${id}.md`,
    })),
    disabledBuiltins,
  });

it('puts the user before the built-in subagents of the same name', () => {
  const { definitions, builtins, diagnostics } = load(
    { explorer: document('description: mine'), broken: 'no head' },
    ['fixer'],
  );
  // The user's `explorer` comes first and displaces the built-in one, `fixer` is switched off, and
  // `broken` yields no definition at all.
  expect(definitions.map(({ name, source }) => `${name} ${source}`)).toEqual([
    'explorer user',
    'code-reviewer builtin',
    'test-runner builtin',
    'ui-designer builtin',
  ]);
  // A switched-off subagent must stay in this list, or a settings page could not offer to switch
  // it on again.
  expect(builtins.map(({ name }) => name)).toContain('fixer');
  expect(diagnostics).toEqual(['broken: a description is missing (/broken.md)']);
});

// Each head is added to a valid description and must give no diagnostics. A pin is split at its
// first slash, so `openai/gpt/x` keeps `gpt/x` as the model. Keys are accepted in several
// spellings, such as `Fallback-Models` and `max_tokens`.
it.each([
  ['tools: Read, Bash', { tools: ['Read', 'Bash'], inheritTools: false }],
  ['tools: [inherit, "Write"]', { tools: ['Write'], inheritTools: true }],
  ['tools: Launch', { tools: ['Read', 'Glob', 'Grep'] }],
  [
    'model: openai/gpt/x\nFallback-Models: a/b, c/d',
    {
      model: { providerId: 'openai', modelId: 'gpt/x' },
      fallbackModels: [
        { providerId: 'a', modelId: 'b' },
        { providerId: 'c', modelId: 'd' },
      ],
    },
  ],
  ['thinking-level: high\nmax_tokens: 500', { thinkingLevel: 'high', maxTokens: 500 }],
  ['permissionMode: accept-edits', { permissionMode: 'accept-edits' }],
])('reads the settings %j of a subagent', (head, expected) => {
  const { definitions, diagnostics } = load({ me: document(`description: d\n${head}`) });
  expect(definitions[0]).toMatchObject({ description: 'd', prompt: 'Do it.', ...expected });
  expect(diagnostics).toEqual([]);
});

it('passes over settings that it does not understand, and says so', () => {
  const { definitions, diagnostics } = load({
    me: document('description: d\nmodel: gpt\nmax-tokens: many\nthinking-level: hard'),
  });
  // A bad setting costs only itself: the definition survives without a model, and the three bad
  // lines give one problem each.
  expect(definitions[0]).not.toHaveProperty('model');
  expect(diagnostics).toHaveLength(3);
});

const row = (id: string, vendorKey: string, name: string) =>
  ({ id, vendorKey, name, enabled: true }) as ProviderRow;

// In order: an exact id, a vendor key, a name, a vendor key that two rows share, and an alias of
// which nothing is left once it is normalized.
it.each([
  ['2', '2'],
  ['Open AI', '1'],
  ['my-service', '3'],
  ['custom', undefined],
  ['--', undefined],
])('the provider part "%s" of a pin means %s', (alias, id) => {
  const rows = [
    row('1', 'openai', 'Work'),
    row('2', 'custom', 'B'),
    row('3', 'custom', 'My service'),
  ];
  expect(findSubagentProviderSource(alias, rows)?.id).toBe(id);
  if (id) return;
  expect(subagentProviderLookupError(alias, rows)).toBe(
    alias === 'custom'
      ? 'provider alias "custom" matches multiple accounts; use the exact provider id'
      : `no provider matches "${alias}"`,
  );
});

it('finds the providers of all pins, and reads each secret once', async () => {
  const getSecret = vi.fn(async (id: string) => (id === '1' ? 'key' : null));
  const pin = (text: string) => {
    const [providerId = '', modelId = ''] = text.split('/');
    return { providerId, modelId };
  };
  // `openai/x` is pinned twice and `OpenAI/y` reaches the same provider by another spelling, so
  // repeated work would show in the call count.
  const definitions = [
    { name: 'a', model: pin('openai/x'), fallbackModels: [pin('OpenAI/y'), pin('none/z')] },
    { name: 'b', model: pin('openai/x'), fallbackModels: [pin('acme/w')] },
  ] as SubagentDefinition[];
  const { providers, diagnostics } = await resolveSubagentProviders({
    definitions,
    providers: [row('1', 'openai', 'O'), row('2', 'acme', 'A')],
    getSecret,
    describeProvider: ({ id }, modelId, apiKey) =>
      ({ id, modelId, apiKey }) as SubagentProviderRecord,
  });
  // Records are filed under the pin as it was written, hence `OpenAI/y` with its capitals although
  // the provider is the same.
  expect(providers).toEqual({
    'openai/x': { id: '1', modelId: 'x', apiKey: 'key' },
    'OpenAI/y': { id: '1', modelId: 'y', apiKey: 'key' },
  });
  expect(diagnostics).toEqual([
    'a: none/z: no provider matches "none"',
    'b: acme/w: provider "A" has no API key',
  ]);
  // One call for id 1 and one for id 2; `none` fails at the lookup, before a secret is asked for.
  expect(getSecret).toHaveBeenCalledTimes(2);
});
