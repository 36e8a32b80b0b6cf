import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { createAccountKeys } from './account-keys.ts';
import type { SubscribedClaim } from './claim.ts';

/** A list of API keys, for as long as it is shown. With a claim, it chooses one if none is chosen. */
export function useAccountKeys(autoSelect: SubscribedClaim | undefined) {
  const keys = useMemo(() => createAccountKeys(autoSelect), [autoSelect]);
  useEffect(() => keys.start(), [keys]);
  const { view, start: _, ...actions } = keys;
  return { ...useStore(view), ...actions };
}
