const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const JUST_NOW = 45_000;

/**
 * How long ago something was, or the day when that is over a week. `fallback` stands for what has
 * just been, and for a time that can't be read.
 */
export function formatRelativeTime(
  time: string | number,
  language: string,
  fallback: string,
  now = Date.now(),
): string {
  const date = new Date(time);
  const since = date.getTime() - now;
  if (Number.isNaN(since) || Math.abs(since) < JUST_NOW) return fallback;
  const locale = language || undefined;
  try {
    const words = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' });
    const distance = Math.abs(since);
    if (distance < HOUR) return words.format(Math.round(since / MINUTE), 'minute');
    if (distance < DAY) return words.format(Math.round(since / HOUR), 'hour');
    if (distance < 7 * DAY) return words.format(Math.round(since / DAY), 'day');
    const isThisYear = date.getFullYear() === new Date(now).getFullYear();
    return date.toLocaleDateString(locale, {
      month: 'short',
      day: 'numeric',
      ...(!isThisYear && { year: 'numeric' }),
    });
  } catch {
    return fallback;
  }
}
