import { create } from 'zustand';
import type { ComposerDraft } from './records.ts';

/** The draft of the home screen, which has no session yet. */
export const HOME_DRAFT_KEY = '__home__';

/** What a composer holds in which nothing was written. */
export const EMPTY_DRAFT: ComposerDraft = { text: '', fileReferences: [] };

/**
 * All that was written and not sent, by session. Drafts are replaced, never changed: what is the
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

/** What was begun on the home screen goes on in the session that was made of it. */
export function claimHomeDraft(sessionId: string): void {
  claimingSessionId = sessionId;
  moveHomeDraft(sessionId);
}

/** The same for what was typed on the home screen until the session came on screen. */
export function releaseHomeDraftClaim(sessionId: string): void {
  if (claimingSessionId !== sessionId) return;
  claimingSessionId = undefined;
  moveHomeDraft(sessionId);
}
