import { api } from '#renderer/foundation';
import {
  changeDraft,
  deleteDraft,
  draftSessionId,
  getDraft,
  sentKey,
  sentPromptIds,
  useDrafts,
} from './drafts.ts';
import { placeOfWords, putBeforeDraft, replaceInDraft, takeFromDraft } from './fields.ts';
import { adoptDraft, withMentionedFiles } from './file-tokens.ts';
import type { DraftText } from './records.ts';

/*
 * A prompt has one name from the press on: the id of its message. Its text is in one place, its field
 * or the transcript or queue of its session. While it is between them it is kept here, beside the
 * drafts, so that it outlives the page. Whoever does not know what has become of it asks by its id.
 */

/** A prompt as it leaves its field. */
export interface SentPrompt extends DraftText {
  id: string;
}

/** The text comes back to its field when nobody can say for so long where the prompt is. */
const PATIENCE_MS = 1000;
const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 30_000;
const MAX_WRITTEN = 100;

/** What the field held of the latest prompts: their messages name files in words only. */
const written = new Map<string, DraftText>();
/** The prompts that their user takes back just now. */
const takenBack = new Set<string>();
const questions = new Map<string, Promise<boolean>>();

const sentOf = (id: string) => getDraft(sentKey(id)).sent;

const textOf = (id: string): DraftText => {
  const { text, fileReferences } = getDraft(sentKey(id));
  return { text, fileReferences };
};

/** The prompt as it was written, if this page has seen that. */
export const writtenPrompt = (id: string): DraftText | undefined => written.get(id);

/** Takes a text out of its field, to be sent. What was written behind it stays. */
export function sendFromField(field: string, draft: DraftText): SentPrompt {
  const id = crypto.randomUUID();
  const { text, fileReferences } = draft;
  // The field comes first: the page must not be lost with the text in both places.
  takeFromDraft(field, draft);
  const sent = { field, sessionId: draftSessionId(field) };
  changeDraft(sentKey(id), { text, fileReferences, sent });
  written.set(id, { text, fileReferences });
  const [oldest] = written.keys();
  if (written.size > MAX_WRITTEN && oldest !== undefined) written.delete(oldest);
  return { id, text, fileReferences };
}

/** The session of a new task is there: the prompt goes to it now, and would come back there. */
export function promptGoesTo(id: string, sessionId: string): void {
  if (sentOf(id)) changeDraft(sentKey(id), { sent: { field: sessionId, sessionId } });
}

/** A text that is back in its field leaves it again, unless it was changed there. */
function takeFromField(id: string, field: string): void {
  const { text, fileReferences: taken } = textOf(id);
  const span = text ? placeOfWords(text, getDraft(field).text) : { start: 0, end: 0 };
  if (!span) return;
  if (text) replaceInDraft(field, span, '');
  const isTaken = (path: string) => taken.some((file) => !file.token && file.path === path);
  changeDraft(field, {
    fileReferences: getDraft(field).fileReferences.filter(
      ({ token, path }) => token || !isTaken(path),
    ),
  });
}

function putWhereItIs(id: string, hasArrived: boolean): void {
  const sent = sentOf(id);
  if (!sent) return;
  if (hasArrived && sent.isBack) takeFromField(id, sent.field);
  if (!hasArrived && !sent.isBack) putBeforeDraft(sent.field, textOf(id));
  deleteDraft(sentKey(id));
}

/** The prompt is in the transcript or the queue of its session, or it was refused. */
export function promptSettled(id: string, hasArrived: boolean): void {
  if (!takenBack.has(id)) putWhereItIs(id, hasArrived);
}

async function ask(id: string): Promise<boolean> {
  const { sessionId } = sentOf(id) ?? {};
  // Without a session, it was not even sent.
  const found =
    sessionId !== undefined && (await api.findPrompt({ sessionId, messageId: id })).found;
  putWhereItIs(id, found);
  return found;
}

/** Asks where a prompt is. Fails when nobody can say it now. */
function findPrompt(id: string): Promise<boolean> {
  const question = questions.get(id) ?? ask(id).finally(() => questions.delete(id));
  questions.set(id, question);
  return question;
}

