/*
 * Checks which builtin skills are offered for a workspace and how their documents are read. A
 * fresh temporary folder is made before each test; it is the workspace in the table test and the
 * folder of skill documents in the last one.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { createBuiltinSkills } from './builtin.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'skills-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

const ALWAYS = ['wexa-desktop/tessary', 'wexa-desktop/imagegen'];
const ALL = [...ALWAYS, 'wexa-desktop/plugin-development'];

it.each([
  ['a project', '{}', '/elsewhere', ALWAYS],
  ['a plugin', '{ "schemaVersion": 1, "main": "main.js" }', '/elsewhere', ALL],
  ['a plugin of another kind', '{ "schemaVersion": "1", "main": "main.js" }', '', ALWAYS],
  ['a project with a loaded plugin', 'no JSON', 'plugins/mine', ALL],
])('offers the skills for %s', async (_, manifest, plugin, ids) => {
  writeFileSync(join(folder, 'manifest.json'), manifest);
  // An absolute entry lies outside the workspace and a relative one inside it. Joining an empty
  // entry gives the folder itself, which is filtered out, so that row passes no plugin path.
  const pluginPaths = [plugin.startsWith('/') ? plugin : join(folder, plugin)].filter(
    (path) => path !== folder,
  );
  const skills = createBuiltinSkills('resources/skills');
  const found = await skills.list({ workspacePath: folder, pluginPaths });
  expect(found.map(({ id }) => id)).toEqual(ids);
  for (const { id, name, description } of found) {
    expect(name).not.toBe(id);
    expect(description).toBeTruthy();
  }
});

it('reads its documents, and offers none that says nothing', async () => {
  // Front matter without a body: this skill must be neither listed nor loaded.
  writeFileSync(join(folder, 'tessary.md'), '---\nname: Guide\n---\n');
  // A body without front matter: the id has to stand in for the name.
  writeFileSync(join(folder, 'image-generation.md'), 'Draw.');
  const skills = createBuiltinSkills(folder);
  const [id = ''] = ALWAYS.slice(1);
  expect(await skills.list({ pluginPaths: [] })).toEqual([{ id, name: id }]);
  expect(await skills.load(id)).toEqual({
    id,
    name: id,
    body: 'Draw.',
    location: join(folder, 'image-generation.md'),
  });
  expect(await skills.load('wexa-desktop/tessary')).toBe(null);
  expect(await skills.load('mine')).toBe(null);
});
