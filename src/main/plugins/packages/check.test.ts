/*
 * Runs the checker on real plugin folders in the system's temporary directory and compares the
 * codes of its findings. pluginWith builds a folder from a sound base plus changes, and codesOf
 * flattens the result into one list. The table holds small cases, one folder each; the tests after
 * it cover the wording, a pipe in place of a file, links, and the exact limits of size and number.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, mkdtemp, rm, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { expect, it, onTestFinished } from 'vitest';
import { check } from './check.ts';
import { MAX_PACKAGE_BYTES, MAX_PACKAGE_FILES } from './files.ts';

/**
 * Has to pass without any finding, as the first row of the table expects, or each row would list
 * extra codes. The command is there so that "contributes.empty" stays away.
 */
const MANIFEST = {
  id: 'acme.notes',
  name: 'Notes',
  version: '1.0.0',
  main: 'main.js',
  schemaVersion: 1,
  contributes: { commands: [{ id: 'notes.open', title: 'Open' }] },
};

/**
 * Maps paths inside the plugin's folder to their text.
 */
type Files = Record<string, string | null>;

/** A sound plugin with changes to its manifest, and with other files; null takes one away. */
async function pluginWith(manifest: object, files: Files = {}): Promise<string> {
  const dir = await mkdtemp(join(tmpdir(), 'plugin-check-'));
  // Registered before anything is written, so the folder goes away even if the test fails.
  onTestFinished(() => rm(dir, { recursive: true, force: true }));
  // Later entries win, so a case can replace "manifest.json" itself. The manifest is merged at its
  // top level only: a case that gives "contributes" loses the base's commands.
  const all: Files = {
    'manifest.json': JSON.stringify({ ...MANIFEST, ...manifest }),
    'main.js': 'module.exports = {};',
    ...files,
  };
  for (const [path, text] of Object.entries(all)) {
    // Made for files that are left out, too, which does no harm; the paths may be nested, as
    // "keys/id_rsa" is.
    await mkdir(dirname(join(dir, path)), { recursive: true });
    if (text !== null) await writeFile(join(dir, path), text);
  }
  return dir;
}

/**
 * Errors come first, whatever the order in which they were found. That is why
 * "permission.views-missing" stands before "view.unknown-icon?" in the table, although views are
 * looked at before permissions.
 */
const codesOf = async (dir: string) => {
  const { errors, warnings } = await check(dir);
  return [...errors.map(({ code }) => code), ...warnings.map(({ code }) => `${code}?`)];
};

/**
 * The permission keeps "permission.skills-inert" away but is itself a risky one, hence
 * "permission.high-risk?" in the rows that use this as it is.
 */
const skills = { contributes: { skills: ['a.md'] }, permissions: ['agent.prompt.inject'] };
/**
 * Asks for no permission, so a row that doesn't add "ui.view" expects "permission.views-missing"
 * as well.
 */
const view = (icon: string) => ({
  contributes: { views: [{ id: 'notes', title: 'Notes', entry: 'view.html', icon }] },
});
/**
 * Taken up again because a row's "contributes" replaces the base's, and the shortcut below refers
 * to this command by its id.
 */
const { commands } = MANIFEST.contributes;
const globalShortcuts = [{ id: 'open', command: 'notes.open' }];
const theme = { id: 'night', path: 'night.css', base: 'dark', assets: ['./stars.png'] };

