import { useState } from 'react';
import { type AccountSnapshot, accountAccess } from '#shared/account';

/**
 * The right to choose an API key for the user, once. Only a user who has just signed in expects
 * that.
 */
export interface SubscribedClaim {
  userId: number;
  /** True the first time only. */
  claim(): boolean;
}

interface Watch {
  seen: AccountSnapshot | null;
  /** True from being signed out until an account turns out to have no subscription yet. */
  wasSignedOut: boolean;
  claim?: SubscribedClaim;
}

function createClaim(userId: number): SubscribedClaim {
  let isTaken = false;
  return {
    userId,
    claim() {
      const isFirst = !isTaken;
      isTaken = true;
      return isFirst;
    },
  };
}

export function watchSignIn(watch: Watch, snapshot: AccountSnapshot, now: number): Watch {
  const { user } = snapshot;
  if (!user) return { seen: snapshot, wasSignedOut: true };
  const access = accountAccess(snapshot, now);
  if (watch.wasSignedOut && access === 'subscribed') {
    return { seen: snapshot, wasSignedOut: false, claim: createClaim(user.id) };
  }
  return { ...watch, seen: snapshot, wasSignedOut: watch.wasSignedOut && access !== 'subscribe' };
}

/** Given to a view that has seen its user sign in to an account with a subscription. */
export function useSubscribedClaim(snapshot: AccountSnapshot | null): SubscribedClaim | undefined {
  const [watch, setWatch] = useState<Watch>({ seen: null, wasSignedOut: false });
  if (snapshot && snapshot !== watch.seen) {
    setWatch(watchSignIn(watch, snapshot, Date.now() / 1000));
  }
  return watch.claim?.userId === snapshot?.user?.id ? watch.claim : undefined;
}
