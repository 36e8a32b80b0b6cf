/*
 * Runs keyReadiness for the snapshot's user and keeps the result together with the snapshot it was
 * found for.
 */
import { useEffect, useState } from 'react';
import { accountApi } from '#renderer/store';
import type { AccountSnapshot } from '#shared/account';
import { keyReadiness } from './key-pages.ts';

export type KeyReadiness = Awaited<ReturnType<typeof keyReadiness>> | 'checking';

/** Whether the agent has a key that works. It is found out anew for each snapshot. */
export function useKeyReadiness(snapshot: AccountSnapshot | null): KeyReadiness {
  const [found, setFound] = useState<{ snapshot: AccountSnapshot; readiness: KeyReadiness }>();
  useEffect(() => {
    if (!snapshot?.user) return;
    let isWanted = true;
    void keyReadiness(accountApi, snapshot.user.id, () => isWanted).then((readiness) => {
      if (isWanted) setFound({ snapshot, readiness });
    });
    return () => {
      isWanted = false;
    };
  }, [snapshot]);
  // While a newer snapshot of the same user is checked, the earlier result stays. For another
  // user, or none, the answer is 'checking' at once.
  const isSameUser = found && found.snapshot.user?.id === snapshot?.user?.id;
  return isSameUser ? found.readiness : 'checking';
}
