import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findNpm } from '#main/mcp';
import { textsIn } from '#shared/translations';
import { writeIn } from '#test/write-in';
import { createNpmChoice } from './npm-choice.ts';

it('has the user choose an npm that works where none is found, once', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'npm-choice-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true }));
  const npm = { node: '/opt/node', script: '/opt/npm.js' };
  const asked: string[] = [];
  const picks = ['/opt/broken', '/opt/npm'];
  const choose = () =>
    createNpmChoice({
      dataDir,
      state: { mainWindow: null },
      texts: () => textsIn('en'),
      find: async (path) => (path === '/opt/npm' ? npm : undefined),
      dialogs: {
        async messageBox({ title = '' }) {
          asked.push(title);
          return 1;
        },
        open: async () => ({ paths: picks.splice(0, 1) }),
      },
    })();
  expect(await choose()).toBe(npm);
  expect(asked).toEqual(['npm or Node.js unavailable', 'Cannot use this npm executable']);
  expect(await choose()).toBe(npm);
  expect(asked).toHaveLength(2);
});

it('runs npm with the Node.js beside it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'npm-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeIn(folder, 'bin/npm', '#!/bin/sh');
  writeIn(folder, 'lib/node_modules/npm/bin/npm-cli.js', '');
  expect(await findNpm(join(folder, 'bin/npm'))).toBeUndefined();
  writeIn(folder, 'bin/node', '');
  expect(await findNpm(join(folder, 'bin/npm'))).toEqual({
    node: join(folder, 'bin/node'),
    script: join(folder, 'lib/node_modules/npm/bin/npm-cli.js'),
  });
});