function bringBack(id: string): void {
  const sent = sentOf(id);
  if (!sent || sent.isBack) return;
  putBeforeDraft(sent.field, textOf(id));
  changeDraft(sentKey(id), { sent: { ...sent, isBack: true } });
}

/**
 * Finds out what has become of a prompt, however long that takes. Answers its session if it has
 * arrived there.
 */
export async function settlePrompt(id: string): Promise<string | undefined> {
  const { sessionId } = sentOf(id) ?? {};
  for (let delay = FIRST_RETRY_MS; sentOf(id) && !takenBack.has(id); delay *= 2) {
    const late = setTimeout(bringBack, PATIENCE_MS, id);
    try {
      return (await findPrompt(id)) ? sessionId : undefined;
    } catch {
      bringBack(id);
      await new Promise((resolve) => setTimeout(resolve, Math.min(delay, LAST_RETRY_MS)));
    } finally {
      clearTimeout(late);
    }
  }
  return undefined;
}

/** Whether a prompt is on its way to the session; without one, to a task that it begins. */
export const awaitsPrompt = (sessionId: string | undefined): boolean =>
  sentPromptIds().some((id) => {
    const sent = sentOf(id);
    return sent !== undefined && sent.sessionId === sessionId && !sent.isBack;
  });

/**
 * Has a prompt come back to the field of its session, from a queue or a transcript. `take` answers
 * whether it could be taken out there.
 */
export async function takeBackPrompt(
  id: string,
  sessionId: string,
  draft: DraftText,
  take: () => Promise<boolean>,
): Promise<boolean> {
  if (takenBack.has(id)) return false;
  takenBack.add(id);
  // The page may be lost when the prompt is nowhere else any more.
  const { text, fileReferences } = adoptDraft(written.get(id) ?? withMentionedFiles(draft));
  changeDraft(sentKey(id), { text, fileReferences, sent: { field: sessionId, sessionId } });
  try {
    const isTaken = await take();
    takenBack.delete(id);
    putWhereItIs(id, !isTaken);
    return isTaken;
  } catch (error) {
    takenBack.delete(id);
    void settlePrompt(id);
    throw error;
  }
}

/** The prompts whose text stands in a field although they may have arrived. */
const doubtsIn = (field: string) =>
  sentPromptIds().filter((id) => {
    const sent = sentOf(id);
    return sent?.isBack && sent.field === field;
  });

/**
 * Before a draft is sent: what stands in it of prompts that have arrived after all leaves it. Answers
 * what is left of the given text. Fails when nobody can say where such a prompt is.
 */
export async function withoutArrived(field: string, text: string): Promise<string> {
  let left = text;
  await Promise.all(
    doubtsIn(field).map(async (id) => {
      const { text: sent } = textOf(id);
      if (!(await findPrompt(id))) return;
      const span = placeOfWords(sent, left);
      if (span) left = left.slice(0, span.start) + left.slice(span.end);
    }),
  );
  return left;
}

export const hasDoubts = (field: string) => doubtsIn(field).length > 0;

/** Who has changed a text that came back means another prompt by it. */
function forgetRewritten(): void {
  for (const id of sentPromptIds()) {
    const sent = sentOf(id);
    const { text } = textOf(id);
    const isChanged = sent?.isBack && text && !placeOfWords(text, getDraft(sent.field).text);
    if (isChanged) deleteDraft(sentKey(id));
  }
}

/** The session was deleted, with all that was said there. */
export function forgetSentPrompts(sessionId: string): void {
  for (const id of sentPromptIds()) if (sentOf(id)?.field === sessionId) deleteDraft(sentKey(id));
}

/** Settles what an earlier page has left, and follows what becomes of texts that are back. */
export function followSentPrompts(): void {
  for (const id of sentPromptIds()) void settlePrompt(id);
  useDrafts.subscribe(() => {
    // A draft can move from one field to another in several steps.
    if (sentPromptIds().some((id) => sentOf(id)?.isBack)) queueMicrotask(forgetRewritten);
  });
}
