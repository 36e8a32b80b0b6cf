import { readFile } from 'node:fs/promises';
import { requireRegularFile } from '#node/files';
import { type MessageAttachment, type PromptAttachment, SVG_MIME_TYPE } from '#shared/chat';
import { composeFallbackPromptPaths } from '#shared/composer';
import { CodedError } from '#shared/errors';
import { MAX_INLINE_IMAGE_BYTES, pictureType } from '#shared/media';
import type { InlineImageAttachment } from '#shared/sidecar';
import { isImagePromptAttachment, promptMimeType, UNKNOWN_MIME_TYPE } from './mime-types.ts';
import {
  displayPromptPath,
  type ResolvedPromptPath,
  resolvePromptPath,
  type SessionPlaces,
  STORE,
} from './places.ts';
import {
  ensureAttachmentBlob,
  ensureAttachmentBlobFromFile,
  fallbackPathForStoredAttachment,
} from './store.ts';

export interface PreparedAttachment {
  /** For the transcript. */
  message: MessageAttachment;
  /** The path that the model's text names, so that the agent can open the file. */
  fallbackPath: string;
  /** For the model itself. */
  inlineImage?: InlineImageAttachment;
}

interface NamedFile extends ResolvedPromptPath {
  given: PromptAttachment;
  name: string;
  mimeType: string;
}

async function prepareFile(places: SessionPlaces, file: NamedFile): Promise<PreparedAttachment> {
  const { given, name, mimeType, root } = file;
  const message: MessageAttachment = { kind: 'file', name, ref: given.path };
  if (mimeType !== UNKNOWN_MIME_TYPE) message.mimeType = mimeType;
  if (Number.isFinite(given.size)) message.size = given.size;
  const fallbackPath =
    mimeType === SVG_MIME_TYPE && root === 'attachment'
      ? await fallbackPathForStoredAttachment(places, file, name)
      : displayPromptPath(file, places);
  return { message, fallbackPath };
}

async function prepareImage(
  places: SessionPlaces,
  file: NamedFile,
  supportsVision: boolean,
): Promise<PreparedAttachment> {
  const { given, name, absolute, root } = file;
  const { size } = await requireRegularFile(absolute);
  const bytes =
    supportsVision && size <= MAX_INLINE_IMAGE_BYTES ? await readFile(absolute) : undefined;

  // Services refuse a picture that is of another type than they are told.
  const mimeType = (bytes && pictureType(bytes)) ?? file.mimeType;
  let ref = given.path.trim();
  if (root !== 'attachment' || !ref.startsWith(`${STORE}/`)) {
    ref = bytes
      ? await ensureAttachmentBlob(places, bytes)
      : await ensureAttachmentBlobFromFile(places, absolute);
  }
  const image = { kind: 'image' as const, name, mimeType, size };
  const message = { ...image, ref };
  if (!bytes) {
    return { message, fallbackPath: await fallbackPathForStoredAttachment(places, file, name) };
  }
  return {
    message,
    fallbackPath: displayPromptPath(file, places),
    inlineImage: { ...image, path: ref, data: bytes.toString('base64') },
  };
}

/**
 * Finds the files that come with a prompt, and keeps a copy of each image, so that the transcript
 * can show it for ever. Fails at the first one that is not the session's to use.
 */
export async function preparePromptAttachments(
  places: SessionPlaces,
  attachments: readonly PromptAttachment[],
  supportsVision: boolean,
): Promise<PreparedAttachment[]> {
  const prepared: PreparedAttachment[] = [];
  for (const given of attachments) {
    const resolved = await resolvePromptPath(places, given.path);
    if (!resolved) {
      const message = `Attachment path is outside the session roots: ${given.path}`;
      throw new CodedError('PATH_OUTSIDE_WORKSPACE', message);
    }
    const { absolute } = resolved;
    const name = given.name?.trim() || absolute.split(/[\\/]/).pop() || 'attachment';
    const mimeType = promptMimeType(absolute, given.mimeType, name);
    const file: NamedFile = { ...resolved, given, name, mimeType };
    const attachment = isImagePromptAttachment(given, absolute, mimeType)
      ? await prepareImage(places, file, supportsVision)
      : await prepareFile(places, file);
    // The message names the file as the agent knows it, for the case that its memory is rebuilt.
    const { message, fallbackPath: agentPath } = attachment;
    const isNamed = agentPath === message.ref;
    prepared.push(isNamed ? attachment : { ...attachment, message: { ...message, agentPath } });
  }
  return prepared;
}

/** The text for the model: the prompt, and below it the paths of its files. */
export function appendPromptFallbackPaths(
  content: string,
  prepared: readonly PreparedAttachment[],
): string {
  return composeFallbackPromptPaths(
    content,
    prepared.map(({ fallbackPath }) => ({ path: fallbackPath })),
  );
}
