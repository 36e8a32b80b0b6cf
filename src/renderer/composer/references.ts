import type { ComposerFileReference, DraftFileReference } from '#renderer/store';
import { fileKind } from '#renderer/store';
import { fileReferenceName, formatFileInsert } from '#shared/composer';

let referenceCount = 0;

/** A file of a composer's draft. Its kind is told by its path when nothing else tells it. */
export function makeFileReference(
  path: string,
  name: string | undefined,
  sessionId = '',
  { kind, mimeType, token }: Pick<DraftFileReference, 'kind' | 'mimeType' | 'token'> = {},
): ComposerFileReference {
  referenceCount += 1;
  return {
    id: `composer-file-${referenceCount}`,
    sessionId,
    path,
    name: fileReferenceName(path, name),
    kind: fileKind({ path, kind }),
    ...(mimeType && { mimeType }),
    ...(token && { token }),
  };
}

/** A stored reference, for the composer of a session. */
export function toFileReference(
  reference: DraftFileReference,
  sessionId: string,
): ComposerFileReference {
  return makeFileReference(reference.path, reference.name, sessionId, reference);
}

export function isImageReference({ kind, mimeType = '' }: DraftFileReference): boolean {
  return kind === 'image' || /^image\//i.test(mimeType);
}

/** Files whose text can take the place of their chip. */
export function isTextReference({ name, mimeType = '' }: DraftFileReference): boolean {
  return mimeType.toLowerCase() === 'text/plain' || /\.txt$/i.test(name);
}

export function isAbsolutePath(path: string): boolean {
  return /^(?:\/|[a-z]:[\\/]|\\\\)/i.test(path);
}

/** How a draft mentions a folder that was dropped into it. */
export function directoryToken(path: string): string {
  const insert = formatFileInsert(path.replace(/[\\/]+$/, ''), 'dir');
  return /\s/.test(path) ? `${insert}"` : insert;
}

/*
 * In the text of a draft, one character of the private use area stands for each file that is shown
 * in the line. Everything that counts characters then counts a file as one.
 */
const FIRST_CHIP = 0xe000;
const CHIP_COUNT = 6400;
let chipCount = 0;

export function nextChipCharacter(): string {
  chipCount = (chipCount + 1) % CHIP_COUNT;
  return String.fromCharCode(FIRST_CHIP + chipCount);
}

export function isChipCharacter(text: string): boolean {
  const code = text.length === 1 ? text.charCodeAt(0) : 0;
  return code >= FIRST_CHIP && code < FIRST_CHIP + CHIP_COUNT;
}

/** Pictures do not stand in the text: without their tokens, and with the caret where it was. */
export function stripImageTokens<Reference extends DraftFileReference>(
  text: string,
  references: readonly Reference[],
  caret: number,
): { text: string; references: Reference[]; caret: number } {
  const images = references.filter((reference) => reference.token && isImageReference(reference));
  const cut = (part: string) =>
    images.reduce((rest, { token = '' }) => rest.replaceAll(token, ''), part);
  return {
    text: cut(text),
    references: references.map((reference) =>
      images.includes(reference) ? { ...reference, token: undefined } : reference,
    ),
    caret: cut(text.slice(0, caret)).length,
  };
}
