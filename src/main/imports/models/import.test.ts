import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { TESSARY_BASE_URL, TESSARY_ORIGIN } from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { createFakeHost } from '#test/fake-host';
import { createModelConfigImport } from './import.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
});

function write(path: string, content: object | string): void {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  writeFileSync(join(home, path), text);
}

interface Stored {
  id: string;
  name: string;
  secretValue?: string;
}

function setUp(settings: AppSettings = {}, stored: (Stored & object)[] = []) {
  const host = createFakeHost({
    'providers.list': () => ({
      providers: stored.map(({ secretValue, ...row }) => ({ ...row, hasSecret: !!secretValue })),
    }),
    'providers.getSecret': ({ id }) => ({
      value: stored.find((row) => row.id === id)?.secretValue,
    }),
    'providers.create': (input) => {
      const provider = { ...input, id: `new-${stored.length}` };
      stored.push(provider);
      return { provider };
    },
    'settings.get': () => settings,
    'settings.set': (changes) => Object.assign(settings, changes),
  });
  const app = vi.fn();
  const configs = createModelConfigImport({ logger: { app }, home, env: { KEY: 'sk-env' } });
  const found = async () =>
    (await configs.scan()).providers.map(({ source, externalId }) => `${source} ${externalId}`);
  return { ...configs, found, host, stored, settings, app };
}

const openCode = (apiKey: string, baseURL = TESSARY_BASE_URL) => ({
  provider: { service: { options: { baseURL, apiKey }, models: { 'gpt-6-luna': {} } } },
});
const toml = (id: string, url: string) => `
[model_providers.${id}]
base_url = "${url}"
env_key = "KEY"
models = "gpt-6-luna"
`;

it('offers the service as other tools are set up with it, and no other service', async () => {
  write('.claude/settings.json', {
    model: 'gpt-6-luna',
    env: { ANTHROPIC_BASE_URL: TESSARY_ORIGIN, ANTHROPIC_AUTH_TOKEN: 'sk-1' },
  });
  write('.config/opencode/opencode.json', '{ broken');
  write('.config/opencode/opencode.jsonc', `// mine\n${JSON.stringify(openCode('sk-2'))}`);
  write(
    '.codex/config.toml',
    toml('ours', `${TESSARY_BASE_URL}/`) + toml('x', 'https://x.example/v1'),
  );
  write('.wexa/agent/models.json', {
    providers: {
      ours: { baseUrl: TESSARY_BASE_URL, api: 'google-generative-ai', models: [{ id: 'm' }] },
    },
  });
  const { scan } = setUp();
  const { providers } = await scan();
  expect(providers).toEqual([
    {
      source: 'claude-code',
      externalId: 'default',
      name: 'Claude Code',
      baseUrl: TESSARY_BASE_URL,
      apiStyle: 'anthropic_messages',
      modelIds: ['gpt-6-luna'],
      hasSecret: true,
    },
    expect.objectContaining({ source: 'opencode', externalId: 'service', hasSecret: true }),
    expect.objectContaining({ source: 'codex', externalId: 'ours', hasSecret: true }),
  ]);
});

it('lists once what is kept for a tool and stands in its own settings', async () => {
  write('.codex/config.toml', toml('own', TESSARY_BASE_URL));
  write('.config/opencode/opencode.json', openCode('sk-other'));
  write('.cc-switch/config.json', {
    codex: { providers: { old: { settingsConfig: { config: toml('old', TESSARY_BASE_URL) } } } },
  });
  const { found } = setUp();
  expect(await found()).toEqual(['cc-switch codex:old', 'opencode service']);

  const database = new Database(join(home, '.cc-switch/cc-switch.db'));
  database.exec('CREATE TABLE providers (id, app_type, name, settings_config)');
  expect(await found()).toEqual(['cc-switch codex:old', 'opencode service']);
  const settings = JSON.stringify({ config: toml('new', TESSARY_BASE_URL) });
  const insert = database.prepare('INSERT INTO providers VALUES (?, ?, ?, ?)');
  insert.run(7, 'codex', null, settings);
  insert.run(8, 'codex', 'empty', null);
  database.close();
  expect(await found()).toEqual(['cc-switch codex:7', 'opencode service']);
});

it('sets up what is new, once, and makes it the default of who has none', async () => {
  write('.codex/config.toml', toml('own', TESSARY_BASE_URL));
  const { scan, run, host, stored, settings, app } = setUp();
  const selection = [{ source: 'codex', externalId: 'own' }];
  expect(await run(host, selection)).toMatchObject({ imported: 0, skipped: 0, failed: 1 });
  await scan();
  const counts = await run(host, [...selection, ...selection]);
  expect(counts).toEqual({ imported: 1, skipped: 1, failed: 0 });
  expect(stored).toMatchObject([
    { vendorKey: 'tessary', secretValue: 'sk-env', defaultModelId: 'gpt-6-luna' },
  ]);
  expect(settings).toEqual({ defaultProviderId: 'new-0', defaultModelId: 'gpt-6-luna' });
  expect(JSON.stringify(app.mock.calls)).not.toContain('sk-env');
});

it.each([
  ['the same key', 'sk-env', { imported: 0, skipped: 1, failed: 0 }],
  ['another key', 'sk-mine', { imported: 1, skipped: 0, failed: 0 }],
])(
  'leaves a provider with %s, and the chosen default, as they are',
  async (_, secretValue, counts) => {
    write('.codex/config.toml', toml('own', TESSARY_BASE_URL));
    const mine = { id: 'p', name: 'Mine', baseUrl: TESSARY_BASE_URL, apiStyle: 'chat_completions' };
    const { scan, run, host, settings } = setUp({ defaultProviderId: 'p' }, [
      { ...mine, secretValue },
    ]);
    await scan();
    expect(await run(host, [{ source: 'codex', externalId: 'own' }])).toEqual(counts);
    expect(settings).toEqual({ defaultProviderId: 'p' });
  },
);

it('counts what host-core refuses', async () => {
  write('.codex/config.toml', toml('own', TESSARY_BASE_URL));
  const { scan, run, host, settings, app } = setUp();
  host.answers['providers.create'] = () => {
    throw new Error('no room');
  };
  const { providers } = await scan();
  expect(await run(host, providers)).toEqual({
    imported: 0,
    skipped: 0,
    failed: 1,
    failures: [{ name: 'own', error: 'no room' }],
  });
  expect(settings).toEqual({});
  expect(app).toHaveBeenCalledWith('provider', 'warn', 'model config import failed', {
    data: { source: 'codex', externalId: 'own', name: 'own', error: 'no room' },
  });
});
