import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Script } from 'node:vm';
import { expect, it, onTestFinished } from 'vitest';
import { PLUGIN_PERMISSIONS, validateManifest } from '#shared/plugins';
import { check } from './check.ts';
import { scaffold } from './scaffold.ts';
import { CONTRIBUTION_EXAMPLES } from './templates/contributions.ts';
import { TEMPLATE_NAMES } from './templates/features.ts';

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'plugin-scaffold-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  return folder;
}

it.each(TEMPLATE_NAMES)('writes a plugin from %s that can be packed as it is', async (template) => {
  const made = await scaffold({ dir: join(await newFolder(), 'notes'), template });
  const { ok, warnings, fileCount } = await check(made.dir);
  expect({ ok, fileCount }).toEqual({ ok: true, fileCount: made.files.length });
  expect(warnings.filter(({ code }) => code !== 'permission.high-risk')).toEqual([]);
});

it('shows contributions as a manifest may have them', () => {
  const contributes = Object.fromEntries(
    Object.entries(CONTRIBUTION_EXAMPLES).map(([kind, [example]]) => [kind, example]),
  );
  const checked = validateManifest({
    id: 'acme.notes',
    name: 'Notes',
    version: '1.0.0',
    main: 'main.js',
    schemaVersion: 1,
    permissions: Object.keys(PLUGIN_PERMISSIONS),
    contributes,
  });
  expect(checked).toMatchObject({ ok: true });
});

it.each([
  ['My Notes Plugin!', {}, { id: 'local.my-notes-plugin', name: 'My Notes Plugin' }],
  ['メモ', {}, { id: 'local.plugin', name: 'Plugin' }],
  ['notes', { id: ' acme.notes ', name: ' ' }, { id: 'acme.notes', name: 'Notes' }],
])(
  'names the plugin in the folder %s by it where nothing else is said',
  async (folder, given, named) => {
    const dir = join(await newFolder(), folder);
    expect(await scaffold({ dir, template: 'skill-pack', ...given })).toMatchObject(named);
  },
);

it('keeps any name a text in code, page and manifest', async () => {
  const name = 'Ann\'s "best" */ </script><b> & `x`\\';
  const { dir } = await scaffold({ dir: await newFolder(), template: 'full-demo', name });
  const read = (path: string) => readFile(join(dir, path), 'utf8');
  expect(JSON.parse(await read('manifest.json')).name).toBe(name);
  new Script(await read('main.js'));
  const page = await read('renderer/index.html');
  const scripts = [...page.matchAll(/<script>(.*?)<\/script>/gs)];
  expect(scripts).toHaveLength(1);
  new Script(String(scripts[0]?.[1]));
  expect(page).not.toContain('<b>');
});

it.each([
  [{ template: 'panel' }, 'unknown template "panel" (expected one of: panel-basic, agent-tool-'],
  [{ id: 'Acme.Notes' }, 'plugin id "Acme.Notes" must match ^[a-z0-9]+(\\.[a-z0-9_-]+)+$'],
  [{ id: 'notes' }, 'plugin id "notes" must match'],
])('refuses %j', async (given, message) => {
  const request = { dir: await newFolder(), template: 'skill-pack', ...given };
  await expect(scaffold(request)).rejects.toThrow(message);
});

it('writes only into an empty folder', async () => {
  const dir = join(await newFolder(), 'mine');
  await mkdir(dir);
  await writeFile(join(dir, '.DS_Store'), '');
  await scaffold({ dir, template: 'skill-pack' });
  const again = scaffold({ dir, template: 'panel-basic' });
  await expect(again).rejects.toThrow(`directory is not empty: ${dir}`);
});
