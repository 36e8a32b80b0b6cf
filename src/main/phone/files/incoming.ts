/*
 * Takes the files of a phone message from the connector's description to the attachments of a
 * prompt. parseIncomingFiles turns unknown data into checked descriptors, readIncomingFiles loads
 * the bytes they name and compares size, digest and type, and promptWithIncoming writes the loaded
 * files into the session's scratch before it calls the prompt. They share no state: each step
 * counts on the one before having thrown on bad input.
 */
import { createHash } from 'node:crypto';
import { mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { openScratch } from '#main/core';
import type { PromptAttachment } from '#shared/chat';
import {
  MAX_FILES,
  MAX_TOTAL_BYTES,
  PHONE_FILE_TYPES,
  type PhoneFileType,
  type StagedFile,
} from '#shared/phone';
import { record } from '#shared/values';
import { hasKnownBrand, identify, type PhoneMediaFile } from './types.ts';
import { readUnchanged } from './unchanged.ts';

/**
 * Allows no slash or further dot, so a name that passes can't lead out of the folder it is joined
 * to. The captured ending has to match the MIME type's extension.
 */
const NAME = /^incoming-[0-9a-f]{32}\.([a-z0-9]+)$/;
const SHA256 = /^[0-9a-f]{64}$/;
export const SESSION_ID = /^[\w-]{1,160}$/;

/**
 * Asks for an own key, so that inherited names such as "toString" don't pass as a type.
 */
const isFileType = (mime: unknown): mime is PhoneFileType =>
  typeof mime === 'string' && Object.hasOwn(PHONE_FILE_TYPES, mime);

function readStagedFile(entry: unknown): StagedFile {
  const { file, mime, size, sha256 } = record(entry) ?? {};
  if (!isFileType(mime)) throw new Error('Invalid incoming MIME');
  const { extension, maxBytes } = PHONE_FILE_TYPES[mime];
  // isSafeInteger refuses a size given as text, such as "12", so the later Number() calls convert
  // nothing. An empty file fails too, as the least size is 1.
  const isWhole =
    typeof file === 'string' &&
    NAME.exec(file)?.[1] === extension &&
    Number.isSafeInteger(size) &&
    Number(size) >= 1 &&
    Number(size) <= maxBytes &&
    typeof sha256 === 'string' &&
    SHA256.test(sha256);
  if (!isWhole) throw new Error('Invalid incoming descriptor');
  return { file, mime, size: Number(size), sha256 };
}

/** The connector's word for the files of one message. Fails as a whole. */
export function parseIncomingFiles(given: unknown): StagedFile[] {
  if (!Array.isArray(given) || given.length === 0 || given.length > MAX_FILES) {
    throw new Error('Invalid incoming batch');
  }
  const files = given.map(readStagedFile);
  if (files.length > 1 && files.some(({ mime }) => mime === 'audio/silk')) {
    throw new Error('Mixed incoming voice');
  }
  if (new Set(files.map(({ file }) => file)).size < files.length) {
    throw new Error('Invalid incoming descriptor');
  }
  if (files.reduce((sum, { size }) => sum + size, 0) > MAX_TOTAL_BYTES) {
    throw new Error('Incoming batch too large');
  }
  return files;
}

/** The files themselves. Fails when one of them is not what the connector has said of it. */
export async function readIncomingFiles(
  folder: string,
  staged: readonly StagedFile[],
): Promise<PhoneMediaFile[]> {
  // readUnchanged refuses a path that differs from its real one, so links in the folder's own path
  // are resolved first.
  const root = await realpath(folder);
  const files: PhoneMediaFile[] = [];
  for (const { file, mime, size, sha256 } of staged) {
    const bytes = await readUnchanged(join(root, file), (found) => found === size);
    if (createHash('sha256').update(bytes).digest('hex') !== sha256) {
      throw new Error('Incoming content changed');
    }
    if (mime === 'video/mp4' && !hasKnownBrand(bytes)) {
      throw new Error('Unsupported incoming container');
    }
    // Only the declared type is expected here: a real PNG that was announced as a JPEG fails.
    files.push(identify(bytes, [mime]));
  }
  return files;
}

export interface KeepIncomingOptions {
  dataDir: string;
  sessionId: string;
  files: readonly PhoneMediaFile[];
  /** Fails once nobody wants the prompt any more. */
  assertWanted(): void;
}

/**
 * Puts the phone's files among those of the session, and has `prompt` send them. They stay once it
 * was called, and are removed when anything fails before.
 */
export async function promptWithIncoming<Answer>(
  { dataDir, sessionId, files, assertWanted }: KeepIncomingOptions,
  prompt: (attachments: PromptAttachment[]) => Promise<Answer>,
): Promise<Answer> {
  assertWanted();
  if (files.length === 0) return prompt([]);
  if (!SESSION_ID.test(sessionId)) throw new Error('Invalid incoming session');
  const scratch = await openScratch(dataDir, sessionId);
  if (!scratch) throw new Error('Incoming scratch escapes session');
  // The random ending keeps messages apart, since the names inside start at 1 for each.
  const folder = await mkdtemp(join(scratch, 'phone-incoming-'));
  const attachments: PromptAttachment[] = [];
  try {
    for (const [index, { bytes, mime, extension }] of files.entries()) {
      const name = `wechat-${index + 1}.${extension}`;
      const path = join(folder, name);
      await writeFile(path, bytes, { flag: 'wx', mode: 0o600 });
      // Interest may end during a write. Throwing here still reaches the catch, which removes the
      // folder.
      assertWanted();
      const kind = mime === 'video/mp4' ? 'file' : 'image';
      attachments.push({ path, name, kind, mimeType: mime, size: bytes.length });
    }
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  }
  // Stands outside the try, so a prompt that fails leaves the files in place.
  return prompt(attachments);
}
