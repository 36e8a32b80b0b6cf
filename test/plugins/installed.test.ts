import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { InvokeInternal } from '#main/core';
import type { PluginTemplateName } from '#shared/ipc';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';

let whole: WholeApplication;
beforeAll(async () => {
  whole = await startWholeApplication();
});
afterAll(() => whole.end());

const ask: InvokeInternal = (key, ...args) => whole.application.invokeInternal(key, ...args);
/** The user chooses this file or folder in the next dialogs. */
const choose = (...paths: string[]) =>
  vi.spyOn(whole.shell.dialogs, 'open').mockResolvedValue({ paths });
const find = async (id: string) =>
  (await ask('pluginList')).plugins.find((plugin) => plugin.id === id);
const commandTitles = async (words: string) =>
  (await ask('commandPaletteSearch', words)).commands
    .filter(({ source }) => source === 'plugin')
    .map(({ title }) => title);
const grants = <Review extends { permissions: string[] }>({ permissions }: Review) => permissions;

it.each<[PluginTemplateName, string[]]>([
  ['panel-basic', ['Sheet: Open Panel']],
  ['agent-tool-basic', []],
  ['skill-pack', []],
  ['full-demo', ['Sheet: Open Panel', 'Sheet: Write demo note', 'Sheet: Delete demo note']],
])('takes a plugin from %s through its life', async (template, titles) => {
  const dir = join(whole.folder, template, 'sheet');
  await mkdir(dir, { recursive: true });
  choose(dir);
  const made = await ask('pluginCreateFromTemplate', { template });
  if (made.canceled) throw new Error('the dialog was left');
  expect(await find(made.id)).toBeUndefined();

  const accepted = { path: made.review.path, grantedPermissions: grants(made.review) };
  await ask('pluginLoadDevConfirm', accepted);
  expect(await find(made.id)).toMatchObject({ enabled: true, source: 'dev', status: 'ok' });
  expect(await commandTitles('sheet')).toEqual(titles);

  await ask('pluginDisable', made.id);
  expect(await commandTitles('sheet')).toEqual([]);
  await ask('pluginEnable', made.id);
  expect(await commandTitles('sheet')).toEqual(titles);
  expect(await ask('pluginUninstall', made.id)).toEqual({ removed: true });
  expect(await find(made.id)).toBeUndefined();
  expect(whole.application.plugins.getLoaded(made.id)).toBeUndefined();
});

const install = async (id: string, version: string, options: object = {}) => {
  const { plugin } = await ask('marketGetDetail', id);
  const permissions = plugin.versions.find((one) => one.version === version)?.permissions;
  return ask('marketInstall', { id, version, grantedPermissions: permissions, ...options });
};

it('installs plugins from the market, and updates those that want no more than before', async () => {
  const { plugins: offered } = await ask('marketSearch');
  expect(offered.length).toBeGreaterThanOrEqual(3);
  await expect(install('tessary.damaged', '1.0.0')).rejects.toMatchObject({
    errorCode: 'PLUGIN_INTEGRITY',
  });
  await install('tessary.notes', '1.0.0', { autoUpdate: true });
  await install('tessary.open-ends', '1.0.0', { autoUpdate: true });
  await install('tessary.harbour', '1.2.0');
  expect(await commandTitles('notes')).toEqual(['Notes: Open']);
  expect((await ask('pluginThemes')).map(({ id }) => id)).toEqual([
    'plugin:tessary.harbour:morning',
    'plugin:tessary.harbour:night',
  ]);

  const updated = await ask('marketApplyUpdates');
  expect(updated.results.map(({ plugin }) => plugin.id)).toEqual(['tessary.notes']);
  expect(updated.waiting).toMatchObject([
    { id: 'tessary.open-ends', permissionDiff: ['clipboard.write'] },
  ]);
  expect(updated.failed).toEqual([]);
  const run = whole.application.plugins.getLoaded('tessary.notes');
  expect(run?.manifest.version).toBe('1.1.0');
});

it('has the agent use an installed plugin in the project, also after host-core has died', async () => {
  const projectPath = join(whole.folder, 'boat');
  await mkdir(projectPath);
  await writeFile(join(projectPath, 'hull.js'), '// TODO caulk the seams');
  const { session } = await ask('sessionCreate', { projectPath, permissionMode: 'auto' });
  const content = 'use open_ends with {}';
  const expectAnswers = (count: number) =>
    vi.waitFor(async () => {
      const { messages = [] } = (await ask('sessionGet', { id: session.id })).session ?? {};
      const found = messages.filter(
        (message) => message.role === 'tool' && JSON.stringify(message).includes('caulk the seams'),
      );
      expect(found).toHaveLength(count);
    });
  await ask('agentPrompt', { sessionId: session.id, content });
  await expectAnswers(1);

  whole.application.children.host?.killForRestart();
  await vi.waitFor(() => ask('agentPrompt', { sessionId: session.id, content }));
  await expectAnswers(2);
  expect(await find('tessary.open-ends')).toMatchObject({ enabled: true, status: 'ok' });
});

