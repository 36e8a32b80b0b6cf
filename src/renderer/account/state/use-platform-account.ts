/*
 * Ties an account store to the life of a component, and returns its state together with its
 * actions.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { createPlatformAccount, type PlatformAccountOptions } from './platform-account.ts';

/** The account for one view, which can act on it. */
export function usePlatformAccount(options?: PlatformAccountOptions) {
  // Created on the first render only, so options passed later have no effect.
  const [account] = useState(() => createPlatformAccount(options));
  const { run, logout, refresh, clearError } = account;
  useEffect(() => account.start(), [account]);
  return { ...useStore(account.view), run, logout, refresh, clearError };
}

export type PlatformAccountState = ReturnType<typeof usePlatformAccount>;
