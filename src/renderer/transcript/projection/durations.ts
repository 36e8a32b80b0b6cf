/*
 * Turns times into short texts and figures for the transcript. Fractions are cut off for elapsed
 * time, but rounded up for time that is left.
 */
import { PERMISSION_TIMEOUT_MS } from '#shared/rpc';

/** "1h 2m 3s", without the parts that are zero. */
export function formatDurationSeconds(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const parts = [
    [Math.floor(whole / 3600), 'h'],
    [Math.floor(whole / 60) % 60, 'm'],
    [whole % 60, 's'],
  ].filter(([count]) => count);
  // 3605 gives "1h 5s"; with no parts left it is "0s".
  return parts.map((part) => part.join('')).join(' ') || '0s';
}

/** "01:15": a recording as it runs. */
export function formatMinutesSeconds(seconds: number): string {
  const whole = Number.isFinite(seconds) ? Math.max(0, Math.floor(seconds)) : 0;
  // Minutes do not turn into hours: 3700 gives "61:40".
  return [Math.floor(whole / 60), whole % 60]
    .map((part) => String(part).padStart(2, '0'))
    .join(':');
}

/**
 * Also refuses NaN and infinity, so the rate never divides by zero.
 */
const isPositive = (value: number | undefined): value is number =>
  Number.isFinite(value) && Number(value) > 0;

export function tokensPerSecond(
  tokens: number | undefined,
  milliseconds: number | undefined,
): number | undefined {
  if (!isPositive(tokens) || !isPositive(milliseconds)) return undefined;
  return Math.round(tokens / (milliseconds / 1000));
}

/** `receivedAt` and `now` in milliseconds. */
export function pendingRequestSecondsLeft(receivedAt: number, now = Date.now()): number {
  // 200 milliseconds left still count as 1.
  return Math.max(0, Math.ceil((receivedAt + PERMISSION_TIMEOUT_MS - now) / 1000));
}
