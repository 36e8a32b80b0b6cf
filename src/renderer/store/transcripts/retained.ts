/*
 * Works out which transcripts stay in the state for quick return: a list of session ids, the
 * latest shown first, and a record of their messages. The functions change nothing themselves;
 * they answer partial state for the caller to set. Retaining a transcript hands back the given
 * list or record when its contents are the same, so that a comparison by identity sees no change.
 */
import type { TranscriptMessage } from '#shared/chat';
import { withRecordKey } from '../keyed.ts';
import type { AppState } from '../state.ts';

/** How many transcripts stay drawn, so that going back to them is instant. */
const MAX_RETAINED_TRANSCRIPTS = 3;

type Retained = Pick<AppState, 'retainedSessionIds' | 'retainedTranscripts'>;

const sameItems = (left: readonly string[], right: readonly string[]) =>
  left.length === right.length && left.every((item, index) => item === right[index]);

/**
 * Comparing values by identity is enough, since a changed transcript is a new list.
 */
const sameEntries = (left: Record<string, unknown>, right: Record<string, unknown>) => {
  const keys = Object.keys(left);
  return keys.length === Object.keys(right).length && keys.every((key) => left[key] === right[key]);
};

/** Keeps the transcript as the one that was shown last. */
export function retainTranscript(
  { retainedSessionIds, retainedTranscripts }: Retained,
  sessionId: string,
  messages: TranscriptMessage[],
): Retained {
  // With [a, b, c] retained, showing d gives [d, a, b], and showing b gives [b, a, c].
  const ids = [sessionId, ...retainedSessionIds.filter((id) => id !== sessionId)].slice(
    0,
    MAX_RETAINED_TRANSCRIPTS,
  );
  const transcripts = Object.fromEntries(
    ids.flatMap((id) => {
      // An id without messages stays in the list but gets no entry here; an empty transcript does
      // get one.
      const transcript = id === sessionId ? messages : retainedTranscripts[id];
      return transcript ? [[id, transcript]] : [];
    }),
  );
  return {
    retainedSessionIds: sameItems(ids, retainedSessionIds) ? retainedSessionIds : ids,
    retainedTranscripts: sameEntries(transcripts, retainedTranscripts)
      ? retainedTranscripts
      : transcripts,
  };
}

/** Brings the transcript up to date, if it is retained. */
export function refreshRetainedTranscript(
  { retainedSessionIds, retainedTranscripts }: Retained,
  sessionId: string,
  messages: TranscriptMessage[],
): Pick<Retained, 'retainedTranscripts'> {
  return {
    retainedTranscripts: retainedSessionIds.includes(sessionId)
      ? withRecordKey(retainedTranscripts, sessionId, messages)
      : retainedTranscripts,
  };
}

export function emptyRetainedTranscripts(): Retained {
  return { retainedSessionIds: [], retainedTranscripts: {} };
}
