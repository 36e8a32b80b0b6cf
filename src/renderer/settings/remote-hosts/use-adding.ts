import { useState } from 'react';
import { translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { RemoteHostSummary } from '#shared/ipc';

/** The two ways to get another machine into the list. */
export type AddWay = 'ssh' | 'pair';

/** Failures say what is to be done on the other machine. */
const FAILURE_MS = 30_000;

const TEXTS = {
  ssh: ['settings.remoteHosts.sshSucceeded', 'settings.remoteHosts.sshFailed'],
  pair: ['settings.remoteHosts.pairSucceeded', 'settings.remoteHosts.pairFailed'],
} as const;

export interface AddHostProps {
  isBusy: boolean;
  /** Says how it went, and answers whether the remote host was added. */
  add(way: AddWay, run: () => Promise<{ host: RemoteHostSummary }>): Promise<boolean>;
}

/** Adds one machine at a time. */
export function useAdding(reload: () => Promise<void>) {
  const [adding, setAdding] = useState<AddWay>();

  const add: AddHostProps['add'] = async (way, run) => {
    const { showToast } = useAppStore.getState();
    const [succeeded, failed] = TEXTS[way];
    setAdding(way);
    try {
      const { label } = (await run()).host;
      showToast(translator.t(succeeded, { label }), { variant: 'info' });
      await reload();
      return true;
    } catch (error) {
      const text = translator.t(failed, { message: messageOf(error) });
      showToast(text, { variant: 'error', duration: FAILURE_MS });
      return false;
    } finally {
      setAdding(undefined);
    }
  };
  return { adding, add };
}
