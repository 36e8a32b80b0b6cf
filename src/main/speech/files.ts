import { randomUUID } from 'node:crypto';
import { realpath, writeFile } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { openScratch } from '#main/core';
import { pathIsWithin, readRegularFile } from '#node/files';
import { CodedError } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { MAX_SPEECH_INPUT_BYTES } from '#shared/speech';
import { mimeFor, UNKNOWN_TYPE } from './audio-types.ts';
import { invalid } from './failures.ts';
import type { SpeechAudio } from './jobs.ts';

const isInside = (folder: string, path: string) => path !== folder && pathIsWithin(folder, path);

/** The folder of a session for files that come and go. */
export async function scratchDir(
  host: HostClient,
  dataDir: string,
  sessionId: string | undefined,
): Promise<string> {
  const id = sessionId?.trim();
  if (!id) throw invalid('sessionId is required');
  const { path } = await host.call('session.getScratchPath', { sessionId: id });
  if (!(await openScratch(dataDir, id, path))) throw invalid('invalid session id');
  // Files in it are named by this path, whatever links lead to the data folder.
  return resolve(path);
}

/** A recording in the session's folder. A link that leads out of it counts as lying outside. */
export async function readAudio(
  folder: string,
  path: string,
  mimeType?: string,
): Promise<SpeechAudio> {
  const outside = invalid('speech input must be a session file');
  const given = resolve(path);
  if (!isInside(folder, given)) throw outside;
  const missing = () => {
    throw new CodedError('NOT_FOUND', 'speech input file is missing');
  };
  const file = await realpath(given).catch(missing);
  if (!isInside(await realpath(folder), file)) throw outside;
  const { bytes, isWhole } = await readRegularFile(file, MAX_SPEECH_INPUT_BYTES).catch(missing);
  if (!isWhole) throw new CodedError('SPEECH_INPUT_TOO_LARGE', 'speech input is too large');
  return {
    filename: basename(given),
    mimeType: mimeType || mimeFor(extname(given).slice(1)) || UNKNOWN_TYPE,
    bytes: new Uint8Array(bytes),
  };
}

function extensionFor(mimeType: string, format: string | undefined): string {
  if (format && /^\w+$/.test(format)) return format;
  if (mimeType.includes('wav')) return 'wav';
  if (/mpeg|mp3/.test(mimeType)) return 'mp3';
  return mimeType.includes('ogg') ? 'ogg' : 'wav';
}

/** Writes a new file, and answers its path. */
export async function writeSpeech(
  folder: string,
  { mimeType, bytes }: { mimeType: string; bytes: Uint8Array },
  format: string | undefined,
): Promise<string> {
  const path = join(folder, `speech-${randomUUID()}.${extensionFor(mimeType, format)}`);
  await writeFile(path, bytes, { flag: 'wx' });
  return path;
}
