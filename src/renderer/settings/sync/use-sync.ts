import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { TextKey } from '#shared/texts';
import { createSyncView } from './sync-view.ts';

/** The view of one pane, for as long as that is shown. */
export function useSync() {
  const [{ view, start, ...actions }] = useState(createSyncView);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it stays the same
  useEffect(() => start(), []);
  return { ...useStore(view), ...actions };
}

export type Sync = ReturnType<typeof useSync>;

/** Something that is done only when the user agrees. */
export interface SyncQuestion {
  titleKey: TextKey;
  textKey: TextKey;
  actionKey: TextKey;
  onAgree(): void;
}

export interface SyncCardProps {
  sync: Sync;
  ask(question: SyncQuestion): void;
}
