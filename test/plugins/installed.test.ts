import { mkdir } from 'node:fs/promises';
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
  expect(whole.application.plugins.runs()).toEqual([]);
});