it("closes a plugin's window whenever the plugin ends", async () => {
  const create = vi.spyOn(whole.shell.windows, 'create');
  const id = 'tessary.notes';
  const ends: [string, () => Promise<unknown>][] = [
    ['an update', () => install(id, '1.1.0')],
    ['a reload', () => ask('pluginReload', id)],
    ['switching it off', () => ask('pluginDisable', id)],
    ['removing it', () => ask('pluginUninstall', id)],
  ];
  for (const [what, end] of ends) {
    await install(id, '1.0.0', { enable: true });
    await ask('commandPaletteExecute', 'notes.open');
    const window = create.mock.results.at(-1)?.value;
    expect(window.isDestroyed, `open before ${what}`).toBe(false);
    await end();
    await vi.waitFor(() => expect(window.isDestroyed, `closed by ${what}`).toBe(true));
  }
  create.mockRestore();
  await install(id, '1.1.0', { autoUpdate: true });
});

const CRAB = `
module.exports = {
  async onLoad() {
    const places = [];
    const note = (workspace) => {
      places.push(workspace?.name ?? 'nowhere');
      return wexa.commands.register({ id: 'crab.note', title: 'Crab: ' + places, run() {} });
    };
    wexa.events.on('workspace:changed', note);
    await note(await wexa.workspace.get());
    await wexa.commands.register({
      id: 'crab.sink',
      title: 'Crab: Sink',
      run: () => process.kill(process.pid, 'SIGKILL'),
    });
  },
};`;

it('installs a folder with what the user has accepted of it, and tells why it does not run', async () => {
  await ask('projectSet', join(whole.folder, 'boat'));
  const folder = join(whole.folder, 'crab');
  await mkdir(folder);
  const permissions = ['notify', 'clipboard.read'];
  const facts = { id: 'acme.crab', name: 'Crab', version: '1.0.0', main: 'main.js' };
  const manifest = { ...facts, schemaVersion: 1, permissions };
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest));
  await writeFile(join(folder, 'main.js'), CRAB);
  choose(folder);
  expect(await ask('pluginInstallFromPath')).toMatchObject({
    review: { id: 'acme.crab', kind: 'install', path: folder, permissions },
  });
  expect(await find('acme.crab')).toBeUndefined();
  await ask('pluginInstallConfirm', { path: folder, grantedPermissions: ['notify'] });
  expect(await find('acme.crab')).toMatchObject({ status: 'ok', permissions: ['notify'] });

  await ask('commandPaletteExecute', 'crab.sink').catch(() => {});
  expect(await find('acme.crab')).toMatchObject({
    status: 'error',
    errorMessage: 'Plugin stopped unexpectedly: Crab',
  });
  await ask('pluginEnable', 'acme.crab');
  expect(await find('acme.crab')).toMatchObject({ status: 'ok' });
});

it('offers what a plugin adds only where the user wants it, from that moment on', async () => {
  await ask('pluginSetScope', {
    id: 'acme.crab',
    scope: { mode: 'projects', projects: ['/elsewhere'] },
  });
  expect(await commandTitles('crab')).toEqual([]);
  await expect(ask('commandPaletteExecute', 'crab.note')).rejects.toThrow('not available');
  await ask('pluginSetScope', { id: 'acme.crab', scope: { mode: 'global', projects: [] } });
  // Its process runs on, and does not see the project meanwhile.
  await vi.waitFor(async () =>
    expect(await commandTitles('crab')).toEqual(['Crab: boat,nowhere,boat', 'Crab: Sink']),
  );
});

it('keeps what the user has decided over a restart, and updates what is to update itself', async () => {
  await ask('pluginDisable', 'tessary.harbour');
  await install('tessary.notes', '1.0.0');
  await whole.restart();
  await vi.waitFor(async () =>
    expect(await commandTitles('')).toEqual(['Crab: boat', 'Crab: Sink', 'Notes: Open']),
  );
  expect(await ask('pluginThemes')).toEqual([]);
  await vi.waitFor(async () =>
    expect(await find('tessary.notes')).toMatchObject({ version: '1.1.0' }),
  );
  expect([...(whole.application.plugins.getLoaded('acme.crab')?.permissions ?? [])]).toEqual([
    'notify',
  ]);
});

it('runs a plugin under development once its author has mended it', async () => {
  const folder = join(whole.folder, 'oar');
  await mkdir(folder);
  const facts = { id: 'acme.oar', name: 'Oar', version: '1.0.0', main: 'main.js' };
  await writeFile(join(folder, 'manifest.json'), JSON.stringify({ ...facts, schemaVersion: 1 }));
  const main = join(folder, 'main.js');
  await writeFile(main, 'module.exports = {');
  await expect(
    ask('pluginLoadDevConfirm', { path: folder, grantedPermissions: [] }),
  ).rejects.toThrow();
  expect(await find('acme.oar')).toMatchObject({ enabled: true, status: 'error' });
  await writeFile(main, 'module.exports = {};');
  await vi.waitFor(async () => expect(await find('acme.oar')).toMatchObject({ status: 'ok' }));

  const wider = { ...facts, schemaVersion: 1, permissions: ['notify'] };
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(wider));
  // It runs on as it was, and the page shows what there is to do.
  await vi.waitFor(async () => expect(await find('acme.oar')).toMatchObject({ status: 'error' }));
  const { review } = await ask('pluginReload', 'acme.oar');
  expect(review).toMatchObject({ kind: 'reload', addedPermissions: ['notify'] });
  await ask('pluginReloadConfirm', { id: 'acme.oar', grantedPermissions: ['notify'] });
  expect(await find('acme.oar')).toMatchObject({ permissions: ['notify'], status: 'ok' });
  expect((await ask('pluginReload', 'acme.oar')).review).toBeUndefined();
});
