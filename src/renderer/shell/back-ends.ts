import { useWindowState } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { announceAccountChanged, type useAppStore } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';

type Store = Pick<typeof useAppStore, 'getState'>;

/** Whether there is anything to show: a start without back ends has read nothing. */
export const hasStarted = ({ healthOk, sessions }: ReturnType<Store['getState']>) =>
  healthOk || sessions.length > 0;

/** Keeps in mind how the back ends are, and reads what a start without them has left unread. */
export function followBackEnds(store: Store): () => void {
  /** A back end was lost, perhaps before the start had brought all that the page reads. */
  let wasLost = false;

  function readMissing({ component, restarted }: HostStatus): void {
    const { ready, bootstrap } = store.getState();
    // What a start has asked for before a back end came back fails only after that.
    const isMissing = (ready || restarted) && !hasStarted(store.getState());
    // A status without a component is the end of a start.
    const isLateStart = wasLost && !component;
    if (isLateStart) wasLost = false;
    if (isMissing || isLateStart) void bootstrap();
  }

  const subscriptions = [
    api.onHostStatus((status) => {
      const { ok, component, fatal, restarted, archMismatch } = status;
      if (fatal) wasLost = true;
      if (archMismatch) useWindowState.setState({ archMismatch });
      const { troubles: before } = useWindowState.getState();
      // A status without a component speaks for all of them.
      const others = before.filter((trouble) => component && trouble.component !== component);
      const troubles = ok ? others : [...others, status];
      useWindowState.setState({ troubles });
      if (troubles.length > 0) return;
      readMissing(status);
      if (!restarted) return;
      const { showToast, refreshPlanCheckpoints } = store.getState();
      showToast(translator.t('status.restored'), { variant: 'success' });
      void refreshPlanCheckpoints();
      // Account and keys can't be read without host-core: views that have failed try again.
      announceAccountChanged();
    }),
    api.onStorageStatus(({ ok }) => useWindowState.setState({ canStore: ok })),
  ];
  return () => {
    for (const end of subscriptions) end();
  };
}
