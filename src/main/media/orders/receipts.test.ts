/*
 * Checks how receipts are read, copied, listed and cleaned, against real files. Before each test a
 * new scratch folder is made, and afterwards it is removed, so no test sees another's receipts.
 * The tests lay out folders under `platform-media`, one for each invented call, with a marker
 * naming its provider, and then pass absolute or relative paths to the functions. The redaction
 * test alone needs no files.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { copyImageReceipt, mediaRecovery, readOwnedMediaReceipt } from './receipts.ts';
import { redact } from './redact.ts';

let scratchPath: string;
beforeEach(() => {
  // The temporary folder may itself be reached through a link. The functions answer resolved paths
  // and compare the marker's path with its resolved form, so without `realpathSync` the expected
  // paths could differ and the marker be refused.
  scratchPath = realpathSync(mkdtempSync(join(tmpdir(), 'receipts-')));
});
afterEach(() => rmSync(scratchPath, { recursive: true }));

/**
 * Writes text as it stands and all else as JSON, so that a test can also leave broken JSON behind.
 * Missing folders are made on the way.
 */
function put(path: string, content: unknown): string {
  const file = join(scratchPath, 'platform-media', path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
  return file;
}
/**
 * A new object for each use, which tests spread to vary one member. Providers `p` and `q` exist,
 * and any other id counts as gone.
 */
const owner = () => ({
  scratchPath,
  inheritedPaths: [],
  providerId: 'p',
  hasProvider: async (id: string) => id === 'p' || id === 'q',
});

it('reads only what a call of the session has left for the same provider, or one that is gone', async () => {
  const receipt = { kind: 'video', task_id: 't' };
  put('a/invocation.json', { providerId: 'p' });
  const path = put('a/video.mp4.task.json', receipt);
  expect(await readOwnedMediaReceipt(path, owner())).toEqual({ path, fields: receipt });
  const relative = 'platform-media/a/video.mp4.task.json';
  expect(await readOwnedMediaReceipt(relative, owner())).toEqual({ path, fields: receipt });

  // The fork's own `platform-media` doesn't exist, so it yields no root and the receipt is
  // refused. Once the first scratch folder is inherited, the same path is accepted.
  const fork = { ...owner(), scratchPath: join(scratchPath, 'fork') };
  await expect(readOwnedMediaReceipt(path, fork)).rejects.toThrow("this session's scratch");
  const heir = { ...fork, inheritedPaths: [scratchPath] };
  expect(await readOwnedMediaReceipt(path, heir)).toEqual({ path, fields: receipt });

  // The marker names neither `p` nor an existing provider, so `hasProvider` answers false and the
  // receipt may be read.
  put('before/invocation.json', { providerId: 'gone' });
  const earlier = put('before/video.mp4.task.json', receipt);
  expect(await readOwnedMediaReceipt(earlier, owner())).toEqual({ path: earlier, fields: receipt });

  put('other/invocation.json', { providerId: 'q' });
  // The inner `put` runs first and makes folder `b`, which the link needs. The marker that the
  // link leads to names the right provider, so only the comparison of its resolved path refuses
  // this folder.
  symlinkSync(
    join(scratchPath, 'platform-media/a/invocation.json'),
    join(dirname(put('b/x', '')), 'invocation.json'),
  );
  // All these files are written before the first is read. The first two lie one level too high and
  // one too deep, and the third has the wrong ending. The last passes the checks of place and
  // owner and fails only by its kind.
  const refused: [string, string][] = [
    [put('video.mp4.task.json', receipt), "this session's scratch"],
    [put('a/deeper/video.mp4.task.json', receipt), "this session's scratch"],
    [put('a/receipt.json', receipt), "this session's scratch"],
    [put('other/video.mp4.task.json', receipt), 'another platform provider'],
    [put('b/video.mp4.task.json', receipt), 'ownership marker'],
    [put('a/audio.task.json', { kind: 'audio' }), 'Unsupported'],
  ];
  for (const [file, message] of refused) {
    await expect(readOwnedMediaReceipt(file, owner())).rejects.toThrow(message);
  }
});

it('copies the receipts of several pictures, so that they are fetched into another folder', async () => {
  for (const name of ['a', 'b', 'c']) put(`${name}/invocation.json`, { providerId: 'p' });
  const picture = { kind: 'image', model: 'm', state: 'submitted', request_id: 'r' };
  // The paths of `image-1` and `image-2` in folder `a`, the same folder that holds the batch
  // receipt: children from elsewhere would be refused.
  const items = [1, 2].map((n) => ({ receipt: put(`a/image-${n}.png.request.json`, picture) }));
  const batch = { kind: 'image_batch', model: 'm', items };
  const path = put('a/image.png.request.json', batch);
  const directory = join(scratchPath, 'platform-media/b');
  const copy = await copyImageReceipt({ path, fields: batch }, owner(), directory);
  expect(copy).toBe(join(directory, 'image.png.request.json'));
  const second = join(directory, 'image-2.png');
  const written = JSON.parse(readFileSync(`${second}.request.json`, 'utf8'));
  // The copy has its own `out` and a count of 1. The picture has no `response`, and JSON leaves
  // out undefined members, so none appears here.
  expect(written).toEqual({ ...picture, count: 1, out: second });
  expect(await mediaRecovery(directory)).toMatchObject({ receipt: copy, kind: 'image_batch' });

  // The batch lies in `c`, but its children lie in `a`. The first child is refused before anything
  // is written, so the copies already in `directory` don't get in the way.
  const foreign = put('c/image.png.request.json', batch);
  const taken = copyImageReceipt({ path: foreign, fields: batch }, owner(), directory);
  await expect(taken).rejects.toThrow('outside its original invocation');
});

// Cut JSON makes the parser throw a `SyntaxError`, which becomes a summary with status `unknown`,
// so recovery still answers instead of failing.
it('tells of receipts that were cut short', async () => {
  const path = put('a/image.png.request.json', '{"kind":');
  expect((await mediaRecovery(dirname(path))).receipts).toEqual([
    { receipt: path, status: 'unknown', message: 'Receipt is incomplete.' },
  ]);
});

// The quote in the key is escaped once by the inner `JSON.stringify` and again by the outer, which
// gives the third form that `redact` looks for. Four replacements are expected: the member by its
// name, the bearer text, the nested JSON and the text beginning with `sk-`.
it('says nothing of the key, however it was written', () => {
  const key = 'q"zx';
  const written = JSON.stringify({ inner: JSON.stringify({ name: key }) });
  const content = { 'Api-Key': 'x', list: [`Bearer ${key}`, written, 'sk-0123456789abc'] };
  const clean = JSON.stringify(redact(content, key));
  expect(clean).not.toMatch(/zx|012/);
  expect(clean.match(/REDACTED/g)).toHaveLength(4);
});
