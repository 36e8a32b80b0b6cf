export type Placement = 'before' | 'after';

export interface ListMove {
  target: string;
  placement: Placement;
}

/**
 * The list with some of its items taken beside another one, in the order they had. The list itself
 * when nothing changes, or when an id is not in it.
 */
export function moveInList<Item extends { id: string }>(
  list: readonly Item[],
  moved: string | readonly string[],
  { target, placement }: ListMove,
): readonly Item[] {
  const ids = new Set(typeof moved === 'string' ? [moved] : moved);
  const taken = list.filter(({ id }) => ids.has(id));
  const rest = list.filter(({ id }) => !ids.has(id));
  const at = rest.findIndex(({ id }) => id === target);
  if (at < 0 || taken.length < ids.size) return list;
  const next = rest.toSpliced(placement === 'after' ? at + 1 : at, 0, ...taken);
  return next.every((item, index) => item === list[index]) ? list : next;
}

/** The target of one step up or down; nothing at the ends. */
export function neighbourTarget(
  list: readonly { id: string }[],
  moved: string | readonly string[],
  direction: 'up' | 'down',
): ListMove | undefined {
  const ids = new Set(typeof moved === 'string' ? [moved] : moved);
  const isMoved = ({ id }: { id: string }) => ids.has(id);
  const isUp = direction === 'up';
  const edge = isUp ? list.findIndex(isMoved) : list.findLastIndex(isMoved);
  const target = edge < 0 ? undefined : list[edge + (isUp ? -1 : 1)];
  return target && { target: target.id, placement: isUp ? 'before' : 'after' };
}
