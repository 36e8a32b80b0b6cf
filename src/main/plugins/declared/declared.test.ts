/*
 * Tests how declared skills, agent extensions and MCP servers get into the contributions, and
 * which codes are logged for those that don't. `plugin` writes real files into a temporary folder
 * and builds a run with just the fields these registrations use. Each test passes that run to a
 * registration, then looks at the contributions and at `log`, which are both new for every test.
 * The MCP tests use a fake client, so no server is started.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { type Contributions, createContributions } from '#main/contributions';
import type { McpClientOptions, McpServerClient } from '#main/mcp';
import type { PluginContributions, PluginPermission } from '#shared/plugins';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { createAgentExtensionRegistration } from './agent-extensions.ts';
import { createMcpServerRegistration } from './mcp-servers.ts';
import { createSkillRegistration } from './skills.ts';

let contributions: Contributions;
let log: Record<string, unknown>[];
const audit = (entry: object) => void log.push({ ...entry });
/**
 * The codes of the refused entries in the order they were logged; successful ones are left out.
 */
const refusals = () => log.flatMap(({ ok, errorCode }) => (ok ? [] : errorCode));

beforeEach(() => {
  contributions = createContributions();
  log = [];
});

/** A plugin with these files, and a way to end it. */
function plugin(
  contributes: PluginContributions,
  permission: PluginPermission,
  files: Record<string, string> = {},
  id = 'com.acme',
) {
  // The plugin lives one level below the temporary folder, so `secret.md` beside it is a real file
  // that links can reach but that lies outside the plugin.
  const folder = mkdtempSync(join(tmpdir(), 'declared-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'plugin');
  writeFileSync(join(folder, 'secret.md'), 'secret');
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(path, name)), { recursive: true });
    writeFileSync(join(path, name), content);
  }
  const end = new AbortController();
  const run = {
    id,
    path,
    manifest: { name: 'Acme', contributes, net: { domains: ['Docs.Example'] } },
    permissions: new Set<string>([permission]),
    ended: end.signal,
  } as unknown as LoadedPlugin;
  return { run, path, end: () => end.abort() };
}

describe('skills', () => {
  const enter = (run: LoadedPlugin) => createSkillRegistration({ contributions, audit })(run);

  it('names and shortens what documents say, and reads them anew', async () => {
    const head = `---\nname: Review\ndescription: ${'d'.repeat(300)}\n---\n`;
    const { run, path } = plugin(
      { skills: ['docs/Review Guide.md', { path: 'b.md', id: 'own', name: '' }] },
      'agent.prompt.inject',
      { 'docs/Review Guide.md': `${head}Look twice.`, 'b.md': 'Body' },
    );
    await enter(run);
    const [guide, own] = contributions.list('skills');
    // 300 letters come out as 239 and an ellipsis, 240 characters in all.
    const description = `${'d'.repeat(239)}…`;
    // The first id comes from the file's name, in lower case and with a hyphen for the space. The
    // second skill brings its own id, which also serves as its name because the given name is
    // empty.
    expect(guide).toMatchObject({ id: 'com.acme/review-guide', name: 'Review', description });
    expect(own).toMatchObject({ id: 'com.acme/own', name: 'own', description: '' });
    // The file changes after registration, so the new body shows that `load` reads it again. The
    // size is checked at that point too: 131,073 bytes are one too many.
    writeFileSync(join(path, 'b.md'), 'Changed');
    expect(await own?.load()).toMatchObject({ body: 'Changed', location: join(path, 'b.md') });
    writeFileSync(join(path, 'b.md'), 'x'.repeat(131_073));
    await expect(own?.load()).rejects.toThrow('skill document too large: com.acme/own');
  });

  it('leaves out what is no skill, or lies outside the plugin', async () => {
    // Only `a.md` and `whole.md` enter. `x/A.md` comes out with the same id as `a.md`, `link.md`
    // points out of the plugin, `head.md` has nothing below its header, and `large.md` is one byte
    // longer than `whole.md`, which just fits.
    const skills = ['a.md', 'x/A.md', 'gone.md', 'link.md', 'head.md', 'large.md', 'whole.md'];
    const { run, path } = plugin({ skills }, 'agent.prompt.inject', {
      'a.md': 'A',
      'x/A.md': 'A too',
      'head.md': '---\nname: x\n---\n',
      'large.md': 'x'.repeat(131_073),
      'whole.md': 'x'.repeat(131_072),
    });
    symlinkSync('../secret.md', join(path, 'link.md'));
    await enter(run);
    expect(contributions.list('skills')).toHaveLength(2);
    expect(refusals()).toEqual(['DUPLICATE', 'NOT_FOUND', 'NOT_FOUND', 'EMPTY', 'TOO_LARGE']);
  });

  it('takes 32 of them, and none without permission', async () => {
    const files = Object.fromEntries(Array.from({ length: 40 }, (_, n) => [`${n}.md`, 'x']));
    const skills = Object.keys(files);
    await enter(plugin({ skills }, 'agent.prompt.inject', files).run);
    expect(contributions.list('skills')).toHaveLength(32);
    await enter(plugin({ skills }, 'agent.extension', files, 'other').run);
    expect(contributions.list('skills')).toHaveLength(32);
    // The 8 skills over the limit share one entry, followed by the success with 32 and no code.
    // The second plugin has the wrong permission, and all its 40 are refused in one entry.
    expect(log.map(({ errorCode, count }) => [errorCode, count])).toEqual([
      ['LIMIT_EXCEEDED', 8],
      [undefined, 32],
      ['PERMISSION_DENIED', 40],
    ]);
  });
});

