/*
 * Checks that paths to other servers are recognised, and that tools ask the user before they
 * follow anything there. The first two tests work on path strings alone, with the platform passed
 * in. The last one runs real tool calls on a bench, where a mock makes plain folders count as
 * servers.
 */
import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { isOnOtherServer, shareOf, wayToServer } from '#node/files';
import { toolBench } from '../bench.ts';
import type * as servers from './servers.ts';

/** Folders called "server" stand for servers, which only Windows reaches by a path. */
const isOnServer = (path: string) => path.split('/').includes('server');

vi.mock('./servers.ts', async (original) => {
  const real = await original<typeof servers>();
  return {
    ...real,
    // The session is ignored, so no server counts as its own; the rest of the module stays real.
    placeOnStrangeServer: (_: unknown, path: string) => wayToServer(path, isOnServer),
  };
});

it.each([
  ['\\\\Server\\Share\\a.txt', '\\\\server\\share\\'],
  ['//server/share', '\\\\server\\share\\'],
  ['\\\\?\\UNC\\server\\share\\a.txt', '\\\\server\\share\\'],
  ['\\\\.\\unc\\server\\share\\a.txt', '\\\\server\\share\\'],
  ['\\\\?\\GLOBALROOT\\Device\\Mup\\server\\share', '\\\\?\\globalroot\\'],
  ['\\\\?\\C:\\work', undefined],
  ['C:\\work\\server', undefined],
])('knows the share of %s', (path, share) => {
  // Shares come out in lower case with a closing backslash, so that they can be compared as
  // strings.
  expect(shareOf(path, 'win32')).toBe(share);
  expect(shareOf(path, 'linux')).toBeUndefined();
});

it('tells another server from that of the folder', () => {
  const isOther = (path: string, folder: string) => isOnOtherServer(path, folder, 'win32');
  expect(isOther('\\\\evil.example\\share\\x.png', 'C:\\work')).toBe(true);
  // `NAS` and `nas` are one server, whatever the case.
  expect(isOther('\\\\nas\\work\\x.png', '\\\\NAS\\work\\project')).toBe(false);
  expect(isOther('C:\\work\\x.png', 'C:\\work')).toBe(false);
});

it.skipIf(process.platform === 'win32')(
  'asks a server about nothing before the user has allowed the call',
  async () => {
    const bench = toolBench({ 'a.txt': 'a' });
    const server = join(bench.folder, 'server');
    mkdirSync(server);
    writeFileSync(join(server, 'real.txt'), 'from afar');
    // This link would be followed if the tool looked at the server.
    symlinkSync(join(server, 'real.txt'), join(server, 'link.txt'));
    // The second way in: a link inside the project that leads out to the server.
    symlinkSync('../server', join(bench.project, 'docs'));
    bench.answer = 'allow-once';

    for (const path of [join(server, 'link.txt'), 'docs/link.txt']) {
      const result = await bench.call('Read', { path });
      expect(result).toMatchObject({ ok: true, content: '1\tfrom afar' });
      // The request names `link.txt` and not `real.txt`, which shows that the link on the server
      // was not followed before asking.
      expect(bench.requests.at(-1)?.reason).toContain(join(server, 'link.txt'));
    }
    // Leave given once doesn't last: each of the two reads had to ask.
    expect(bench.requests).toHaveLength(2);
    expect(await bench.call('List', { path: 'docs' })).toMatchObject({ ok: true });
    // Leave for the session would cover the folder on the server, not the link `docs`.
    expect(bench.requests.at(-1)?.sentences?.sessionScope.values).toEqual({ folder: server });
    expect(await wayToServer(realpathSync(bench.project), isOnServer)).toBeUndefined();
  },
);
