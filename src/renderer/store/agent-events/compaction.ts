/*
 * Picks the toasts for the end of a compaction: at most one for a failure, one or two for a
 * success.
 */
import { translator } from '#renderer/foundation';
import type { AgentEvent } from '#shared/chat';
import type { NavigationActions } from '../navigation/navigation-actions.ts';

type CompactionEnd = Extract<AgentEvent, { type: 'compaction_end' }>;

/** Tells the user what became of the conversation's context. */
export function announceCompaction(
  { ok, reason, fallback, error }: CompactionEnd,
  showToast: NavigationActions['showToast'],
): void {
  const { t } = translator;
  if (!ok) {
    // A failure that nobody asked for by hand passes in silence.
    if (reason !== 'manual') return;
    showToast(error?.message || t('contextCompaction.failed'), { variant: 'error' });
    return;
  }
  showToast(t('contextCompaction.longThreadWarning'), { variant: 'warning' });
  // Fallback goes before the reason, so a manual compaction that used it shows no completed note.
  if (fallback) showToast(t('contextCompaction.recovered'), { variant: 'warning' });
  else if (reason === 'overflow') {
    showToast(t('contextCompaction.retrying'), { variant: 'warning' });
  } else if (reason === 'manual') showToast(t('contextCompaction.completed'));
}
