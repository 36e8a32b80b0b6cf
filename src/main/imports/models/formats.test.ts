import { expect, it } from 'vitest';
import { parseCcSwitchConfigJson, parseCcSwitchProviders } from './cc-switch.ts';
import {
  draftMatchesExisting,
  type ImportDraft,
  type KnownProvider,
  parseJsonDocument,
  publicModelConfigCandidate,
} from './drafts.ts';
import {
  parseClaudeCodeModelConfig,
  parseCodexModelConfig,
  parseOpenCodeModelConfig,
  parseWexaModelConfig,
} from './formats.ts';

const env = { MY_KEY: 'from-env', BLANK: '' };
const brief = ({ externalId, baseUrl, apiStyle, modelIds, secretValue }: ImportDraft) =>
  [externalId, baseUrl, apiStyle, modelIds.join(), secretValue]
    .map((part) => part ?? '-')
    .join(' ');

const toml = `
model = "top"
model_provider = "a"
[model_providers.a]
base_url = "https://a.example/v1"
env_key = "MY_KEY"
wire_api = "responses"
models = "m1, m2"
[model_providers.b]
name = "B"
base_url = "https://b.example"
api_key = "xxx"
[model_providers.signed-in]
requires_openai_auth = true
`;

const claude = { env: { ANTHROPIC_BASE_URL: 'https://c.example', ANTHROPIC_AUTH_TOKEN: 'key' } };

it.each<[string, ImportDraft[], string[]]>([
  [
    'one file over another',
    parseClaudeCodeModelConfig(
      { model: 'all', env: { ANTHROPIC_API_KEY: 'old', ANTHROPIC_MODEL: 'm' } },
      { model: 'here', env: { ANTHROPIC_API_KEY: 'new' } },
    ),
    ['default - anthropic_messages here,m new'],
  ],
  ['no model', parseClaudeCodeModelConfig(claude), []],
  ['neither address nor key', parseClaudeCodeModelConfig({ model: 'm' }), []],
  [
    'TOML tables',
    parseCodexModelConfig(toml, env),
    [
      'a https://a.example/v1 responses m1,m2,top from-env',
      'b https://b.example chat_completions  -',
    ],
  ],
  ['broken TOML', parseCodexModelConfig('[[[', env), []],
  [
    'keys in three places',
    parseOpenCodeModelConfig(
      {
        provider: {
          one: {
            options: { apiKey: '{env:MY_KEY}', baseURL: 'https://1.example' },
            models: { x: {} },
          },
          two: { npm: '@ai-sdk/anthropic', models: { y: {} } },
          three: { options: { headers: { Authorization: 'Bearer tok' } }, models: { z: {} } },
          empty: { models: {} },
        },
      },
      { two: { type: 'api', key: 'stored' } },
      env,
    ),
    [
      'one https://1.example chat_completions x from-env',
      'two - anthropic_messages y stored',
      'three - chat_completions z tok',
    ],
  ],
  [
    'a map without a frame',
    parseWexaModelConfig(
      {
        p: { api: 'openai-responses', apiKey: '$MY_KEY', models: [{ id: 'm' }, { id: ' ' }] },
        q: {},
      },
      env,
    ),
    ['p - responses m from-env'],
  ],
  [
    'rows of several tools',
    parseCcSwitchProviders(
      [
        ...parseCcSwitchConfigJson({
          claude: {
            providers: { c1: { name: 'Mine', settingsConfig: { ...claude, model: 'm' } } },
          },
        }),
        {
          id: 'c2',
          appType: 'codex',
          name: 'Two',
          settingsConfig: { auth: { OPENAI_API_KEY: 'shared' }, config: toml },
        },
        { id: 'x', appType: 'unknown', name: 'X', settingsConfig: {} },
      ],
      env,
    ),
    [
      'claude:c1 https://c.example anthropic_messages m key',
      'codex:c2:a https://a.example/v1 responses m1,m2,top from-env',
      'codex:c2:b https://b.example chat_completions  shared',
    ],
  ],
])('takes over the providers of other tools: %s', (_, drafts, expected) => {
  expect(drafts.map(brief)).toEqual(expected);
  expect(JSON.stringify(drafts.map(publicModelConfigCandidate))).not.toMatch(/from-env|shared/);
});

it('reads JSON with remarks and loose commas', () => {
  const text = '{\n// a remark\n"url": "http://x, }", /* and\nmore */ "list": [1, 2,],\n}';
  expect(parseJsonDocument(text)).toEqual({ url: 'http://x, }', list: [1, 2] });
  expect(parseJsonDocument('{')).toBeNull();
});

it.each(['\\"', '/*'])('gives up on a document that breaks off within many %s', (piece) => {
  const begun = process.cpuUsage();
  expect(
    parseJsonDocument(`{"a": ${piece === '/*' ? '' : '"'}${piece.repeat(200_000)}`),
  ).toBeNull();
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});

const [draft] = parseOpenCodeModelConfig(
  {
    provider: {
      p: { options: { apiKey: 'k', baseURL: 'https://P.example/v1/' }, models: { m: {} } },
    },
  },
  {},
  {},
);

it.each<[KnownProvider, boolean]>([
  [{ baseUrl: 'https://p.example/v1', apiStyle: 'chat_completions', secretValue: ' k ' }, true],
  [{ baseUrl: 'https://p.example/v1', apiStyle: 'chat_completions', secretValue: 'other' }, false],
  [{ baseUrl: 'https://p.example/v1', apiStyle: 'chat_completions', hasSecret: true }, false],
  [{ baseUrl: 'https://p.example/v1', apiStyle: 'responses', secretValue: 'k' }, false],
  [{ vendorKey: 'p', apiStyle: 'chat_completions', secretValue: 'k' }, false],
])('the provider %j is the same: %s', (known, expected) => {
  expect(draft && draftMatchesExisting(draft, known)).toBe(expected);
});
