/*
 * Puts together what quitting has to do. `withdraw` stops what acts on the desktop at once,
 * without waiting. The steps then settle running turns, close plugin surfaces and end the back
 * ends, in that order, because settling still calls the sidecar and flushes to the host.
 */
import type { Foundation } from './foundation.ts';
import type { Parts } from './parts.ts';
import { settleRunningTurnsForQuit } from './settle-turns.ts';
import type { ShutdownOptions } from './shutdown.ts';

/** What has to end before the process may, and in which order. */
export function endingOf(
  { shell, logger }: Foundation,
  { state, children, turns, lifecycle, updater, ...parts }: Parts,
): Pick<ShutdownOptions, 'withdraw' | 'steps'> {
  const { inflightCheckpointer, persistenceOutbox } = turns;

  const settleTurns = () =>
    settleRunningTurnsForQuit({
      activeTurns: turns.coordination.activeTurns,
      abort: async (sessionId) => children.sidecar?.call('agent.abort', { sessionId }),
      saveSnapshots: () => inflightCheckpointer.flushAll(),
      outbox: {
        flush: () => persistenceOutbox.flush(parts.getHost),
        size: () => persistenceOutbox.size(),
      },
      logger,
    });

  async function endBackEnds(): Promise<void> {
    // Both were used while turns were being settled, so they may be disposed only now.
    inflightCheckpointer.dispose();
    persistenceOutbox.dispose();
    // One disposal that rejects does not cut short the wait for the others, and a child that was
    // never started counts as settled.
    await Promise.allSettled([
      children.host?.dispose(),
      children.sidecar?.dispose(),
      parts.plugins.disposeAll(),
      parts.userMcp.disposeAll(),
      parts.remoteHosts.closeAll(),
    ]);
  }

  return {
    withdraw() {
      parts.scheduledRunner.stop();
      updater.dispose();
      parts.voice.dispose();
      lifecycle.disposePowerSaveBlockers();
      state.tray?.destroy();
      state.tray = null;
      shell.shortcuts.unregisterAll();
    },
    steps: [
      { name: 'settling running turns', run: settleTurns },
      { name: 'closing plugin surfaces', run: () => parts.surfaces.closeAll() },
      { name: 'ending the back ends', run: endBackEnds },
    ],
  };
}