it("names the agent's extensions by their real files, which are the plugin's own", async () => {
  const { run, path } = plugin(
    { agentExtensions: ['link.js', 'out.js', 'gone.js'] },
    'agent.extension',
    { 'ext/index.js': '' },
  );
  // Both links lie inside the plugin, but only the target of the first does. That one is entered
  // under the path of its target, not of the link.
  symlinkSync('ext/index.js', join(path, 'link.js'));
  symlinkSync('../secret.md', join(path, 'out.js'));
  await createAgentExtensionRegistration({ contributions, audit })(run);
  const id = join(path, 'ext/index.js');
  expect(contributions.list('agentExtensions')).toEqual([
    { id, entry: id, pluginId: 'com.acme', pluginName: 'Acme', root: path },
  ]);
  expect(refusals()).toEqual(['NOT_FOUND', 'NOT_FOUND']);
});

describe('MCP servers', () => {
  const closed: string[] = [];
  /** Servers called "slow" connect when the test says so. */
  let connectSlow = () => {};
  function createClient({ server }: McpClientOptions): McpServerClient {
    const tools = [{ name: 'find-page', inputSchema: { type: 'object' } }];
    return {
      async connect() {
        // A slow server stays pending until `connectSlow` is called. The one called "last" answers
        // a turn of the event loop later than the others, which is enough to upset an order that
        // depends on speed.
        if (server.id === 'slow') await new Promise<void>((resolve) => (connectSlow = resolve));
        if (server.id === 'last') await new Promise(setImmediate);
        return tools;
      },
      callTool: async (...call: unknown[]) => call,
      close: async () => void closed.push(server.id),
    } as unknown as McpServerClient;
  }
  const enter = (run: LoadedPlugin, patienceMs = 60_000) =>
    createMcpServerRegistration({
      contributions,
      audit,
      createClient,
      // No setting has a value, so a header that refers to one can't be filled.
      readSettings: async () => ({}),
      patienceMs,
    })(run);
  const stdio = (id: string) => ({ id, transport: 'stdio' as const, command: 'node' });
  const toolNames = () => contributions.list('tools').map(({ fullName }) => fullName);

  it('offers their tools, whose calls end with the turn', async () => {
    const { run, end } = plugin({ mcpServers: [stdio('search')] }, 'mcp.server.local');
    await enter(run);
    // The dot in the plugin's id and the hyphen in the tool's name both become underscores.
    const tool = contributions.find('tools', 'plugin_com_acme_search_find_page');
    expect(tool).toMatchObject({ risk: 'medium', description: 'search tool "find-page" (MCP)' });
    const { signal } = new AbortController();
    // The fake `callTool` gives back its arguments, which shows that the name, the input and the
    // very same signal reach the client.
    expect(await tool?.execute({ a: 1 }, { signal })).toEqual(['find-page', { a: 1 }, signal]);
    end();
    expect(closed).toEqual(['search']);
  });

  it('holds a plugin up for none, and gives nothing to one that has ended', async () => {
    const { run, end } = plugin({ mcpServers: [stdio('slow'), stdio('b')] }, 'mcp.server.local');
    // Ten milliseconds are enough for `b`, while `slow` is still pending, so registration returns
    // with the tools of `b` alone.
    await enter(run, 10);
    expect(toolNames()).toEqual(['plugin_com_acme_b_find_page']);
    end();
    contributions.release(run);
    // The slow server answers only after the plugin has ended and been released. Waiting for
    // `setImmediate` lets the pending promise callbacks run first; without it the list would be
    // empty simply because nothing had happened yet.
    connectSlow();
    await new Promise(setImmediate);
    expect(toolNames()).toEqual([]);
  });

  it('offers their tools in the same order every time', async () => {
    await enter(plugin({ mcpServers: [stdio('last'), stdio('b')] }, 'mcp.server.local').run);
    expect(toolNames()).toEqual(['plugin_com_acme_last_find_page', 'plugin_com_acme_b_find_page']);
  });

  it('takes no tool from another plugin whose name comes out the same', async () => {
    // The ids `a.b` and `a_b` give the same full tool name once the dot is replaced. The plugin
    // that came first keeps it.
    await enter(plugin({ mcpServers: [stdio('s')] }, 'mcp.server.local', {}, 'a.b').run);
    await enter(plugin({ mcpServers: [stdio('s')] }, 'mcp.server.local', {}, 'a_b').run);
    expect(contributions.list('tools')).toMatchObject([{ pluginId: 'a.b' }]);
    expect(refusals()).toEqual(['CONFLICT']);
  });

  it('connects only what the plugin has declared and may use', async () => {
    // With only the remote permission, each server but the last fails at a different check:
    // permission, form of the id, domain, setting. The messages follow the manifest's order.
    const http = { transport: 'http' as const, url: 'https://docs.example/mcp' };
    const { run } = plugin(
      {
        mcpServers: [
          { ...stdio('local'), id: 'local' },
          { ...http, id: '7' },
          { ...http, id: 'elsewhere', url: 'https://example.org' },
          { ...http, id: 'keyless', headers: { Authorization: { setting: 'key' } } },
          { ...http, id: 'good' },
        ],
      },
      'mcp.server.remote',
    );
    await enter(run);
    expect(toolNames()).toEqual(['plugin_com_acme_good_find_page']);
    expect(log.map(({ message }) => message)).toEqual([
      'missing mcp.server.local',
      'mcp server id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}',
      'endpoint not in manifest.net.domains: https://example.org',
      'setting "key" is not configured',
    ]);
  });
});
