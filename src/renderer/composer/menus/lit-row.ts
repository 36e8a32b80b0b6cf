import { type KeyboardEvent, useEffect, useState } from 'react';

const STEPS: Record<string, number> = { ArrowUp: -1, ArrowDown: 1 };

export interface LitRowOptions {
  /** The element ids of the rows are this, "-option-" and their number. */
  id: string;
  count: number;
  /** Lit until another one is; -1 for none. */
  first: number;
  /** Names the list. Another one begins anew with its `first`. */
  list: string;
}

/** The row of a menu that Enter takes, while the focus stays in the field above it. */
export function useLitRow({ id, count, first, list }: LitRowOptions) {
  const [moved, setMoved] = useState<{ list: string; index: number; byKey: boolean }>();
  const isMoved = moved?.list === list;
  const lit = isMoved ? moved.index : first;
  const isFollowed = !isMoved || moved.byKey;
  useEffect(() => {
    const row = isFollowed && document.getElementById(`${id}-option-${lit}`);
    if (row) row.scrollIntoView({ block: 'nearest' });
  }, [id, lit, isFollowed]);
  return {
    lit,
    /** For the field: the id of the highlighted row. */
    activeDescendant: lit < 0 ? undefined : `${id}-option-${lit}`,
    /** The attributes of each row. */
    rowProps: (index: number) => ({
      id: `${id}-option-${index}`,
      className: index === lit ? 'kb-active' : undefined,
      onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
      onPointerMove: () => index !== lit && setMoved({ list, index, byKey: false }),
    }),
    /** Up and down, around the ends. True when it took the key. */
    moveByKey(event: KeyboardEvent): boolean {
      const step = STEPS[event.key];
      if (!step) return false;
      event.preventDefault();
      const from = lit < 0 && step < 0 ? 0 : lit;
      if (count > 0) setMoved({ list, index: (from + step + count) % count, byKey: true });
      return true;
    },
  };
}
