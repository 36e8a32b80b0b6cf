/*
 * Runs the preparation of attachments on real files and links, in a temporary folder that is built
 * before each test and removed after it. The tests follow a path from the check of where it lies,
 * through the choice between file and image, to what the transcript, the agent and the model get.
 * Stored files are named by the hash of their content, so the expected references are computed
 * from the text that was written.
 */
import { createHash } from 'node:crypto';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { PromptAttachment } from '#shared/chat';
import { appendPromptFallbackPaths, preparePromptAttachments } from './prepare.ts';

let folder: string;
const at = (...names: string[]) => join(folder, ...names);
const hash = (text: string) => createHash('sha256').update(text).digest('hex');

beforeEach(() => {
  // The code answers with resolved paths, so the expected ones must start from a resolved folder
  // too, or they differ where the temporary folder is itself behind a link.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'attachments-')));
  for (const name of ['project/sub dir', 'data/scratch/s', 'data/attachments', 'outside']) {
    mkdirSync(at(name), { recursive: true });
  }
  writeFileSync(at('project/sub dir/a.png'), 'picture');
  writeFileSync(at('project/notes.txt'), 'notes');
  writeFileSync(at('data/scratch/s/in.dat'), 'phone');
  writeFileSync(at('data/attachments', hash('stored')), 'stored');
  writeFileSync(at('outside/secret.txt'), 'secret');
  symlinkSync(at('outside/secret.txt'), at('project/link.txt'));
  // Lies in the project by name but in the store by content, so it resolves to the root
  // "attachment".
  symlinkSync(at('data/attachments', hash('stored')), at('project/stored.png'));
});
afterEach(() => rmSync(folder, { recursive: true }));

async function prepare(
  attachment: Partial<PromptAttachment>,
  { vision = true, project = true } = {},
) {
  const places = {
    dataDir: at('data'),
    sessionId: 's',
    ...(project && { projectPath: at('project') }),
  };
  const given = { path: '', name: '', ...attachment };
  const [prepared] = await preparePromptAttachments(places, [given], vision);
  if (!prepared) throw new Error('nothing was prepared');
  return prepared;
}

// The last path is joined to the data folder and ends at outside/secret.txt, which exists; only
// the comparison with the roots refuses it. "sub dir" lies in the project but is no file.
it.each([
  ['link.txt'],
  ['../outside/secret.txt'],
  ['missing.txt'],
  ['sub dir'],
  [' '],
  ['attachments/../../outside/secret.txt'],
])('refuses the path %j', async (path) => {
  await expect(prepare({ path })).rejects.toMatchObject({
    errorCode: 'PATH_OUTSIDE_WORKSPACE',
    message: `Attachment path is outside the session roots: ${path}`,
  });
});

it('finds files in the project, if there is one, and in the folder of the session', async () => {
  const path = 'notes.txt';
  expect(await prepare({ path, size: 5, mimeType: ' Text/Plain ' })).toEqual({
    message: { kind: 'file', name: 'notes.txt', ref: path, mimeType: 'text/plain', size: 5 },
    fallbackPath: path,
  });
  await expect(prepare({ path }, { project: false })).rejects.toThrow('outside the session roots');
  const incoming = at('data/scratch/s/in.dat');
  const message = { kind: 'file', name: 'From the phone', ref: incoming };
  // A size that is no number is left out of the message, as is the type, since "dat" is an unknown
  // extension.
  const size = '5' as unknown as number;
  const prepared = await prepare({ path: incoming, name: ' From the phone ', size });
  expect(prepared).toEqual({ message, fallbackPath: incoming });
});

it('keeps a copy of an image, and shows the image itself to a model that sees', async () => {
  const path = join('sub dir', 'a.png');
  const ref = `attachments/${hash('picture')}`;
  const image = { kind: 'image', name: 'a.png', mimeType: 'image/png', size: 7 };
  const seen = await prepare({ path });
  expect(seen).toEqual({
    message: { ...image, ref, agentPath: path },
    fallbackPath: path,
    inlineImage: { ...image, path: ref, data: Buffer.from('picture').toString('base64') },
  });
  expect(appendPromptFallbackPaths(' Look ', [seen])).toBe(`Look\n@"${path}"`);
  expect(readFileSync(at('data', ref), 'utf8')).toBe('picture');

  // Without vision the bytes aren't loaded: the file is hashed as a stream, which gives the same
  // reference, and the agent gets the absolute path.
  const unseen = await prepare({ path }, { vision: false });
  const agentPath = at('project', path);
  expect(unseen).toEqual({ message: { ...image, ref, agentPath }, fallbackPath: agentPath });
  // The stored file from the setup and one picture: the second preparation finds its copy there
  // and adds none.
  expect(readdirSync(at('data/attachments'))).toHaveLength(2);
});

it('tells the model what kind of picture it is, whatever the file is called', async () => {
  // These bytes begin a JPEG, and they win over both the extension and the given type.
  writeFileSync(at('project/sub dir/a.png'), Buffer.from('ffd8ffe0', 'hex'));
  const { inlineImage, message } = await prepare({ path: 'sub dir/a.png', mimeType: 'image/png' });
  expect([inlineImage?.mimeType, message.mimeType]).toEqual(['image/jpeg', 'image/jpeg']);
});

it('recognises a stored image, and gives the agent a copy with a name', async () => {
  const path = `attachments/${hash('stored')}`;
  const { message, fallbackPath } = await prepare(
    { path, name: '图 片/1.png', kind: 'image' },
    { vision: false },
  );
  expect(message).toMatchObject({ ref: path, size: 6 });
  // The space and the slash each become "_", while letters of any script stay; the 12 digits come
  // from the hash of the stored file's path.
  expect(fallbackPath).toMatch(/[\\/]scratch[\\/]s[\\/]replayed[\\/]图_片_1\.png-[\da-f]{12}$/);
  expect(readFileSync(fallbackPath, 'utf8')).toBe('stored');
  // This path doesn't start with "attachments/", so the content is hashed again and leads to the
  // same reference.
  expect(await prepare({ path: 'stored.png', kind: 'image' })).toMatchObject({
    message: { ref: path },
  });
});

// SVG is decided first and beats the kind "image", even when only the name, in capitals and with a
// space behind it, says so.
it.each([
  [{ path: 'notes.txt', kind: 'image' }, 'image'],
  [{ path: 'notes.txt', mimeType: 'image/x-odd' }, 'image'],
  [{ path: 'sub dir/a.png', mimeType: 'image/SVG+xml; charset=utf-8' }, 'file'],
  [{ path: 'notes.txt', name: 'Drawing.SVG ', kind: 'image' }, 'file'],
] as const)('treats %j as an %s', async (attachment, kind) => {
  expect((await prepare(attachment)).message.kind).toBe(kind);
});

it.each([
  [10_000_000, true],
  [10_000_001, false],
])('sends an image of %d bytes inline: %s', async (size, isInline) => {
  // Lengthens the file with zeros up to the size; the limit itself still counts as inline.
  truncateSync(at('project/sub dir/a.png'), size);
  const { inlineImage, message } = await prepare({ path: 'sub dir/a.png' });
  expect([inlineImage !== undefined, message.size]).toEqual([isInline, size]);
});
