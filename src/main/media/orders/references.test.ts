/*
 * Checks what becomes of each kind of reference: data URLs and HTTPS addresses are passed on,
 * while files are copied into the folder of the call. All tests share one folder tree, made when
 * the module loads and removed at the end.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { prepareMediaReferences } from './references.ts';

const folder = mkdtempSync(join(tmpdir(), 'media-references-'));
/**
 * `data` is never created, which is allowed, since roots that don't exist are left out. The call's
 * folder lies outside the roots.
 */
const options = {
  dataDir: join(folder, 'data'),
  scratchPath: join(folder, 'scratch'),
  projectPath: join(folder, 'project'),
  inheritedPaths: [],
  directory: join(folder, 'call'),
  signal: new AbortController().signal,
};
for (const path of [options.scratchPath, join(options.projectPath, 'drafts'), options.directory]) {
  mkdirSync(path, { recursive: true });
}
writeFileSync(join(folder, 'secret.png'), 'secret');
writeFileSync(join(options.projectPath, 'fox.png'), 'fox');
writeFileSync(join(options.projectPath, 'empty.png'), '');
// The link lies in the project but leads out of it, so it is refused only because the resolved
// path is checked.
symlinkSync(join(folder, 'secret.png'), join(options.projectPath, 'link.png'));
afterAll(() => rmSync(folder, { recursive: true }));

const prepare = (...images: string[]) =>
  prepareMediaReferences({ operation: 'image', prompt: 'x', images }, options);

it('sends copies of files, and addresses as they are', async () => {
  const { images } = await prepare(
    'data:image/png;base64,AA==',
    'https://pictures.example',
    'fox.png',
  );
  // The number is the position in the whole list, counted from 0, so the third reference gives 2
  // although it is the first file.
  const copy = join(options.directory, 'images-2.png');
  // The slash at the end of the address comes from `URL`, whose normalized `href` is what is sent.
  expect(images).toEqual(['data:image/png;base64,AA==', 'https://pictures.example/', copy]);
  expect(readFileSync(copy, 'utf8')).toBe('fox');
});

it.each([
  ['../secret.png', 'MEDIA_INPUT_OUTSIDE_ROOT', 'must be inside'],
  ['link.png', 'MEDIA_INPUT_OUTSIDE_ROOT', 'must be inside'],
  ['drafts', 'INVALID_ARGUMENT', 'is not a regular file'],
  ['empty.png', 'INVALID_ARGUMENT', 'is empty'],
  ['http://pictures.example/1.png', 'INVALID_ARGUMENT', 'require HTTPS'],
  ['https://ada@pictures.example/1.png', 'INVALID_ARGUMENT', 'without URL credentials'],
])('sends no %s', async (reference, errorCode, message) => {
  await expect(prepare(reference)).rejects.toMatchObject({
    errorCode,
    message: expect.stringContaining(message),
  });
});
