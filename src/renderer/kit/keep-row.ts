/**
 * Does something by which a row of a list moves or goes. The keyboard goes along, or on with the row
 * that has its place now.
 */
export async function keepingRow(
  rows: () => HTMLElement[],
  isItsRow: (row: HTMLElement) => boolean,
  change: () => unknown,
): Promise<void> {
  const at = rows().findIndex(isItsRow);
  await change();
  requestAnimationFrame(() => {
    if (at < 0 || document.activeElement !== document.body) return;
    const left = rows();
    const target = left.find(isItsRow) ?? left[at] ?? left.at(-1);
    target?.focus({ preventScroll: true });
  });
}
