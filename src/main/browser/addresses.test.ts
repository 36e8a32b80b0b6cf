import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, expect, it } from 'vitest';
import { temporaryFolder } from '#test/host-core';
import { fileWithin, targetOf } from './addresses.ts';

const folder = temporaryFolder();
afterAll(() => folder.remove());
const root = join(folder.path, 'project');
const page = join(root, 'index.html');
const secret = join(folder.path, 'secret.html');
mkdirSync(join(root, 'docs.d'), { recursive: true });
writeFileSync(page, '');
writeFileSync(secret, '');
symlinkSync(secret, join(root, 'link.html'));

const INVALID = { refusal: 'INVALID_URL' };
const NOT_ALLOWED = { refusal: 'LOCAL_FILE_NOT_ALLOWED' };
const file = { address: pathToFileURL(page).href };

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
  [join(root, 'missing.html'), NOT_ALLOWED],
])('reads "%s"', async (text, target) => {
  expect(await targetOf(text, root)).toEqual(target);
});

it('shows no file without a project, and all of them in a project that is a whole drive', async () => {
  expect(await targetOf(page, undefined)).toEqual(NOT_ALLOWED);
  expect(await targetOf(page, '/')).toEqual(file);
  expect(fileWithin(file.address, '/')).toBe(page);
  expect(fileWithin(pathToFileURL(join(root, 'link.html')).href, root)).toBeUndefined();
});
