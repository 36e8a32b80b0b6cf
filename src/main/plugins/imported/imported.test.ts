/*
 * Tries the import of picked extensions on real files in a temporary folder, from the copy of a
 * package to the installation of its dependencies. The first tests call the generator and read
 * back the folder, the manifest or the refusal that comes of it. The later ones run the installer
 * with a small Node.js script in npm's place, which notes its arguments and environment, so that
 * no registry is needed. The helpers share "home", which is a new folder for each test.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { validateManifest } from '#shared/plugins';
import { writeIn } from '#test/write-in';
import { readManifest } from '../process/folders.ts';
import { installExtensionDependencies } from './dependencies.ts';
import { generateImportedExtensionPlugin } from './generate.ts';

let home: string;
// The removal is registered within the hook, so it also happens after a test that failed.
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'imported-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
});

/**
 * The destination lies beside the picked path, since the generator refuses one inside the selected
 * package.
 */
const generate = (path: string) =>
  generateImportedExtensionPlugin(join(home, path), join(home, 'plugins'));
/**
 * Paths are relative to the folder and have forward slashes, so the same list holds on Windows. A
 * folder without files does not show up.
 */
const filesIn = (path: string) =>
  readdirSync(path, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) =>
      join(entry.parentPath, entry.name)
        .slice(path.length + 1)
        .replaceAll(sep, '/'),
    )
    .sort();

it('makes a plugin of a package, without its keys and what it depends on', async () => {
  // "gone.ts" is declared but not written, so it is dropped without an error. As "lib/main.ts"
  // remains, "index.ts" is no entry, yet it is copied like other files. "ID_RSA" stands in
  // capitals because names are compared in lower case.
  for (const [path, content] of Object.entries({
    'package.json': {
      workspaces: ['x'],
      dependencies: { a: '1' },
      wexa: { extensions: ['lib/main.ts', 'gone.ts'], skills: ['guides', 'tips'] },
    },
    'lib/main.ts': 'export default () => {};',
    'index.ts': 'not asked for',
    'guides/knots/SKILL.md': 'Tie.',
    'guides/knots/more.md': 'no skill of its own',
    'tips/deep/note.md': 'too deep',
    'tips/one.md': 'Look up.',
    '.env.local': 'KEY=1',
    'deploy/ID_RSA': 'key',
    '.git/config': '',
    'node_modules/a/index.js': '',
  })) {
    writeIn(home, `My Tools.v2/${path}`, content);
  }
  const { id, path } = await generate('My Tools.v2');
  // What follows the last dot is cut like a file's extension: "My Tools.v2" becomes "My Tools",
  // and then "my-tools".
  expect(id).toBe('imported.my-tools');
  const manifest = readManifest(path);
  expect(validateManifest(manifest)).toMatchObject({ ok: true });
  expect(manifest.permissions).toEqual(['agent.extension', 'agent.prompt.inject']);
  expect(manifest.contributes).toMatchObject({
    agentExtensions: ['src/lib/main.ts'],
    skills: [{ path: 'src/guides/knots/SKILL.md' }, { path: 'src/tips/one.md' }],
  });
  // The upper "package.json" is the one that npm works with, rewritten without its workspaces; the
  // one in "src" is a plain copy.
  expect(filesIn(path)).toEqual([
    'main.cjs',
    'manifest.json',
    'package.json',
    'src/guides/knots/SKILL.md',
    'src/guides/knots/more.md',
    'src/index.ts',
    'src/lib/main.ts',
    'src/package.json',
    'src/tips/deep/note.md',
    'src/tips/one.md',
  ]);
  expect(readFileSync(join(path, 'package.json'), 'utf8')).not.toContain('workspaces');
  // The first import still holds "my-tools". The counter in makeFolder stands at 2 while it tries
  // the bare name, so the next name it tries ends in 3.
  expect((await generate('My Tools.v2')).id).toBe('imported.my-tools-3');
});

