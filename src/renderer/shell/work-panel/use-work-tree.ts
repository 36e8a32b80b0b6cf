import { useEffect, useState } from 'react';
import { api } from '#renderer/foundation';
import { isSessionRunning, useAppStore } from '#renderer/store';
import type { WorkspaceDiff } from '#shared/ipc';

/**
 * How the project differs from its last commit. Read anew when a turn has ended, when `changes` is
 * another number, and when the user comes back from another program.
 */
export function useWorkTree(changes: number): WorkspaceDiff | undefined {
  const project = useAppStore(({ workspace, sessions, activeSessionId }) => {
    const session = sessions.find(({ id }) => id === activeSessionId);
    return session && !session.projectPath ? undefined : workspace?.path;
  });
  const isRunning = useAppStore((state) => isSessionRunning(state));
  const [known, setKnown] = useState<{ project: string; diff: WorkspaceDiff }>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: after other changes it is another one
  useEffect(() => {
    if (!project || isRunning) return;
    let isOver = false;
    let isReading = false;
    const read = async () => {
      if (isReading) return;
      isReading = true;
      const diff = await api.workspaceDiff({ withoutLines: true }).catch(() => undefined);
      isReading = false;
      if (diff && !isOver) setKnown({ project, diff });
    };
    void read();
    window.addEventListener('focus', read);
    return () => {
      isOver = true;
      window.removeEventListener('focus', read);
    };
  }, [project, isRunning, changes]);
  return known && known.project === project ? known.diff : undefined;
}
