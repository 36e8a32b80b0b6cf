/**
 * How deep lists and objects may stand within each other in what models and strangers send. Nobody
 * needs as many levels. The database reads 1,000, and a function that calls itself some thousands.
 */
export const MAX_LEVELS = 200;

/** Whether a value has no more levels than that; what stands in the innermost list is one, too. */
export const isShallow = (value: unknown, levels = MAX_LEVELS): boolean =>
  levels > 0 &&
  (typeof value !== 'object' ||
    value === null ||
    Object.values(value).every((member) => isShallow(member, levels - 1)));

/** The value with null in the place of whatever lies deeper. */
export function cutLevels(value: unknown, levels = MAX_LEVELS): unknown {
  if (levels === 0) return null;
  if (typeof value !== 'object' || value === null) return value;
  const cut = (member: unknown) => cutLevels(member, levels - 1);
  return Array.isArray(value)
    ? value.map(cut)
    : Object.fromEntries(Object.entries(value).map(([name, member]) => [name, cut(member)]));
}
