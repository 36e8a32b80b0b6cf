import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import type { McpServerRecord } from '#shared/host';
import { createFakeHost } from '#test/fake-host';
import { writeToolHome } from '#test/tool-homes';
import { writeIn } from '#test/write-in';
import { createServerImport } from './import.ts';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
});

function setUp(stored: McpServerRecord[] = [], platform: NodeJS.Platform = 'linux') {
  const host = createFakeHost({
    'mcp.list': () => ({ servers: stored }),
    'mcp.upsert': ({ server }) => {
      stored.push(server);
      return { server };
    },
  });
  const servers = createServerImport({ logger: { app() {} }, home, env: {}, platform });
  return { ...servers, host, stored };
}

it('finds the servers of every tool, and tells which files it could not read', async () => {
  writeToolHome(home);
  const { scan, host } = setUp();
  const { servers, problems } = await scan(host);
  expect(
    servers.map(({ source, externalId, target }) => `${source} ${externalId}: ${target}`),
  ).toEqual([
    'claude-desktop server-1: https://buoys.example/sse',
    'claude-desktop tide-tables: tide-server -y tides',
    'claude-code log: new-log',
    'claude-code flags: ws://flags',
    'opencode pilot: pilot-server pilot',
    'opencode radio: https://radio.example/mcp',
    'codex charts: chart-server -y sea-charts',
  ]);
  expect(problems).toEqual([
    { path: join(home, '.cursor/mcp.json'), error: 'It holds no JSON object' },
  ]);
  expect(JSON.stringify(servers)).not.toContain('sk-of-another-tool');
});

it('takes servers over with their values, once, and leaves those of the user alone', async () => {
  writeToolHome(home);
  const mine: McpServerRecord = {
    id: 'radio',
    label: 'My radio',
    transport: 'stdio',
    command: 'x',
    enabled: true,
    scope: { mode: 'global' },
  } as never;
  const { scan, run, host, stored } = setUp([mine]);
  const { servers } = await scan(host);
  expect(servers.filter(({ isKnown }) => isKnown)).toMatchObject([{ externalId: 'radio' }]);
  expect(await run(host, servers)).toEqual({
    imported: 5,
    skipped: 1,
    failed: 1,
    failures: [{ name: 'flags', error: 'ws://flags is no address of HTTP' }],
  });
  expect(stored.find(({ id }) => id === 'radio')).toBe(mine);
  expect(stored.find(({ id }) => id === 'tide-tables')).toMatchObject({
    env: { PORT: '80', DEBUG: 'true' },
    enabled: true,
  });
  expect(stored.find(({ id }) => id === 'charts')).toMatchObject({
    args: ['-y', 'sea-charts'],
    env: { CHART_KEY: 'sk-of-another-tool' },
  });
  expect(stored.find(({ id }) => id === 'pilot')).toMatchObject({
    env: { A: 'b' },
    enabled: false,
  });
  expect(stored.find(({ id }) => id === 'log')).toMatchObject({ enabled: false });
  expect(await run(host, servers)).toMatchObject({ imported: 0, skipped: 6, failed: 1 });
});

it.each([
  ['darwin', 'Library/Application Support/Claude/claude_desktop_config.json'],
  ['win32', 'AppData/Roaming/Claude/claude_desktop_config.json'],
] as const)('knows where %s keeps the settings of applications', async (platform, path) => {
  writeIn(home, path, { mcpServers: { a: { command: 'a' } } });
  const { scan, host } = setUp([], platform);
  expect((await scan(host)).servers).toMatchObject([{ externalId: 'a' }]);
});

it('looks into a project only when it is named', async () => {
  writeIn(home, 'project/.cursor/mcp.json', { mcpServers: { a: { command: 'a' } } });
  const { scan, host } = setUp();
  expect(await scan(host)).toEqual({ servers: [], problems: [] });
  const { servers } = await scan(host, join(home, 'project'));
  expect(servers).toMatchObject([{ source: 'cursor-project' }]);
});
