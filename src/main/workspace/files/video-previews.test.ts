/*
 * Tries the video service on real files, in a temporary folder that is made anew for each test.
 * The two callbacks of the service read a `user` object, so a test changes what is allowed or
 * chosen between calls. Requests go through `ask`, which boils an answer down to status, content
 * range and number of bytes sent.
 */
import { linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { VideoPreviewService } from './video-previews.ts';

/**
 * 12 bytes of head and 988 of filling make 1000, the size that the ranges below count on. The mark
 * "ftyp" stands at byte 4, where the service looks for it.
 */
const MOVIE = Buffer.concat([Buffer.from('\0\0\0\x18ftypisom'), Buffer.alloc(988, 'x')]);
/**
 * 64 hex digits, the form of name by which the service knows a stored attachment.
 */
const HASH = 'ab'.repeat(32);

let folder: string;
const at = (name: string) => join(folder, name);
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'video-'));
  writeFileSync(at('a.MP4'), MOVIE);
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

function setUp() {
  const user = { isAllowed: true, chosen: undefined as string | undefined };
  const previews = new VideoPreviewService({
    resolvePath: async (path) => (user.isAllowed ? path : undefined),
    chooseSavePath: async () => user.chosen,
  });
  const ask = async (url: string, range?: string, method = 'GET') => {
    const headers: Record<string, string> = range === undefined ? {} : { range };
    const { signal } = new AbortController();
    const {
      status,
      headers: told,
      body,
    } = await previews.respond({ method, url, headers, signal });
    // Reading the stream to its end also lets the service's file close before the folder is
    // removed.
    const sent = body instanceof Uint8Array || !body ? body : await buffer(body);
    return [status, told?.['content-range'], sent?.length];
  };
  return { user, previews, ask };
}

it('plays recordings, too', async () => {
  const { previews } = setUp();
  writeFileSync(at('speech.wav'), Buffer.from('RIFF\0\0\0\0WAVEfmt '));
  // Begins like a recording, but bytes 8 to 11 are "a gu" and not "WAVE".
  writeFileSync(at('fake.wav'), 'RIFF of a guitar');
  expect((await previews.acquire(at('speech.wav'))).mimeType).toBe('audio/wav');
  await expect(previews.acquire(at('fake.wav'))).rejects.toThrow('Unsupported');
});

it('plays parts of a file', async () => {
  const { previews, ask } = setUp();
  const { url, name, mimeType } = await previews.acquire(at('a.MP4'));
  expect([name, mimeType]).toEqual(['a.MP4', 'video/mp4']);
  const none = [416, 'bytes */1000', undefined];
  expect(await ask(url)).toEqual([200, undefined, 1000]);
  // An end past the file is cut to 999, so 990-2000 gives 10 bytes. A lone last number counts from
  // the end: -500 starts at 1000 - 500, while -0 would start at 1000, behind the last byte.
  for (const [range, answer] of Object.entries({
    'bytes=0-': [206, 'bytes 0-999/1000', 1000],
    'bytes=990-2000': [206, 'bytes 990-999/1000', 10],
    'bytes=-500': [206, 'bytes 500-999/1000', 500],
    'bytes=-5000': [206, 'bytes 0-999/1000', 1000],
    'bytes=-0': none,
    'bytes=1000-': none,
    'bytes=5-4': none,
    'bytes=0-1,3-4': none,
    'Bytes=0-': none,
    'bytes=-': none,
    'bytes=99999999999999999999-': none,
  })) {
    // The range stands on both sides so that a failure shows which one it was.
    expect([range, ...(await ask(url, range))]).toEqual([range, ...answer]);
  }
  expect(await ask(url, 'bytes=0-', 'HEAD')).toEqual([206, 'bytes 0-999/1000', undefined]);
  expect(await ask(url, undefined, 'POST')).toEqual([405, undefined, undefined]);
});

it('lends an address only for a video, and as long as page and file are there', async () => {
  const { user, previews, ask } = setUp();
  writeFileSync(at('b.mp4'), 'no video at all');
  writeFileSync(at('c.avi'), MOVIE);
  writeFileSync(at(HASH), MOVIE);
  // The first has a known ending but the wrong content, the second the right content but an
  // unknown ending. Both have to fit.
  for (const name of ['b.mp4', 'c.avi']) {
    await expect(previews.acquire(at(name))).rejects.toThrow('Unsupported video container');
  }
  expect(await previews.acquire(at(HASH))).toMatchObject({ name: `${HASH}.mp4` });

  const { url } = await previews.acquire(at('a.MP4'));
  user.isAllowed = false;
  expect(await ask(url)).toEqual([404, undefined, undefined]);
  user.isAllowed = true;
  expect(await ask(url)).toEqual([200, undefined, 1000]);
  // Not awaited yet: the call has noted the epoch, and `clear` raises it before the file has been
  // looked at.
  const late = previews.acquire(at('a.MP4'));
  previews.clear();
  await expect(late).rejects.toThrow('canceled');
  expect(await ask(url)).toEqual([404, undefined, undefined]);
  await expect(previews.save(url)).rejects.toThrow('expired');
});

it('saves a copy, and never over the video itself', async () => {
  const { user, previews } = setUp();
  const { url } = await previews.acquire(at('a.MP4'));
  expect(await previews.save(url)).toEqual({ canceled: true });
  writeFileSync(at('old'), 'old');
  // A second name for the same inode. The service compares inode and device, so it also leaves
  // this one alone, not just the path itself.
  linkSync(at('a.MP4'), at('same'));
  for (const name of ['old', 'new', 'same', 'a.MP4']) {
    user.chosen = at(name);
    expect(await previews.save(url)).toEqual({ canceled: false });
    expect(readFileSync(at(name)).equals(MOVIE)).toBe(true);
  }
  // No draft ending in ".tmp" may be left behind.
  expect(readdirSync(folder).sort()).toEqual(['a.MP4', 'new', 'old', 'same']);
});
