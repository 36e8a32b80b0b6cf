import type { MessageAttachment, PromptAttachment, TranscriptMessage } from '#shared/chat';
import { fileKind } from '../drafts/file-kinds.ts';
import type { ComposerFileReference } from '../drafts/records.ts';

/** The attachments of a prompt. Other files that have a token are named in its text. */
export function promptAttachmentsFromDraft(
  fileReferences: readonly ComposerFileReference[],
): PromptAttachment[] {
  return fileReferences
    .map((reference) => ({ ...reference, kind: fileKind(reference) }))
    .filter(({ token, kind }) => !token || kind === 'image')
    .map(({ path, name, kind, mimeType }) => ({ path, name, kind, ...(mimeType && { mimeType }) }));
}

/** The attachments of a message that is sent again. */
export function promptAttachmentsFromMessage(
  attachments: readonly MessageAttachment[] = [],
): PromptAttachment[] {
  return attachments.map(({ ref, name, kind, mimeType, size }) => ({
    path: ref,
    name,
    kind,
    ...(mimeType && { mimeType }),
    ...(size !== undefined && { size }),
  }));
}

/** The prompt as the transcript shows it until it is stored. */
export function optimisticUserMessage(
  id: string,
  content: string,
  fileReferences: readonly ComposerFileReference[] = [],
  createdAt = new Date().toISOString(),
): TranscriptMessage {
  const attachments = fileReferences
    .filter(({ token }) => !token)
    .map((reference): MessageAttachment => {
      const { name, path, mimeType } = reference;
      return { kind: fileKind(reference), name, ref: path, ...(mimeType && { mimeType }) };
    });
  return {
    id,
    role: 'user',
    content,
    createdAt,
    status: 'complete',
    ...(attachments.length > 0 && { attachments }),
  };
}
