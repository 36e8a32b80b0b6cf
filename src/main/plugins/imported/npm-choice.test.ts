/*
 * Checks how an npm is chosen and how it is tested. The first test drives the choice with scripted
 * dialogs and a replaced check, and keeps the data folder between two calls to see that the answer
 * is remembered. The second runs the real check on shell scripts that it writes itself.
 */
import { chmodSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { textsIn } from '#shared/translations';
import { writeIn } from '#test/write-in';
import { prepareNpmExecutable } from './npm.ts';
import { createNpmChoice } from './npm-choice.ts';

it('has the user choose an npm that works where none is found, once', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'npm-choice-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const npm = { command: '/opt/npm', args: [], env: { PATH: '/opt' } };
  const asked: string[] = [];
  // The first pick fails the check, so the user is asked again; the second passes and is saved.
  const picks = ['/opt/broken', '/opt/npm'];
  const choose = () =>
    createNpmChoice({
      dataDir,
      state: { mainWindow: null },
      texts: () => textsIn('en'),
      async prepare(path) {
        if (path === '/opt/npm') return npm;
        throw new Error(`no npm at ${path}`);
      },
      dialogs: {
        async messageBox({ title = '' }) {
          asked.push(title);
          // The index of the button that opens the file picker; 0 would cancel.
          return 1;
        },
        // Takes one pick off the list at each call.
        open: async () => ({ paths: picks.splice(0, 1) }),
      },
    })();
  expect(await choose()).toBe(npm);
  expect(asked).toEqual(['npm or Node.js unavailable', 'Cannot use this npm executable']);
  expect(await choose()).toBe(npm);
  // Still two: the second call read the saved path and needed no dialog.
  expect(asked).toHaveLength(2);
});

it('takes any npm that runs, and says why another one does not', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'npm-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const npm = join(folder, 'bin/npm');
  const write = (script: string) => {
    writeIn(folder, 'bin/npm', `#!/bin/sh\n${script}\n`);
    // The script is started directly, so it needs the right to be executed.
    chmodSync(npm, 0o755);
  };
  write('echo "wrong machine" >&2; exit 3');
  await expect(prepareNpmExecutable(npm)).rejects.toThrow(
    `npm/Node.js is unavailable at ${npm}: npm --version failed (3): wrong machine`,
  );
  // A version manager has such a script, and Node.js somewhere else.
  write('echo 11.4.0');
  expect(await prepareNpmExecutable(npm)).toMatchObject({ command: npm, args: [] });

  // With Node.js beside npm and npm's own script in the usual place, that pair is started instead
  // of the shell script.
  const script = join(folder, 'lib/node_modules/npm/bin/npm-cli.js');
  writeIn(folder, 'lib/node_modules/npm/bin/npm-cli.js', 'console.log("11.4.0")');
  symlinkSync(process.execPath, join(folder, 'bin/node'));
  expect(await prepareNpmExecutable(npm)).toMatchObject({
    command: join(folder, 'bin/node'),
    args: [script],
  });
});
