import type { StoreApi } from 'zustand';

/**
 * Lets those who listen to a store hear of many changes as of one. The state itself changes at once;
 * what is changed by the answered function is told when the page has taken in all that came with it.
 */
export function tellTogether<State>(store: StoreApi<State>): (change: () => void) => void {
  const { getState, subscribe } = store;
  const listeners = new Set<(state: State, previous: State) => void>();
  let isGathering = false;
  /** The state that was told last, while there is a newer one. */
  let known: State | undefined;

  const tell = () => {
    if (known === undefined) return;
    const previous = known;
    known = undefined;
    const state = getState();
    for (const listener of listeners) listener(state, previous);
  };
  subscribe((_, previous) => {
    known ??= previous;
    if (!isGathering) tell();
  });
  store.subscribe = (listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  return (change) => {
    isGathering = true;
    try {
      change();
    } finally {
      isGathering = false;
      queueMicrotask(tell);
    }
  };
}
