import type { ComposerDraft, DraftFileReference } from './records.ts';

/** The draft of the home screen, which has no session yet. */
export const HOME_DRAFT_KEY = '__home__';

const drafts = new Map<string, ComposerDraft>();
const revisions = new Map<string, number>();
let latestRevision = 0;
let claimingSessionId: string | undefined;

export function draftKey(sessionId: string | null | undefined): string {
  return sessionId || HOME_DRAFT_KEY;
}

/** The session of a draft; empty for the home screen. */
export function draftSessionId(key: string): string {
  return key === HOME_DRAFT_KEY ? '' : key;
}

export function plainFileReference({
  path,
  name,
  kind,
  mimeType,
  token,
}: DraftFileReference): DraftFileReference {
  return { path, name, kind, ...(mimeType && { mimeType }), ...(token && { token }) };
}

type References = readonly (DraftFileReference & { sessionId?: string })[];

export function getDraft(key: string): ComposerDraft | undefined {
  return drafts.get(key);
}

export function buildDraft(
  text: string,
  references: References,
  key: string,
  workspacePath?: string,
): ComposerDraft {
  const sessionId = draftSessionId(key);
  return {
    text,
    fileReferences: references
      .filter((reference) => (reference.sessionId ?? '') === sessionId)
      .map(plainFileReference),
    ...(workspacePath && { workspacePath }),
  };
}

export function storeDraft(
  key: string,
  text: string,
  references: References,
  workspacePath?: string,
): void {
  drafts.set(key, buildDraft(text, references, key, workspacePath));
}

/** Stores a copy. The project that the key's draft was written in stays known. */
export function saveDraft(key: string, draft: ComposerDraft): void {
  const workspacePath = draft.workspacePath ?? drafts.get(key)?.workspacePath;
  drafts.set(key, {
    text: draft.text,
    fileReferences: draft.fileReferences.map((reference) => ({ ...reference })),
    ...(workspacePath && { workspacePath }),
  });
}

export function deleteDraft(key: string): void {
  drafts.delete(key);
}

/** Tells work that has waited whether the draft is still the one it began with. */
export function draftRevision(key: string): number {
  return revisions.get(key) ?? bumpDraftRevision(key);
}

export function bumpDraftRevision(key: string): number {
  latestRevision += 1;
  revisions.set(key, latestRevision);
  return latestRevision;
}

function moveHomeDraft(sessionId: string): void {
  const draft = drafts.get(HOME_DRAFT_KEY);
  drafts.delete(HOME_DRAFT_KEY);
  if (draft && (draft.text || draft.fileReferences.length > 0)) saveDraft(sessionId, draft);
}

/** What was begun on the home screen goes on in the session that was made of it. */
export function claimHomeDraft(sessionId: string): void {
  claimingSessionId = sessionId;
  moveHomeDraft(sessionId);
}

/** The same for what the home screen's composer has saved since. */
export function releaseHomeDraftClaim(sessionId: string): void {
  if (claimingSessionId !== sessionId) return;
  claimingSessionId = undefined;
  moveHomeDraft(sessionId);
}

/** Forgets the drafts of sessions that are gone. */
export function pruneDrafts(liveKeys: readonly string[]): void {
  const live = new Set(liveKeys);
  for (const map of [drafts, revisions]) {
    for (const key of map.keys()) if (!live.has(key)) map.delete(key);
  }
}
