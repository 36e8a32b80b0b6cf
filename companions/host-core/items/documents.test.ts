import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { temporaryFolder } from '#test/host-core';
import { createDocuments } from './documents.ts';

const { disk } = vi.hoisted(() => ({ disk: { isFull: false } }));

/** A full disk takes the beginning of a file. */
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const writeFile: typeof real.writeFile = async (file, content, options) => {
    await real.writeFile(file, disk.isFull ? '' : content, options);
    if (disk.isFull) throw Object.assign(new Error('no space left'), { code: 'ENOSPC' });
  };
  return { ...real, writeFile };
});

const agents = temporaryFolder();
afterAll(agents.remove);

it.each([
  ['a folder', { folder: 'skills', ending: '.md', nameInFolder: 'SKILL.md' }],
  ['a file', { folder: 'subagents', ending: '.md' }],
] as const)('leaves the name free of %s that could not be written', async (_, kind) => {
  const documents = createDocuments(kind, agents.path);
  disk.isFull = true;
  await expect(documents.create('notes', 'Do it.', {})).rejects.toThrow('no space left');
  disk.isFull = false;
  expect(readdirSync(join(agents.path, kind.folder))).toEqual([]);
  await documents.create('notes', 'Do it.', {});
  await expect(documents.create('notes', 'Other.', {})).rejects.toThrow('already exists');
  expect(await documents.find('notes', {})).toMatchObject({ text: 'Do it.' });
});