// Warnings are marked with "?".
it.each<[codes: string[], manifest: object, files?: Files]>([
  [[], {}],
  [['manifest.missing'], {}, { 'manifest.json': null }],
  [['manifest.invalid-json'], {}, { 'manifest.json': '{' }],
  [['manifest.invalid'], { version: 1 }],
  [['manifest.invalid-id', 'main.missing'], { id: 'Notes', main: 'lib/main.js' }],
  [['icon.missing?'], { icon: '../icon.png' }],
  [['panel.missing', 'permission.panel-missing'], { ui: { panel: 'panel.html' } }],
  [['view.missing', 'permission.views-missing'], view('no such icon')],
  [['permission.views-missing', 'view.unknown-icon?'], view('no such icon'), { 'view.html': '' }],
  [['skill.missing', 'permission.high-risk?'], skills],
  [['skill.empty', 'permission.high-risk?'], skills, { 'a.md': ' \n' }],
  [['skill.no-frontmatter?', 'permission.high-risk?'], skills, { 'a.md': '# A' }],
  [['permission.skills-inert?'], { ...skills, permissions: [] }, { 'a.md': '\uFEFF---\r\n' }],
  [['theme.asset-package-relative'], { contributes: { themes: [theme] } }],
  [['permission.unknown', 'permission.legacy-fs?'], { permissions: ['fly', 'fs.read.workspace'] }],
  [
    ['permission.fs-no-scope?', 'permission.high-risk?'],
    { permissions: ['fs.write', 'fs.delete'], fs: { delete: { own: true } } },
    { 'main.js': 'wexa.fs.writeText(); wexa.fs.remove()' },
  ],
  [['permission.unused?'], { permissions: ['ui.panel'] }],
  // The page may call it, or the manifest needs it.
  [[], { permissions: ['ui.view', 'fs.read'], ...view('book') }, { 'view.html': '' }],
  [[], { permissions: ['keyboard.globalShortcut'], contributes: { commands, globalShortcuts } }],
  [['permission.unused?'], { permissions: ['keyboard.globalShortcut'] }],
  [['net.local-domain?'], { net: { domains: ['localhost', 'example.com'] } }],
  [['permission.tools-missing'], { contributes: { agentTools: [{ name: 'echo' }] } }],
  [['contributes.empty?'], { contributes: { skills: [] } }],
  [['package.secret-skipped?'], {}, { '.env.local': '', 'keys/id_rsa': '', 'server.PEM': '' }],
  // The installer takes no longer paths.
  [['package.file-name'], {}, { [`${'a/'.repeat(120)}b`]: '' }],
  // The folder holds earlier packages, so nothing below it is packed.
  [['package.file-missed'], { main: 'dist/main.js' }, { 'dist/main.js': '' }],
])('finds %j', async (codes, manifest, files) => {
  // Compares order and repetitions, too, so an additional finding fails the row.
  expect(await codesOf(await pluginWith(manifest, files))).toEqual(codes);
});

it('says what an author can do about it', async () => {
  // The default program calls neither API. The expected order is that of the checks: scopes, risky
  // permissions, then unused ones as the manifest lists them.
  const { warnings } = await check(await pluginWith({ permissions: ['ui.panel', 'fs.delete'] }));
  expect(warnings.map(({ message }) => message)).toEqual([
    '"fs.delete" is declared without a manifest.fs.delete scope, so every delete asks the user (add a scope, or "own": true to reach what this plugin wrote)',
    'high-risk permissions require an explicit user grant: fs.delete',
    'permission "ui.panel" is declared but main.js never calls ui.openPanel / ui.closePanel',
    'permission "fs.delete" is declared but main.js never calls fs.remove',
  ]);
});

// Opening a pipe to read it blocks until somebody writes, so a check that took it for a file would
// hang here. Windows has no mkfifo.
it.skipIf(process.platform === 'win32')('does not wait for a program that is a pipe', async () => {
  // The program is left out, so that its name is free for the pipe.
  const dir = await pluginWith({}, { 'main.js': null });
  execFileSync('mkfifo', [join(dir, 'main.js')]);
  expect(await codesOf(dir)).toEqual(['main.missing']);
});

it('allows no links, and not more than a package may hold', async () => {
  const dir = await pluginWith({});
  // A walk that followed this link would wander through the whole file system.
  await symlink('/', join(dir, 'everything'));
  expect(await codesOf(dir)).toEqual(['package.symlink']);
  await rm(join(dir, 'everything'));

  // Measured by the check itself, so that the manifest and the program are counted as they are.
  const rest = MAX_PACKAGE_BYTES - (await check(dir)).totalBytes;
  await writeFile(join(dir, 'large'), '');
  // Stretches the file to its size without writing the bytes. Exactly the limit passes, and one
  // byte more fails.
  await truncate(join(dir, 'large'), rest);
  expect(await codesOf(dir)).toEqual([]);
  await truncate(join(dir, 'large'), rest + 1);
  expect(await codesOf(dir)).toEqual(['package.too-large']);
  // Emptied so that the size can't add an error below. The file stays and counts as one.
  await truncate(join(dir, 'large'), 0);

  await mkdir(join(dir, 'dist'));
  // The other three are "manifest.json", "main.js" and "large", which makes exactly the limit.
  // Files below "dist" are never packed, yet they count here: one more file anywhere is too many.
  const names = Array.from({ length: MAX_PACKAGE_FILES - 3 }, (_, index) => `dist/${index}`);
  await Promise.all(names.map((name) => writeFile(join(dir, name), '')));
  expect(await codesOf(dir)).toEqual([]);
  await writeFile(join(dir, 'one-more'), '');
  expect(await codesOf(dir)).toEqual(['package.too-many-files']);
});
