import { useEffect, useRef, useState } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { WorkspaceDiff } from '#shared/ipc';
import { useDiskMoment } from './use-disk-moment.ts';

/**
 * How the project differs from its last commit. Read anew when its files may have changed, and when
 * `changes` is another number.
 */
export function useWorkTree(changes: number): WorkspaceDiff | undefined {
  const project = useAppStore(({ workspace, sessions, activeSessionId }) => {
    const session = sessions.find(({ id }) => id === activeSessionId);
    return session && !session.projectPath ? undefined : workspace?.path;
  });
  const moment = useDiskMoment();
  const reading = useRef<Promise<WorkspaceDiff | undefined>>(undefined);
  const [known, setKnown] = useState<{ project: string; diff: WorkspaceDiff }>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: at another moment, it may be another one
  useEffect(() => {
    if (!project) return;
    let isOver = false;
    const read = async () => {
      // One at a time: it can take many seconds where there are very many files.
      await reading.current;
      if (isOver) return;
      reading.current = api.workspaceDiff({ withoutLines: true }).catch(() => undefined);
      const diff = await reading.current;
      if (diff && !isOver) setKnown({ project, diff });
    };
    void read();
    return () => {
      isOver = true;
    };
  }, [project, moment, changes]);
  return known && known.project === project ? known.diff : undefined;
}
