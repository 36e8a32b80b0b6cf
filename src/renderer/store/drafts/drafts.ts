import { create } from 'zustand';
import type { ComposerDraft, DraftText } from './records.ts';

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
  useDrafts.setState({ [key]: { ...getDraft(key), ...change } });
}

export function deleteDraft(key: string): void {
  const { [key]: gone, ...left } = useDrafts.getState();
  if (gone) useDrafts.setState(left, true);
}

function moveHomeDraft(sessionId: string): void {
  const draft = getDraft(HOME_DRAFT_KEY);
  deleteDraft(HOME_DRAFT_KEY);
  if (!isEmptyDraft(draft)) changeDraft(sessionId, draft);
}

/** A draft whose session is gone goes on on the home screen, before what is written there. */
export function rescueDraft(sessionId: string): void {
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

const SENDING = /^sending:(\d+):/;
let lastSending = 0;

/** Whether a draft is one that was taken out to be sent. */
export const isSending = (key: string) => SENDING.test(key);

/**
 * Keeps what was taken out of a draft to be sent: the page may end before it has arrived. Answers
 * how to let go of it.
 */
export function keepWhileSending(key: string, { text, fileReferences }: DraftText): () => void {
  lastSending = Math.max(lastSending + 1, Date.now());
  const place = `sending:${lastSending}:${key}`;
  changeDraft(place, { text, fileReferences });
  return () => deleteDraft(place);
}

/** Whether a prompt that was sent from a draft, at a time in milliseconds, is where it belongs. */
export type HasArrived = (key: string, draft: DraftText, sentAt: number) => Promise<boolean>;

/**
 * Puts what an earlier page was sending when it ended back before what was written since, unless it
 * has arrived all the same.
 */
export async function takeBackUnsent(hasArrived: HasArrived): Promise<void> {
  const places = Object.keys(useDrafts.getState()).filter(isSending).sort().reverse();
  const sent = places.map((place) => {
    const [prefix = '', time] = SENDING.exec(place) ?? [];
    return { place, key: place.slice(prefix.length), sentAt: Number(time) };
  });
  const arrived = await Promise.all(
    // A prompt that may or may not have arrived comes back: twice is better than lost.
    sent.map(({ place, key, sentAt }) =>
      hasArrived(key, getDraft(place), sentAt).catch(() => false),
    ),
  );
  for (const [index, { place, key }] of sent.entries()) {
    if (!arrived[index]) {
      const [unsent, draft] = [getDraft(place), getDraft(key)];
      const text = [unsent.text, draft.text].filter(Boolean).join('\n');
      const fileReferences = [...unsent.fileReferences, ...draft.fileReferences];
      changeDraft(key, { text, fileReferences, caret: text.length });
    }
    deleteDraft(place);
  }
}
