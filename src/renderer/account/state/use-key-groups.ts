/*
 * Loads the key groups through accountApi while they are wanted, and keeps options, routing and
 * failure in a single state object. A change of isWanted or id, or a call of reload, clears that
 * object and asks again.
 */
import { useEffect, useReducer, useState } from 'react';
import { ACCOUNT_SIGNED_OUT_EVENT, accountApi, accountEpoch } from '#renderer/store';
import type { KeyGroupOptions, KeyRouting } from '#shared/account';

interface Choice {
  options?: KeyGroupOptions;
  /** The chosen routing. */
  routing?: KeyRouting;
  hasFailed?: boolean;
}

/**
 * An empty group falls back to currentGroup: routing.group '' with currentGroup 'a' starts as 'a'.
 */
const firstRouting = ({ routing, currentGroup }: KeyGroupOptions): KeyRouting =>
  routing
    ? { ...routing, group: routing.group || currentGroup }
    : { group: currentGroup, autoGroups: [], crossGroupRetry: false };

/** The groups that a key can have, and the choice among them; for a new key, without its id. */
export function useKeyGroups({ isWanted, id }: { isWanted: boolean; id: number | undefined }) {
  const [choice, setChoice] = useState<Choice>({});
  const [attempt, reload] = useReducer((count: number) => count + 1, 0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads them again
  useEffect(() => {
    if (!isWanted) return;
    const epoch = accountEpoch();
    let isShown = true;
    // An answer counts only while its effect is in force and the epoch is still the one it was
    // asked in, so a late one can't overwrite newer state.
    const isCurrent = () => isShown && accountEpoch() === epoch;
    const fail = () => setChoice({ hasFailed: true });
    setChoice({});
    accountApi.keyGroups(id).then(
      (answer) => {
        if (!isCurrent()) return;
        if (!answer.ok) return fail();
        setChoice({ options: answer.value, routing: firstRouting(answer.value) });
      },
      () => isCurrent() && fail(),
    );
    window.addEventListener(ACCOUNT_SIGNED_OUT_EVENT, fail);
    return () => {
      isShown = false;
      window.removeEventListener(ACCOUNT_SIGNED_OUT_EVENT, fail);
    };
  }, [isWanted, id, attempt]);
  return {
    ...choice,
    reload,
    // Built on the latest state, so the options stay when the routing changes.
    choose: (routing: KeyRouting) => setChoice((before) => ({ ...before, routing })),
  };
}
