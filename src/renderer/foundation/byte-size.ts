const UNITS = [
  ['GB', 1024 ** 3, 2],
  ['MB', 1024 ** 2, 2],
  ['KB', 1024, 1],
] as const;

/** How much data that is, as a number of the unit that suits it. */
export function formatBytes(bytes: number): string {
  const [unit, size, digits] = UNITS.find(([, smallest]) => bytes >= smallest) ?? ['B', 1, 0];
  return `${(bytes / size).toFixed(digits)} ${unit}`;
}
