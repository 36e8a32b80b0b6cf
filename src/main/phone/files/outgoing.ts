import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { scratchFolder } from '#node/files';
import { MAX_FILES, PHONE_FILE_TYPES } from '#shared/phone';
import { type JsonRecord, record, recordsOf } from '#shared/values';
import { SESSION_ID } from './incoming.ts';
import { identify, type PhoneMediaFile } from './types.ts';
import { readUnchanged } from './unchanged.ts';

/** The tools whose pictures and films are sent to the phone. */
export type MediaTool = 'GenerateImages' | 'PlatformMedia';

export const isMediaTool = (name: string): name is MediaTool =>
  name === 'GenerateImages' || name === 'PlatformMedia';

/** A picture or film that a tool has made for the session. */
export interface PhoneMediaItem {
  tool: MediaTool;
  callId: string;
  /** As the tool has named it. */
  path: string;
  kind: 'image' | 'video';
}

const MAX_CALL_ID_LENGTH = 512;
const MAX_PATH_LENGTH = 8192;

const NAMES: Record<MediaTool, RegExp> = {
  GenerateImages: /^generated-[0-9a-f-]{36}\.(?:png|jpe?g|webp)$/,
  PlatformMedia: /^(?:image(?:-\d+)?\.(?:png|jpe?g|webp)|video\.mp4)$/,
};

const firstOf = (list: unknown) => recordsOf(Array.isArray(list) ? list.slice(0, MAX_FILES) : []);

function namedIn(tool: MediaTool, details: JsonRecord): Pick<PhoneMediaItem, 'kind' | 'path'>[] {
  const named = (kind: PhoneMediaItem['kind'], path: unknown) =>
    typeof path === 'string' ? [{ kind, path }] : [];
  if (tool === 'GenerateImages') {
    if (details.kind !== 'generated-images') return [];
    return firstOf(details.results).flatMap(({ status, path }) =>
      status === 'succeeded' ? named('image', path) : [],
    );
  }
  const answer = record(details.result);
  if (details.kind !== 'platform-media' || !answer) return [];
  switch (details.operation) {
    case 'image':
    case 'image-download':
      return firstOf(answer.images).flatMap(({ file }) => named('image', file));
    case 'video-create':
    case 'video-download':
      return answer.status === 'completed' ? named('video', answer.file) : [];
    default:
      return [];
  }
}

/** The files that the result of a tool call names; none when it has another form. */
export function phoneMediaResults(
  tool: MediaTool,
  callId: string,
  result: unknown,
): PhoneMediaItem[] {
  const details = record(record(result)?.details);
  if (!details || !callId || callId.length > MAX_CALL_ID_LENGTH) return [];
  return namedIn(tool, details).map((named) => ({ tool, callId, ...named }));
}

/** The folder in which a tool call puts its files. Others may not leave the computer. */
function folderOf(root: string, sessionId: string, { tool, callId }: PhoneMediaItem): string {
  const scratch = scratchFolder(root, sessionId);
  if (tool === 'GenerateImages') return scratch;
  return join(scratch, 'platform-media', createHash('sha256').update(callId).digest('hex'));
}

/** Reads what a tool call has made, and no other file that its result may name. */
export async function readPhoneMedia(
  dataDir: string,
  sessionId: string,
  media: PhoneMediaItem,
): Promise<PhoneMediaFile> {
  if (!SESSION_ID.test(sessionId) || media.path.length > MAX_PATH_LENGTH) {
    throw new Error('Invalid media ownership');
  }
  const folder = folderOf(await realpath(dataDir), sessionId, media);
  const path = resolve(media.path);
  if (dirname(path) !== folder || !NAMES[media.tool].test(basename(path))) {
    throw new Error('Media escapes its producing call');
  }
  const { maxBytes } = PHONE_FILE_TYPES[media.kind === 'video' ? 'video/mp4' : 'image/png'];
  const bytes = await readUnchanged(path, (size) => size > 0 && size <= maxBytes);
  return identify(
    bytes,
    media.kind === 'video' ? ['video/mp4'] : ['image/png', 'image/jpeg', 'image/webp'],
  );
}