// Each row has the files of a package and a part of the expected message. ".env.ts" is there and
// lies inside the package, so it is its name alone that gets it refused.
it.each<[string, Record<string, object | string>, string]>([
  ['nothing', { 'notes.txt': '' }, 'no extension entry found'],
  ['a way out', { 'package.json': { wexa: { extensions: ['../secret.ts'] } } }, 'must stay inside'],
  ['a key', { 'package.json': { wexa: { extensions: ['.env.ts'] } }, '.env.ts': '' }, 'credential'],
  ['a skill outside', { 'package.json': { wexa: { skills: ['a\\..\\..\\b'] } } }, 'relative to'],
])('refuses a package with %s, and leaves nothing behind', async (_, files, message) => {
  // This file has to exist: a declared module that is not there is dropped early, and
  // "../secret.ts" would then end as "no extension entry found" instead of reaching the check for
  // a way out.
  writeIn(home, 'secret.ts', '');
  for (const [path, content] of Object.entries(files)) writeIn(home, `package/${path}`, content);
  await expect(generate('package')).rejects.toThrow(message);
  expect(existsSync(join(home, 'plugins/package'))).toBe(false);
});

// "index.ts" is a valid entry, so the checks before the copy pass and the link is met only while
// files are copied. By then the plugin's folder exists, and the empty list at the end shows that
// it was removed again, while the root stays.
it('follows no link out of a package', async () => {
  writeIn(home, 'secret/key.txt', 'secret');
  writeIn(home, 'package/index.ts', '');
  symlinkSync('../secret', join(home, 'package/data'));
  await expect(generate('package')).rejects.toThrow('symbolic link');
  expect(readdirSync(join(home, 'plugins'))).toEqual([]);
});

// Opening a pipe to read it normally blocks until something writes to it, so a reader that did not
// look at the kind of file would hang here. The manifest counts as empty instead, and without an
// index the folder has no entry. The test needs the mkfifo command, which Windows lacks.
it.skipIf(process.platform === 'win32')('waits for no pipe in place of a manifest', async () => {
  mkdirSync(join(home, 'package'));
  execFileSync('mkfifo', [join(home, 'package/package.json')]);
  await expect(generate('package')).rejects.toThrow('no extension entry found');
});

it('gives plugins of earlier versions the module that they load now, save changed ones', async () => {
  writeIn(home, 'one.ts', '');
  const { path } = await generate('one.ts');
  // Takes the plugin back to the older form, in which the manifest names "main.js" and that file
  // holds the wrapper.
  const old = { ...readManifest(path), main: 'main.js' };
  const wrapper = readFileSync(join(path, 'main.cjs'), 'utf8');
  rmSync(join(path, 'main.cjs'));
  writeIn(path, 'manifest.json', old);
  // One more line makes the module differ from the wrapper, so reading the manifest must leave
  // both as they are. With the exact text back in place, the same call moves the plugin to
  // "main.cjs" and removes the old file.
  writeIn(path, 'main.js', `${wrapper}own();\n`);
  expect(readManifest(path).main).toBe('main.js');
  writeIn(path, 'main.js', wrapper);
  expect(readManifest(path).main).toBe('main.cjs');
  expect(existsSync(join(path, 'main.js'))).toBe(false);
});

/** Notes how it is called, and does what npm would. */
const NPM = `
  const { appendFileSync, mkdirSync, writeFileSync } = require('node:fs');
  const { env, argv } = process;
  appendFileSync('calls.txt', JSON.stringify({ args: argv.slice(2), env }) + '\\n');
  if (argv[2] === 'install') writeFileSync('package-lock.json', LOCK);
  else mkdirSync('node_modules');
`;
/**
 * The text of a lockfile with one package, whose "resolved" says where npm would fetch it.
 */
const lock = (resolved: string) =>
  JSON.stringify({ packages: { '': {}, 'node_modules/a': { version: '1.0.0', resolved } } });

