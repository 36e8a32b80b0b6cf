/*
 * Checks a key's name and its routing against the limits before they are used.
 */
import type { KeyGroupOptions, KeyRouting } from '#shared/account';

const MAX_NAME_BYTES = 50;

export function isKeyName(name: string): boolean {
  // Counts UTF-8 bytes without outer blanks, not characters: 25 letters "é" fill the 50 bytes.
  const { length } = new TextEncoder().encode(name.trim());
  return length > 0 && length <= MAX_NAME_BYTES;
}

/** Whether the service offers what a routing names. */
export function isOfferedRouting(
  { groups, maxAutoGroups }: Pick<KeyGroupOptions, 'groups' | 'maxAutoGroups'>,
  { group, autoGroups }: KeyRouting,
): boolean {
  const names = groups.map(({ name }) => name);
  if (!names.includes(group)) return false;
  // autoGroups only matters for "auto": no more than the maximum, no duplicates, and not "auto"
  // itself.
  return (
    group !== 'auto' ||
    (autoGroups.length <= maxAutoGroups &&
      new Set(autoGroups).size === autoGroups.length &&
      autoGroups.every((name) => name !== 'auto' && names.includes(name)))
  );
}
