/*
 * Runs the plugin development tools of the agent against a real temporary project.
 * registerPluginDevTools puts its handlers into a map, and run calls them with a session id and
 * arguments. The tests follow a plugin from scaffolding through checking to packing, then cover a
 * load that fails and a range of refusals. They compare the texts closely, since these are what
 * the agent gets to read.
 */
import { mkdir, mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { LocalToolHandler } from '#main/children';
import { type PluginDevTool, registerPluginDevTools } from './agent-tools.ts';

async function setUp() {
  const folder = await mkdtemp(join(tmpdir(), 'plugin-tools-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const project = join(folder, 'project');
  await mkdir(project);
  await mkdir(join(folder, 'outside'));
  // A link inside the project that leads out of it. A path such as link/new/plugin looks local as
  // text, so it can be refused only when links are followed.
  await symlink(join(folder, 'outside'), join(project, 'link'));
  const tools = new Map<string, LocalToolHandler>();
  const services = {
    // Only the session named lost has no workspace; any other id gets the same project.
    resolveWorkspace: async (sessionId: string) => (sessionId === 'lost' ? null : project),
    loadPlugin: vi.fn(async () => {}),
  };
  registerPluginDevTools({ setLocalTool: (name, tool) => tools.set(name, tool) }, services);
  const run = (name: PluginDevTool, args: object, sessionId = 's') => {
    const { signal } = new AbortController();
    return tools.get(name)?.({ sessionId, toolCallId: 't', args, signal });
  };
  return { project, services, run };
}

const template = 'panel-basic';

it('lets the agent write, check and pack a plugin in the project', async () => {
  const { project, services, run } = await setUp();
  // The leading slash does not mean the root of the disk: the plugin lands in plugins/demo below
  // the project.
  const directory = '/plugins/demo';
  const dir = join(project, directory);
  expect(await run('PluginScaffold', { template, directory })).toEqual({
    ok: true,
    content: `Created local.demo (Demo) from the panel-basic template in ${dir}.\nFiles: manifest.json, main.js, renderer/index.html, README.md. It is loaded as a development plugin and hot-reloads on save.`,
  });
  expect(services.loadPlugin).toHaveBeenCalledWith(dir);
  expect(await run('PluginCheck', { directory })).toEqual({
    ok: true,
    content: 'PluginCheck passed for local.demo: 4 file(s) would be packaged.\nNo warnings.',
  });
  const packed = await run('PluginPack', { directory });
  // A pattern, because the size, the hash and the temporary path are not fixed here.
  expect(packed?.content).toMatch(
    /^Packaged local\.demo-0\.1\.0\.wexaplug \(\d+ bytes, 4 files, sha256 [0-9a-f]{64}\) at .*\. Install it from the plugins page\.$/,
  );
});

it('tells the agent when the new plugin does not run', async () => {
  const { services, run } = await setUp();
  services.loadPlugin.mockRejectedValue(new Error('it fell over'));
  const answer = await run('PluginScaffold', { template, directory: 'demo' });
  // Writing the files succeeded, so the answer stays ok, and the failed load is told in its text
  // after the list of files.
  expect(answer).toMatchObject({
    ok: true,
    content: expect.stringContaining(
      'README.md. The files are written, but loading it failed: it fell over. Fix the plugin and load it',
    ),
  });
});

// Each row has a tool, its arguments and a part of the expected refusal. The directory . is the
// project itself, which holds link but no manifest, so it is not empty enough to scaffold into and
// has nothing to check or pack.
it.each<[PluginDevTool, object, string]>([
  ['PluginCheck', { directory: ' ' }, 'PluginCheck: `directory` is required.'],
  [
    'PluginPack',
    { directory: '../outside' },
    'PluginPack: "../outside" resolves outside the workspace. Use a path inside the open project.',
  ],
  [
    'PluginScaffold',
    { template, directory: 'link/new/plugin' },
    'PluginScaffold: "link/new/plugin" resolves outside the workspace. Use a path inside the open project.',
  ],
  [
    'PluginScaffold',
    { template: 'panel', directory: 'x' },
    'PluginScaffold: `template` must be one of panel-basic, agent-tool-basic, skill-pack, full-demo.',
  ],
  ['PluginScaffold', { template, directory: '.' }, 'PluginScaffold: directory is not empty: '],
  ['PluginPack', { directory: '.' }, 'PluginPack: plugin check failed: manifest.json is missing'],
  ['PluginCheck', { directory: '.' }, 'project.\n1 error(s):\n- [manifest.missing] manifest.json'],
])('%s refuses %j', async (name, args, content) => {
  const { run } = await setUp();
  const refusal = { ok: false, isError: true, content: expect.stringContaining(content) };
  expect(await run(name, args)).toEqual(refusal);
});

it('works only where a project is open', async () => {
  const { run } = await setUp();
  const answer = await run('PluginCheck', { directory: '.' }, 'lost');
  expect(answer?.content).toBe('PluginCheck: no workspace is open.');
});
