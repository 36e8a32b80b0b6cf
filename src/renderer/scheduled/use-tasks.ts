/*
 * Holds the lists of tasks, runs and projects, and reads them on mount, every ten seconds and
 * after each action that succeeds. Loads may overlap, so each takes a number from a shared counter
 * and only the newest may set state. A failed load leaves the last lists in place beside the
 * error.
 */
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTask } from '#renderer/commands';
import { api } from '#renderer/foundation';
import { messageOf } from '#shared/errors';
import type { ScheduledRun, ScheduledTask, WorkspaceRecord } from '#shared/host';

const REFRESH_MS = 10_000;

interface Lists {
  tasks: ScheduledTask[];
  runs: ScheduledRun[];
  projects: WorkspaceRecord[];
}

async function readLists(): Promise<Lists> {
  // Projects that can't be read become an empty list; a failure of the other two fails the whole
  // load.
  const [{ tasks }, { runs }, { projects }] = await Promise.all([
    api.listScheduled(),
    api.listScheduledRuns(),
    api.listProjects().catch(() => ({ projects: [] })),
  ]);
  return { tasks, runs, projects };
}

/** The tasks and their runs, read anew every few seconds and after every change. */
export function useTasks() {
  const [lists, setLists] = useState<Lists>();
  const [error, setError] = useState<string>();
  const { isBusy, run } = useTask();
  const latest = useRef(0);

  const load = useCallback(async () => {
    latest.current += 1;
    const load = latest.current;
    const isLatest = () => latest.current === load;
    try {
      const read = await readLists();
      if (!isLatest()) return;
      setLists(read);
      setError(undefined);
    } catch (failure) {
      if (isLatest()) setError(messageOf(failure));
    }
  }, []);
  const loadAgain = useEffectEvent(load);
  useEffect(() => {
    void loadAgain();
    const timer = setInterval(loadAgain, REFRESH_MS);
    return () => {
      clearInterval(timer);
      // Outdates a load still under way, so its answer is dropped.
      latest.current += 1;
    };
  }, []);

  /** One action at a time: true when it has succeeded. */
  const act = (action: () => Promise<unknown>) =>
    run(async () => {
      // If this rejects, the lists aren't read again.
      await action();
      await load();
    });
  return { lists, error, isBusy, load, act };
}
