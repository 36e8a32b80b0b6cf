import { create } from 'zustand';
import type { ComposerDraft } from './records.ts';

/** The draft of the home screen, which has no session yet. */
export const HOME_DRAFT_KEY = '__home__';

/** The draft of an untouched composer. */
export const EMPTY_DRAFT: ComposerDraft = { text: '', fileReferences: [] };

/**
 * Drafts by session: all that was written and not sent. Drafts are replaced, never changed: the
 * same object has not been touched since.
 */
export const useDrafts = create<Record<string, ComposerDraft>>()(() => ({}));

let claimingSessionId: string | undefined;

export function draftKey(sessionId: string | null | undefined): string {
  return sessionId || HOME_DRAFT_KEY;
}

/** The session of a draft; nothing for the home screen. */
export function draftSessionId(key: string): string | undefined {
  return key === HOME_DRAFT_KEY ? undefined : key;
}

export function isEmptyDraft({ text, fileReferences }: ComposerDraft): boolean {
  return text === '' && fileReferences.length === 0;
}

export function getDraft(key: string): ComposerDraft {
  return useDrafts.getState()[key] ?? EMPTY_DRAFT;
}

/** Changes what is given, and leaves the rest as it was. */
export function changeDraft(key: string, change: Partial<ComposerDraft>): void {
  const before = getDraft(key);
  const { text, fileReferences } = { ...before, ...change };
  const isOther = text !== before.text || fileReferences !== before.fileReferences;
  useDrafts.setState({
    [key]: { ...before, ...(isOther && { returnedAt: undefined }), ...change },
  });
}

/** Who presses again so soon after a stop has yet to see that it has worked. */
const JUST_STOPPED_MS = 1000;

/** Whether the draft was put back by a stop, and that was a moment ago. */
export function isJustReturned(key: string): boolean {
  const { returnedAt } = getDraft(key);
  return returnedAt !== undefined && Math.abs(Date.now() - returnedAt) < JUST_STOPPED_MS;
}

/** Somebody turns to a draft. One that was put back by a stop is theirs again, to be sent as it is. */
export function takeUpDraft(key: string): void {
  if (getDraft(key).returnedAt !== undefined) changeDraft(key, { returnedAt: undefined });
}

export function deleteDraft(key: string): void {
  const { [key]: gone, ...left } = useDrafts.getState();
  if (gone) useDrafts.setState(left, true);
}

/** The latest move of what was written on the home screen. */
let latestMove: { to: string } | undefined;

/** Answers how to find a draft that may go on from the home screen to a session meanwhile. */
export function followDraft(key: string): () => string {
  const before = latestMove;
  return () =>
    key === HOME_DRAFT_KEY && latestMove && latestMove !== before ? latestMove.to : key;
}

/** What comes back to a draft goes where that is now. */
export function moveReturns(from: string, to: string): void {
  if (from === HOME_DRAFT_KEY) latestMove = { to };
  for (const id of sentPromptIds()) {
    const { sent } = getDraft(sentKey(id));
    if (sent?.field === from) changeDraft(sentKey(id), { sent: { ...sent, field: to } });
  }
}

function moveHomeDraft(sessionId: string): void {
  const draft = getDraft(HOME_DRAFT_KEY);
  deleteDraft(HOME_DRAFT_KEY);
  moveReturns(HOME_DRAFT_KEY, sessionId);
  if (!isEmptyDraft(draft)) changeDraft(sessionId, draft);
}

/** A draft whose session is gone goes on on the home screen, before what is written there. */
export function rescueDraft(sessionId: string): void {
  moveReturns(sessionId, HOME_DRAFT_KEY);
  const draft = getDraft(sessionId);
  if (isEmptyDraft(draft)) return;
  const written = getDraft(HOME_DRAFT_KEY);
  deleteDraft(sessionId);
  changeDraft(HOME_DRAFT_KEY, {
    ...draft,
    ...(!isEmptyDraft(written) && {
      text: `${draft.text}\n${written.text}`,
      fileReferences: [...draft.fileReferences, ...written.fileReferences],
      caret: draft.caret ?? draft.text.length,
    }),
  });
}

/** A draft begun on the home screen goes on in the session that was made of it. */
export function claimHomeDraft(sessionId: string): void {
  claimingSessionId = sessionId;
  moveHomeDraft(sessionId);
}

/**
 * Ends the claim, and moves the text that was typed on the home screen until the session came on
 * screen.
 */
export function releaseHomeDraftClaim(sessionId: string): void {
  if (claimingSessionId !== sessionId) return;
  claimingSessionId = undefined;
  moveHomeDraft(sessionId);
}

const SENT = 'sent:';

/** The place of a prompt that is on its way, beside the drafts. */
export const sentKey = (id: string) => SENT + id;

/** The prompts that are on their way, by their ids. */
export const sentPromptIds = (drafts = useDrafts.getState()): string[] =>
  Object.keys(drafts).flatMap((key) => (key.startsWith(SENT) ? key.slice(SENT.length) : []));
