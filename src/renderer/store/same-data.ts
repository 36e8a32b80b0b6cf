const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;

/** Whether two values that came over the bridge say the same. */
export function isSameData(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (!isObject(left) || !isObject(right) || Array.isArray(left) !== Array.isArray(right)) {
    return false;
  }
  const keys = Object.keys(left);
  return (
    keys.length === Object.keys(right).length &&
    keys.every((key) => Object.hasOwn(right, key) && isSameData(left[key], right[key]))
  );
}

/**
 * A list that was read anew, with the objects of before wherever they say the same; the list of
 * before when nothing has changed. What has not changed is then not drawn again.
 */
export function keepKnown<Item extends { id: string }>(
  next: Item[],
  known: Item[] | undefined,
): Item[] {
  if (!known?.length) return next;
  const byId = new Map(known.map((item) => [item.id, item]));
  const kept = next.map((item) => {
    const earlier = byId.get(item.id);
    return earlier && isSameData(earlier, item) ? earlier : item;
  });
  const isKnown = kept.length === known.length && kept.every((item, at) => item === known[at]);
  return isKnown ? known : kept;
}
