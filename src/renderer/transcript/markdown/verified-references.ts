/*
 * Cuts a prompt into segments and turns mentions of files that were not found back into plain
 * text. Segments and the set of unsure paths are computed while rendering; an effect then looks
 * the paths up, and its answer is merged in on a later render. Until then an unsure file shows as
 * text, so a reference can appear late but is not shown before it was found.
 */
import { useEffect, useMemo, useState } from 'react';
import { type ReferenceSegment, splitReferences } from '#renderer/commands';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

/**
 * Counts distinct paths of one prompt. Those beyond it are not looked up and stay text.
 */
const MAX_VERIFIED_REFERENCES = 32;
const REFERENCE_CHECK_CONCURRENCY = 4;

type Task<Result> = () => Promise<Result>;

/** Lets so many tasks run at once, in their order. One given up while it waits answers false. */
export function createConcurrencyLimiter(most: number) {
  const waiting: (() => void)[] = [];
  let running = 0;
  const next = () => {
    // A task that was given up resolves without raising the count, so the loop passes over it and
    // goes on to the next.
    while (running < most && waiting.length > 0) waiting.shift()?.();
  };
  return <Result>(task: Task<Result>, signal: AbortSignal): Promise<Result | false> =>
    new Promise((resolve, reject) => {
      waiting.push(() => {
        // Checked when its turn comes. A task that already runs is not interrupted by the signal.
        if (signal.aborted) return resolve(false);
        running += 1;
        task()
          .then(resolve, reject)
          .finally(() => {
            // The place must be free before next() looks, or with all places taken the queue would
            // stand still.
            running -= 1;
            next();
          });
      });
      next();
    });
}

/** The path of a file that is only mentioned; empty for everything else. */
function unsurePath(segment: ReferenceSegment): string {
  if (segment.kind === 'text' || segment.text.startsWith('@')) return '';
  return segment.target.kind === 'file' ? segment.target.path : '';
}

/**
 * Shared by all users of the hook. Each of them checks one path at a time, so the limit matters
 * when more than four prompts check at once.
 */
const limit = createConcurrencyLimiter(REFERENCE_CHECK_CONCURRENCY);

async function findExisting(
  paths: readonly string[],
  sessionId: string | undefined,
  signal: AbortSignal,
): Promise<Set<string>> {
  const existing = new Set<string>();
  for (const path of paths) {
    if (signal.aborted) break;
    const check = async () => (await api.fsResolveRef(path, sessionId)).match !== null;
    try {
      if (await limit(check, signal)) existing.add(path);
    } catch (error) {
      // A failed lookup counts as not found, and the remaining paths are still tried.
      console.warn('Chat file reference verification failed', error);
    }
  }
  return existing;
}

/**
 * A prompt, cut where it mentions files and addresses. A file that was not mentioned with "@" or
 * attached counts only once it was found.
 */
export function useVerifiedReferences(
  text: string,
  attachments: readonly { ref?: string }[] = [],
): ReferenceSegment[] {
  const workspaceRoot = useAppStore((state) => state.workspace?.path);
  const sessionId = useAppStore((state) => state.activeSessionId);
  // A string compares by value, so the memo below holds even when the caller passes a new array on
  // each render, as the default does.
  const attached = attachments.map(({ ref }) => ref).join('\n');
  const { segments, unsure } = useMemo(() => {
    const trusted = new Set(attached.split('\n'));
    const found = splitReferences(text, workspaceRoot);
    const paths = found.map(unsurePath).filter((path) => path && !trusted.has(path));
    return { segments: found, unsure: new Set(paths) };
  }, [text, workspaceRoot, attached]);

  const [verified, setVerified] = useState<{ unsure: Set<string>; existing: Set<string> }>();
  useEffect(() => {
    if (unsure.size === 0) return;
    const control = new AbortController();
    const paths = [...unsure].slice(0, MAX_VERIFIED_REFERENCES);
    void findExisting(paths, sessionId, control.signal).then((existing) => {
      if (!control.signal.aborted) setVerified({ unsure, existing });
    });
    return () => control.abort();
  }, [unsure, sessionId]);

  return useMemo(() => {
    // The answer counts only for the very set it was asked for; one that belongs to an earlier
    // text is ignored.
    const existing = verified?.unsure === unsure ? verified.existing : undefined;
    return segments.map((segment) => {
      const path = unsurePath(segment);
      // Segments that need no check have the path "", which is never in the set, so they pass
      // unchanged.
      const isKnown = !unsure.has(path) || existing?.has(path);
      return isKnown ? segment : { kind: 'text', text: segment.text };
    });
  }, [segments, unsure, verified]);
}
