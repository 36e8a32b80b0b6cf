import { type SyntheticEvent, useLayoutEffect, useState } from 'react';

const GUARD_MS = 500;

/**
 * Ignores presses in the first moment after buttons have come into view: the second press of a
 * double click must not answer the next request. Spread the answer over the element with the
 * buttons; another `shown` begins the moment anew.
 */
export function usePressGuard(shown: unknown) {
  const [guard] = useState(() => ({ openAt: 0, isEarly: false }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is shown now was not there before
  useLayoutEffect(() => {
    guard.openAt = performance.now() + GUARD_MS;
  }, [shown, guard]);
  const isClosed = () => performance.now() < guard.openAt;
  return {
    onPointerDownCapture() {
      guard.isEarly = isClosed();
    },
    // A key that is held down was pressed when it first said so.
    onKeyDownCapture({ repeat }: { repeat: boolean }) {
      if (!repeat) guard.isEarly = isClosed();
    },
    onClickCapture(event: SyntheticEvent) {
      if (!guard.isEarly && !isClosed()) return;
      event.preventDefault();
      event.stopPropagation();
    },
  };
}