async function install(manifest: object, { resolved = '', script = NPM, timeoutMs = 20_000 } = {}) {
  writeIn(home, 'plugin/package.json', manifest);
  // The lockfile is already text; encoding it once more makes it a string literal that the script
  // can contain.
  writeIn(home, 'npm.cjs', script.replaceAll('LOCK', JSON.stringify(lock(resolved))));
  // Node.js is started by its full path, so the empty PATH does not matter.
  const npm = { command: process.execPath, args: [join(home, 'npm.cjs')], env: { PATH: '' } };
  return installExtensionDependencies(join(home, 'plugin'), {
    getNpm: async () => npm,
    network: { withOwnProxy: (_, run) => run('http://127.0.0.1:1') },
    timeoutMs,
  });
}
/**
 * The script makes this folder only when called with something other than "install", so it shows
 * that the second step ran.
 */
const isInstalled = () => existsSync(join(home, 'plugin/node_modules'));

it('installs what a plugin needs from the registry, with nothing of the user in sight', async () => {
  process.env.SECRET_TOKEN = 'secret';
  process.env.npm_config_registry = 'https://elsewhere.example';
  // This earlier lockfile leads elsewhere. The "install" step overwrites it with one that names
  // the registry, and the import succeeds.
  writeIn(home, 'plugin/package-lock.json', lock('https://elsewhere.example/a.tgz'));
  const resolved = 'https://registry.npmjs.org/a/-/a-1.0.0.tgz';
  const answer = await install({ dependencies: { a: '^1' } }, { resolved });
  expect(answer).toEqual({ state: 'installed' });
  expect(isInstalled()).toBe(true);
  // The script appends one line of JSON for each call to a file in its working folder, which is
  // thus the plugin's own.
  const lines = readFileSync(join(home, 'plugin/calls.txt'), 'utf8').trim().split('\n');
  const calls = lines.map((line) => JSON.parse(line));
  expect(calls.map(({ args }) => args[0])).toEqual(['install', 'ci']);
  for (const { args, env } of calls) {
    expect(args).toContain('--ignore-scripts');
    expect(env.npm_config_registry).toBe('https://registry.npmjs.org/');
    expect(env.npm_config_https_proxy).toMatch(/^http:\/\/127\.0\.0\.1:/);
    expect(JSON.stringify(env)).not.toContain('secret');
  }
  // The environment belongs to the whole process, so these would otherwise still be set in the
  // tests below.
  delete process.env.SECRET_TOKEN;
  delete process.env.npm_config_registry;
});

// The last column is a part of the expected error; undefined means that there was nothing to do,
// as with development dependencies alone.
it.each<[string, object, object, string | undefined]>([
  ['nothing to install', { devDependencies: { a: '1' } }, {}, undefined],
  ['Git', { dependencies: { a: 'git+ssh://x/a' } }, {}, 'dependency a in dependencies'],
  ['another override', { overrides: { a: { b: 'file:../x' } } }, {}, 'override overrides.a.b'],
  [
    'a lockfile that leads elsewhere',
    { dependencies: { a: '1' } },
    { resolved: 'https://elsewhere.example/a.tgz' },
    'non-registry lockfile',
  ],
  [
    'a failure of npm',
    { dependencies: { a: '1' } },
    { script: 'console.error("no such version"); process.exit(3)' },
    'exited 3: no such version',
  ],
  [
    'an npm that never ends',
    { dependencies: { a: '1' } },
    { script: 'setInterval(() => {}, 1000)', timeoutMs: 300 },
    'exceeded 300ms',
  ],
])('leaves the plugin without packages for %s', async (_, manifest, options, error) => {
  const answer = await install(manifest, options);
  if (error) expect(answer).toEqual({ state: 'failed', error: expect.stringContaining(error) });
  else expect(answer).toEqual({ state: 'skipped' });
  // Holds for the foreign lockfile too: there "install" has run and written it, but the refusal
  // comes before "ci" could fetch anything.
  expect(isInstalled()).toBe(false);
});
