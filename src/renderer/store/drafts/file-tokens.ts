import {
  fileReferenceName,
  formatFileInsert,
  isAbsolutePath,
  replaceMentions,
} from '#shared/composer';
import { isImagePath, isImageReference } from './file-kinds.ts';
import type { ComposerFileReference, DraftText } from './records.ts';

/*
 * In the text of a draft, one character of the private use area stands for each file that is shown
 * in the line. Everything that counts characters then counts a file as one.
 */
const FIRST = 0xe000;
const COUNT = 6400;
const TOKEN = /[\uE000-\uF8FF]/g;

/**
 * The files behind the characters, in all drafts. They are kept while the page lives: to undo
 * something can bring back any of them.
 */
const files = new Map<string, ComposerFileReference>();
let latest = 0;

/** A character that stands for no file yet; the oldest again once all are taken. */
function nextChipCharacter(): string {
  for (let tried = 0; tried < COUNT; tried++) {
    latest = (latest + 1) % COUNT;
    const token = String.fromCharCode(FIRST + latest);
    if (!files.has(token)) return token;
  }
  latest = (latest + 1) % COUNT;
  return String.fromCharCode(FIRST + latest);
}

export function isChipCharacter(text: string): boolean {
  const code = text.length === 1 ? text.charCodeAt(0) : 0;
  return code >= FIRST && code < FIRST + COUNT;
}

export function fileOfToken(token: string): ComposerFileReference | undefined {
  return files.get(token);
}

/** Answers the character that stands for the file from now on. */
export function addFileToken(file: ComposerFileReference): string {
  const token = nextChipCharacter();
  files.set(token, { ...file, token });
  return token;
}

/** The file behind a character has become another one. */
export function changeFileToken(token: string, file: ComposerFileReference): void {
  files.set(token, { ...file, token });
}

/** The files that stand in a text, each once, in their order. */
export function filesIn(text: string): ComposerFileReference[] {
  return [...new Set(text.match(TOKEN))].flatMap((token) => files.get(token) ?? []);
}

/** Text from elsewhere, in which no character happens to stand for a file. */
export function withoutFileTokens(text: string): string {
  return text.replace(TOKEN, (character) => (files.has(character) ? '' : character));
}

/** The text as it leaves the field, with a mention in the place of every file. */
export function withFileMentions(text: string): string {
  return text.replace(TOKEN, (token) => {
    const file = files.get(token);
    return file ? formatFileInsert(file.path).trimEnd() : token;
  });
}

/**
 * The draft of a message, in which files are only mentioned. Those outside of the project are known by
 * their whole paths, and are files again.
 */
export function withMentionedFiles({ text, fileReferences }: DraftText): DraftText {
  const shown = replaceMentions(text, (path, mention) => {
    const isFile = isAbsolutePath(path) && !path.endsWith('/') && !isImagePath(path);
    return isFile ? addFileToken({ path, name: fileReferenceName(path) }) : mention;
  });
  return { text: shown, fileReferences };
}

/**
 * Takes in a draft that was kept somewhere: by now its characters may stand for other files.
 * Pictures leave the line, and files that were never saved are gone.
 */
export function adoptDraft({ text, fileReferences }: DraftText): DraftText {
  const tokens = new Map<string, string>();
  const others: ComposerFileReference[] = [];
  for (const { token, isSaving, ...file } of fileReferences) {
    const isShownInLine = token && !isSaving && !isImageReference(file);
    if (!isShownInLine) {
      if (token) tokens.set(token, '');
      if (!isSaving) others.push(file);
    } else if (isChipCharacter(token)) {
      const isKnown = files.get(token)?.path === file.path;
      tokens.set(token, isKnown ? token : addFileToken(file));
    }
  }
  const adopted = text.replace(TOKEN, (character) => tokens.get(character) ?? character);
  return { text: adopted, fileReferences: [...filesIn(adopted), ...others] };
}
