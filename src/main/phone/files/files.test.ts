/*
 * Checks which files may pass between phone and computer, in both directions. Incoming files are
 * tested in three steps: their description, their content on disk, and their storage with a
 * session. For outgoing files, the tests look at which tool results name a file and from which
 * places it may be read. Every test gets its own real folder, so that links and second names are
 * those of the file system.
 */
import { createHash } from 'node:crypto';
import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { StagedFile } from '#shared/phone';
import { parseIncomingFiles, promptWithIncoming, readIncomingFiles } from './incoming.ts';
import { type PhoneMediaItem, phoneMediaResults, readPhoneMedia } from './outgoing.ts';
import { hasKnownBrand, identify } from './types.ts';

/**
 * The eight signature bytes, the length 13 and the name of the first chunk, then zeros: 36 bytes
 * that are recognised as PNG without being a whole picture.
 */
const PNG = Buffer.concat([
  Buffer.from([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13]),
  Buffer.from('IHDR'),
  Buffer.alloc(20),
]);
/**
 * Opens with the start marker and closes with the end marker of a JPEG, with no picture between
 * them.
 */
const JPEG = Buffer.from([255, 216, 255, 224, 0, 0, 255, 217]);
const MIB = 1024 ** 2;

let folder: string;
beforeEach(() => {
  // The temporary directory can itself lie behind a link, as on macOS, so the path is resolved
  // first.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'phone-files-')));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * At 20 MiB each, five of these make exactly 100 MiB and a sixth goes over. The digit alone tells
 * the names apart.
 */
const named = (digit: string, more: Partial<StagedFile> = {}): StagedFile => ({
  file: `incoming-${digit.repeat(32)}.png`,
  mime: 'image/png',
  size: 20 * MIB,
  sha256: 'a'.repeat(64),
  ...more,
});
const silk = named('e', { file: `incoming-${'e'.repeat(32)}.silk`, mime: 'audio/silk', size: 9 });

describe('the description of files', () => {
  // Each refused row is meant to break one rule. The eleven files and the repeated file have a
  // size of 1, so that the total can't be the reason. The name toString exists on every plain
  // object, so a bare lookup by type would find something there.
  it.each<[string, unknown[], boolean]>([
    ['100 MiB', [...'12345'].map((digit) => named(digit)), true],
    ['more than that', [...'123456'].map((digit) => named(digit)), false],
    ['a voice message', [silk], true],
    ['one beside a picture', [silk, named('1')], false],
    ['nothing', [], false],
    ['eleven files', [...'0123456789a'].map((digit) => named(digit, { size: 1 })), false],
    ['a file twice', [named('1', { size: 1 }), named('1', { size: 1 })], false],
    ['another extension', [named('1', { mime: 'image/jpeg' })], false],
    ['a name that leads elsewhere', [named('1', { file: '../incoming.png' })], false],
    ['capital letters', [named('A')], false],
    ['a size that is none', [named('1', { size: 1.5 })], false],
    ['a type that objects have', [named('1', { mime: 'toString' as never })], false],
  ])('may name %s: %s', (_, files, isTaken) => {
    if (isTaken) expect(parseIncomingFiles(files)).toEqual(files);
    else expect(() => parseIncomingFiles(files)).toThrow();
  });
});

describe('a file from the phone', () => {
  // Writes the bytes and describes them truthfully; the overrides then make the description false
  // in a single point.
  const stage = (bytes: Buffer, more: Partial<StagedFile> = {}) => {
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    const staged = named('1', { size: bytes.length, sha256, ...more });
    writeFileSync(join(folder, staged.file), bytes);
    return staged;
  };

  it('is read when it is what was said of it', async () => {
    const [file] = await readIncomingFiles(folder, [stage(PNG)]);
    expect(file).toEqual({ bytes: PNG, mime: 'image/png', extension: 'png' });
  });

  // The rows hold functions because the table is built before the folder of the test exists.
  it.each<[string, () => StagedFile]>([
    ['another type', () => stage(JPEG)],
    ['other content', () => stage(PNG, { sha256: 'b'.repeat(64) })],
    ['another size', () => stage(PNG, { size: 5 })],
    [
      'a link to a file of the user',
      () => {
        // Size, hash and type still match through the link, so only the link itself can be the
        // reason to refuse.
        const staged = stage(PNG);
        const path = join(folder, staged.file);
        rmSync(path);
        writeFileSync(join(folder, 'private.png'), PNG);
        symlinkSync(join(folder, 'private.png'), path);
        return staged;
      },
    ],
    [
      'a file with two names',
      () => {
        // A hard link is no symbolic link and leaves the content as described; what changes is the
        // number of names the file has.
        const staged = stage(PNG);
        linkSync(join(folder, staged.file), join(folder, 'second.png'));
        return staged;
      },
    ],
  ])('is refused when it is %s', async (_, prepare) => {
    await expect(readIncomingFiles(folder, [prepare()])).rejects.toThrow();
  });

  it('is kept with the session, unless the prompt is no longer wanted', async () => {
    const files = [identify(PNG, ['image/png']), identify(JPEG, ['image/jpeg'])];
    // Here assertWanted does nothing, so the first run goes through, and the prompt simply hands
    // back its attachments.
    const keep = { dataDir: folder, sessionId: 's', files, assertWanted() {} };
    const attachments = await promptWithIncoming(keep, async (given) => given);
    expect(attachments).toMatchObject([
      { name: 'wechat-1.png', kind: 'image', size: PNG.length },
      { name: 'wechat-2.jpg', kind: 'image', mimeType: 'image/jpeg' },
    ]);
    // The third check throws, so the work has begun by then but the prompt is not reached.
    let calls = 0;
    const assertWanted = () => {
      calls += 1;
      if (calls === 3) throw new Error('stopped');
    };
    const prompt = async () => expect.unreachable();
    await expect(promptWithIncoming({ ...keep, assertWanted }, prompt)).rejects.toThrow('stopped');
    // One entry after both runs: the stopped run adds nothing to what the first one kept.
    expect(readdirSync(join(folder, 'scratch', 's'))).toHaveLength(1);
  });
});

describe('what a tool has made', () => {
  const made = (results: object[]) => ({ details: { kind: 'generated-images', results } });

  it('is what its result names as done', () => {
    // Only the first counts: the second has a path but failed, and the third succeeded without
    // naming a file.
    const results = [
      { status: 'succeeded', path: '/a' },
      { status: 'failed', path: '/b' },
      { status: 'succeeded' },
    ];
    expect(phoneMediaResults('GenerateImages', 'call', made(results))).toEqual([
      { tool: 'GenerateImages', callId: 'call', kind: 'image', path: '/a' },
    ]);
    // Gives the number of files found, so 0 means that the result is passed over. The path is
    // present each time, and only operation and status decide.
    const film = (operation: string, status: string) =>
      phoneMediaResults('PlatformMedia', 'call', {
        details: { kind: 'platform-media', operation, result: { status, file: '/film' } },
      }).length;
    expect(film('video-download', 'completed')).toBe(1);
    expect(film('video-download', 'running')).toBe(0);
    expect(film('video-status', 'completed')).toBe(0);
  });

  it('leaves the computer only from where the tool puts it', async () => {
    const scratch = join(folder, 'scratch', 's');
    // The folder of a call is named by the hash of its id, so the test has to derive it from the
    // same "call" that it passes on below.
    const call = join(scratch, 'platform-media', createHash('sha256').update('call').digest('hex'));
    mkdirSync(call, { recursive: true });
    const generated = `generated-${'0'.repeat(36)}.png`;
    for (const path of [join(scratch, generated), join(call, 'image-2.jpeg')]) {
      writeFileSync(path, PNG);
    }
    // A real PNG in the right folder under a name the tool doesn't give: its content can't be what
    // gets it refused. The link gives the same file a fitting name in the folder of the call.
    writeFileSync(join(scratch, 'notes.png'), PNG);
    symlinkSync(join(scratch, 'notes.png'), join(call, 'image.png'));
    // Turns a refusal into a value, so that each case below is one comparison.
    const read = (tool: PhoneMediaItem['tool'], path: string) =>
      readPhoneMedia(folder, 's', { tool, callId: 'call', kind: 'image', path }).then(
        ({ mime }) => mime,
        () => 'refused',
      );
    expect(await read('GenerateImages', join(scratch, generated))).toBe('image/png');
    // The extension says JPEG but the bytes are PNG, and the type follows the bytes.
    expect(await read('PlatformMedia', join(call, 'image-2.jpeg'))).toBe('image/png');
    // The same file was accepted above for the other tool: each tool has its own place.
    expect(await read('PlatformMedia', join(scratch, generated))).toBe('refused');
    expect(await read('GenerateImages', join(scratch, 'notes.png'))).toBe('refused');
    expect(await read('PlatformMedia', join(call, 'image.png'))).toBe('refused');
  });
});

// In an ftyp box, bytes 12 to 15 hold the minor version and the compatible brands follow from 16,
// four bytes each. A box of 24 bytes so has room for two, at 16 and 20, while a brand written at
// 12 doesn't count. The fourth character matters too: "M4V " ends in a space. A length of 26
// doesn't divide into whole brands.
it.each([
  ['isom', 16, 24, true],
  ['M4V ', 20, 24, true],
  ['M4V.', 20, 24, false],
  ['isom', 12, 24, false],
  ['isom', 16, 20, false],
  ['isom', 16, 26, false],
  ['isom', 16, 4100, false],
])('a film with "%s" at %i, in a box of %i bytes: %s', (brand, at, size, isKnown) => {
  // Longer than the largest box in the table, so 4100 isn't refused for want of bytes.
  const film = Buffer.alloc(5000);
  film.writeUInt32BE(size);
  film.write('ftyp', 4);
  film.write(brand, at);
  expect(hasKnownBrand(film)).toBe(isKnown);
});
