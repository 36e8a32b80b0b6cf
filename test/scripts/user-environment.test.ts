/*
 * Checks that userEnvironment removes what npm adds to the environment of a script and keeps what
 * the user had. A small package in a temporary folder runs a probe through npm, the probe prints
 * the environment it gets back, and the test compares that with the one npm was given.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';

test("commands of the agent find the user's programs, not those of this project", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'tessary-npm-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const runtime = pathToFileURL(resolve('scripts/runtime.mjs'));
  // The probe lies outside this project, so it imports the module by its full URL.
  const probe = `import { userEnvironment } from '${runtime}'; console.log(JSON.stringify(userEnvironment()));`;
  await writeFile(join(folder, 'probe.mjs'), probe);
  const scripts = { probe: 'node probe.mjs' };
  await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts }));

  // The tests may have been started by npm, too.
  const folders = (process.env.PATH ?? '').split(delimiter);
  // Folders that an outer npm run has put in front are dropped, so that the expected PATH is one
  // without any trace of npm.
  const PATH = folders.filter((path) => !/node_modules|node-gyp-bin$/.test(path)).join(delimiter);
  // The cache setting starts with npm, too, but it was there before the run and has to survive.
  const own = { PATH, HOME: folder, npm_config_cache: join(folder, 'cache') };
  // The silent option keeps npm's own lines out of the output, which is parsed as JSON.
  const { stdout } = await promisify(execFile)('npm', ['run', '--silent', 'probe'], {
    cwd: folder,
    env: own,
  });

  const seen = JSON.parse(stdout);
  expect(seen).toMatchObject(own);
  // npm sets this variable for each script it runs, so it was there when the probe started.
  expect(Object.keys(seen)).not.toContain('npm_lifecycle_event');
});
