/*
 * Chooses what covers the window: the splash while a start goes as usual, otherwise the recovery
 * dialog.
 */
import { useAppStore } from '#renderer/store';
import { hasStarted } from '../back-ends.ts';
import { useStartupPhase } from './startup-phase.ts';
import { StartupRecoveryDialog } from './startup-recovery.tsx';
import { StartupSplash } from './startup-splash.tsx';

/** Covers the window until it has something to show. */
export function StartUp() {
  const ready = useAppStore((state) => state.ready);
  const isStarted = useAppStore(hasStarted);
  const { phase, ...start } = useStartupPhase(ready);
  // Once ready, a start that hasStarted denies counts as failed, whatever the phase says.
  const recovery = ready && !isStarted ? 'failed' : phase;
  if (recovery === 'starting') return <StartupSplash ready={ready} />;
  return <StartupRecoveryDialog phase={recovery} {...start} onRetry={start.retry} />;
}
