/** The count as it stands on the badge; nothing for none. */
export function formatTaskbarUnreadOverlayLabel(count: number): string | undefined {
  const whole = Math.floor(count);
  if (!Number.isFinite(whole) || whole <= 0) return undefined;
  return whole >= 100 ? '99+' : String(whole);
}
