/*
 * Checks how typed text becomes an address to show, and which local files a project may show. The
 * folders, files and links are made once on disk and shared by all tests, with one page inside the
 * project and one secret file outside it.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, it, vi } from 'vitest';
import type * as files from '#node/files';
import { temporaryFolder } from '#test/host-core';
import { fileWithin, targetOf } from './addresses.ts';

/** Folders called "server" stand for servers, which only Windows reaches by a path. */
vi.mock('#node/files', async (original) => ({
  ...(await original<typeof files>()),
  // Compares whole parts of the path: /tmp/server/back.html counts as another server,
  // /tmp/server.d does not.
  isOnOtherServer: (path: string) => path.split('/').includes('server'),
}));

const folder = temporaryFolder();
afterAll(() => folder.remove());
const root = join(folder.path, 'project');
const page = join(root, 'index.html');
const secret = join(folder.path, 'secret.html');
mkdirSync(join(root, 'docs.d'), { recursive: true });
writeFileSync(page, '');
writeFileSync(secret, '');
// Lies inside the project but leads out of it, so it must be refused although its own path looks
// right.
symlinkSync(secret, join(root, 'link.html'));

const INVALID = { refusal: 'INVALID_URL' };
const NOT_ALLOWED = { refusal: 'LOCAL_FILE_NOT_ALLOWED' };
const file = { address: pathToFileURL(page).href };
const folderOfProject = pathToFileURL(join(root, 'docs.d')).href;

// Text without a scheme may become http, and port 80 vanishes as the default of http. A folder is
// accepted with a slash at its end, which the result drops, and refused without one; missing files
// and folders are refused.
it.each([
  ['localhost:3000/a?b', { address: 'http://localhost:3000/a?b' }],
  ['127.0.0.1:80', { address: 'http://127.0.0.1/' }],
  [' example.com ', { address: 'http://example.com/' }],
  ['https://example.com', { address: 'https://example.com/' }],
  ['host:3000', INVALID],
  ['ftp://example.com', INVALID],
  ['javascript:alert(1)', INVALID],
  ['about:blank', INVALID],
  ['', INVALID],
  ['index.html', file],
  ['./index.html', file],
  [page, file],
  [`${file.address}?a=1#part`, { address: `${file.address}?a=1#part` }],
  [secret, NOT_ALLOWED],
  [pathToFileURL(secret).href, NOT_ALLOWED],
  [join(root, 'link.html'), NOT_ALLOWED],
  [join(root, 'docs.d'), NOT_ALLOWED],
  [`${folderOfProject}/`, { address: folderOfProject }],
  [`${pathToFileURL(join(root, 'missing')).href}/`, NOT_ALLOWED],
  [join(root, 'missing.html'), NOT_ALLOWED],
])('reads "%s"', async (text, target) => {
  expect(await targetOf(text, root)).toEqual(target);
});

it('shows no file without a project, and all of them in a project that is a whole drive', async () => {
  expect(await targetOf(page, undefined)).toEqual(NOT_ALLOWED);
  expect(await targetOf(page, '/')).toEqual(file);
  expect(await fileWithin(file.address, '/')).toBe(page);
  expect(await fileWithin(pathToFileURL(join(root, 'link.html')).href, root)).toBeNull();
});

it('asks no other server where a link of the project leads to', async () => {
  const server = join(folder.path, 'server');
  mkdirSync(server);
  // Whoever looks there is led back to the project.
  symlinkSync(page, join(server, 'back.html'));
  // The path goes from docs to the server and from there back to the page of the project.
  // Following it to its end would allow it, so the refusal shows that the search stops at the
  // server.
  symlinkSync(server, join(root, 'docs'));
  const path = join(root, 'docs', 'back.html');
  expect(await fileWithin(pathToFileURL(path).href, root)).toBeNull();
  expect(await targetOf(path, root)).toEqual(NOT_ALLOWED);
});
