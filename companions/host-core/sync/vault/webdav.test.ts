/*
 * Runs the WebDAV folder against a real HTTP server on the loopback address, whose answers each
 * test scripts for itself. The tests cover which listing entries count as files, which answers
 * must fail instead of passing for an empty folder, and that redirects and overlong bodies end in
 * an error.
 */
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Agent } from 'undici';
import { afterEach, expect, it } from 'vitest';
import { createWebDavFolder } from './webdav.ts';

const NAME = 'abcdefghijklmnopqrstuvwxyz';
const ends: (() => unknown)[] = [];
afterEach(async () => {
  // Emptying the list while walking it keeps a later test from closing the same things again. The
  // dispatcher goes first, so that its connections do not hold the server open.
  for (const end of ends.splice(0)) await end();
});

async function folderAt(answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const dispatcher = new Agent();
  ends.push(
    () => dispatcher.destroy(),
    () => server.close(),
  );
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/dav`;
  const account = { username: 'ada', password: 'secret' };
  return createWebDavFolder({ endpoint, directory: 'a vault', ...account, dispatcher }, true);
}

const listing = (...entries: [href: string, bytes: string][]) =>
  `<?xml version="1.0"?><D:multistatus xmlns:D="DAV:">${entries
    .map(
      ([href, bytes]) => `<D:response><D:href>${href}</D:href><D:propstat><D:prop>
        <D:getcontentlength>${bytes}</D:getcontentlength></D:prop></D:propstat></D:response>`,
    )
    .join('')}</D:multistatus>`;

it.each([
  ['paths', `/dav/a%20vault/heads/${NAME}`],
  ['whole addresses', `https://elsewhere.test/dav/a%20vault/heads/${NAME}`],
])('reads listings with %s, and nothing in them that is no file of a vault', async (_, href) => {
  const folder = await folderAt((_request, response) => {
    // The folder itself has an empty name after its last slash, .DS_Store has the wrong shape, and
    // the entity stays undecoded, so none passes isVaultName.
    const others: [string, string][] = [
      ['/dav/a%20vault/heads/', ''],
      ['/dav/a%20vault/heads/.DS_Store', '6148'],
      ['&lol;', '1'],
    ];
    response.writeHead(207).end(listing(...others, [href, '42']));
  });
  expect(await folder.list('heads')).toEqual([{ name: NAME, bytes: 42 }]);
});

it.each([
  [207, '{"ok": true}', 'CONFIG_SYNC_SERVER'],
  [207, '', 'CONFIG_SYNC_SERVER'],
  [200, '<!doctype html><p>Welcome', 'CONFIG_SYNC_NOT_FOUND'],
])('takes no nonsense for an empty folder: %i %s', async (status, answer, failure) => {
  const folder = await folderAt((_request, response) => {
    response.writeHead(status).end(answer);
  });
  await expect(folder.list('keys')).rejects.toThrow(failure);
});

it('takes its password nowhere else, whatever the server says', async () => {
  const folder = await folderAt((request, response) => {
    request.resume();
    response.writeHead(307, { location: 'http://127.0.0.1:9/' }).end();
  });
  await expect(folder.put('packs', NAME, Buffer.from('x'))).rejects.toThrow('CONFIG_SYNC_REDIRECT');
  // A 307 asks for the same PUT, body included, at the new address; a count of 1 shows that no
  // second request went out.
  expect(folder.requests).toBe(1);
});

it('stops reading what is longer than it may be', async () => {
  const folder = await folderAt((_request, response) => {
    response.writeHead(200);
    response.end(Buffer.alloc(100_000));
  });
  await expect(folder.get('packs', NAME, 1000)).rejects.toThrow('CONFIG_SYNC_LIMIT_EXCEEDED');
});
