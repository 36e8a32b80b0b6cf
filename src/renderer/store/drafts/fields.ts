import {
  changeDraft,
  deleteDraft,
  getDraft,
  HOME_DRAFT_KEY,
  isEmptyDraft,
  moveReturns,
} from './drafts.ts';
import { filesIn } from './file-tokens.ts';
import type { DraftText } from './records.ts';

/** A part of a draft's text. Both are the same where the caret stands alone. */
export interface TextSpan {
  start: number;
  end: number;
}

/** A field on screen that shows a draft. */
export interface DraftField {
  readonly selection: TextSpan;
  /** See `replaceInDraft`. */
  replace(span: TextSpan, text: string): void;
  /** Shows in the line what has become of a file. */
  refresh(token: string): void;
}

const fields = new Map<string, DraftField>();

/** Has a field show the draft from now on. Answers how to end that. */
export function showInField(key: string, field: DraftField): () => void {
  fields.set(key, field);
  return () => {
    if (fields.get(key) === field) fields.delete(key);
  };
}

/** The selection after `text` has replaced `span`. A caret elsewhere moves along with its words. */
export function selectionAfter(selected: TextSpan, span: TextSpan, text: string): TextSpan {
  const { start, end } = span;
  const placeOf = (at: number) => {
    if (at >= end) return at + text.length - (end - start);
    return at > start ? start + text.length : at;
  };
  const isReplaced =
    (selected.start < end && selected.end > start) ||
    (selected.start === start && selected.end === end);
  const last = placeOf(selected.end);
  return { start: isReplaced ? last : placeOf(selected.start), end: last };
}

/** The draft with another text. Its pictures don't stand in the text, and stay. */
export function setDraftText(key: string, text: string, caret = getDraft(key).caret): void {
  const draft = getDraft(key);
  const before = draft.fileReferences;
  const files = filesIn(text);
  const inLine = before.filter(({ token }) => token);
  const isSame =
    files.length === inLine.length && files.every((file, index) => file === inLine[index]);
  if (isSame && text === draft.text && caret === draft.caret) return;
  const fileReferences = isSame ? before : [...files, ...before.filter(({ token }) => !token)];
  changeDraft(key, { text, fileReferences, caret });
}

/**
 * Puts a text in the place of a part of a draft, as typing does: where the draft is on screen, that
 * can be undone. A character that stands for a file becomes its chip.
 */
export function replaceInDraft(key: string, span: TextSpan, text: string): void {
  const field = fields.get(key);
  if (field) {
    field.replace(span, text);
    return;
  }
  const { text: before } = getDraft(key);
  const caret = selectionAfter(selectionOfDraft(key), span, text).end;
  setDraftText(key, before.slice(0, span.start) + text + before.slice(span.end), caret);
}

/** The selection within a draft; the last caret when the draft is not on screen. */
export function selectionOfDraft(key: string): TextSpan {
  const { text, caret = text.length } = getDraft(key);
  return fields.get(key)?.selection ?? { start: caret, end: caret };
}

export function insertComposerText(key: string, text: string): void {
  replaceInDraft(key, selectionOfDraft(key), text);
}

/** The whole text anew. The change can be undone. */
export function rewriteDraft(key: string, text: string): void {
  replaceInDraft(key, { start: 0, end: getDraft(key).text.length }, text);
}

/** Shows in the line what has become of a file. */
export function refreshFile(key: string, token: string): void {
  setDraftText(key, getDraft(key).text);
  fields.get(key)?.refresh(token);
}

/** Takes a text out of the beginning of a draft, with its files. What was written behind it stays. */
export function takeFromDraft(key: string, { text, fileReferences: taken }: DraftText): void {
  if (text) replaceInDraft(key, { start: 0, end: text.length }, '');
  const { fileReferences } = getDraft(key);
  changeDraft(key, {
    fileReferences: fileReferences.filter((file) => file.token || !taken.includes(file)),
  });
}

/** Puts a text, with its files, before what is written in a draft. */
export function putBeforeDraft(key: string, { text, fileReferences }: DraftText): void {
  const written = getDraft(key);
  const isAlone = written.text.trim() === '';
  const end = isAlone ? written.text.length : 0;
  if (text) replaceInDraft(key, { start: 0, end }, isAlone ? text : `${text}\n`);
  const beside = [...fileReferences, ...written.fileReferences].filter(({ token }) => !token);
  changeDraft(key, { fileReferences: [...filesIn(getDraft(key).text), ...new Set(beside)] });
}

/** What was written on the home screen goes on in an empty session that is used again. */
export function bringHomeDraft(sessionId: string): void {
  moveReturns(HOME_DRAFT_KEY, sessionId);
  const draft = getDraft(HOME_DRAFT_KEY);
  if (isEmptyDraft(draft)) return;
  deleteDraft(HOME_DRAFT_KEY);
  putBeforeDraft(sessionId, draft);
}

/** The place of words at the beginning of a line, with the blank that parts them from the next. */
export function placeOfWords(words: string, within: string): TextSpan | undefined {
  for (let start = within.indexOf(words); start >= 0; start = within.indexOf(words, start + 1)) {
    const end = start + words.length;
    const next = within[end] ?? '';
    const isApart = (start === 0 || within[start - 1] === '\n') && !/[\p{L}\p{N}]/u.test(next);
    if (!isApart) continue;
    if (next === '') return { start: Math.max(0, start - 1), end };
    return { start, end: /\s/.test(next) ? end + 1 : end };
  }
  return undefined;
}
