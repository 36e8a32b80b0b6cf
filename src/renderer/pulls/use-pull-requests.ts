/*
 * Loads the list at mount, when the project changes and on request, and keeps the last answer
 * together with its project, so that a render can drop it once another project is open.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from '#renderer/foundation';
import { messageOf } from '#shared/errors';
import type { PullRequestList } from '#shared/ipc';

/** The pull requests of the open project. Another project's are never shown in their place. */
export function usePullRequests(project: string | undefined) {
  const [answer, setAnswer] = useState<PullRequestList & { project: string | undefined }>();
  const [isLoading, setLoading] = useState(false);
  const latest = useRef(0);

  const load = useCallback(async () => {
    latest.current += 1;
    const load = latest.current;
    setLoading(true);
    const read = await api
      .listPullRequests()
      .catch((error) => ({ pulls: [], error: messageOf(error) }));
    // A newer load or the cleanup has raised the count, so this late answer is dropped.
    if (latest.current !== load) return;
    setAnswer({ ...read, project });
    setLoading(false);
  }, [project]);
  useEffect(() => {
    void load();
    return () => {
      latest.current += 1;
    };
  }, [load]);

  const { pulls = [], error } = answer?.project === project ? (answer ?? {}) : {};
  // Also true in the first render, before the effect has begun to load; false during a refresh
  // that has rows to show.
  const isWaiting = pulls.length === 0 && (isLoading || answer?.project !== project);
  return { pulls, error: error === 'NO_WORKSPACE' ? undefined : error, isLoading, isWaiting, load };
}
