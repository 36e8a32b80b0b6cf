const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const JUST_NOW = 45_000;

const createFormats = (locale: string | undefined) => ({
  distance: new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }),
  day: new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric' }),
  dayOfYear: new Intl.DateTimeFormat(locale, { month: 'short', day: 'numeric', year: 'numeric' }),
});

/** Formats by language: making one takes longer than drawing the row that it is for. */
const formats = new Map<string, ReturnType<typeof createFormats>>();

function formatsOf(language: string) {
  const known = formats.get(language) ?? createFormats(language || undefined);
  formats.set(language, known);
  return known;
}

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
  try {
    const { distance, day, dayOfYear } = formatsOf(language);
    const past = Math.abs(since);
    if (past < HOUR) return distance.format(Math.round(since / MINUTE), 'minute');
    if (past < DAY) return distance.format(Math.round(since / HOUR), 'hour');
    if (past < 7 * DAY) return distance.format(Math.round(since / DAY), 'day');
    const isThisYear = date.getFullYear() === new Date(now).getFullYear();
    return (isThisYear ? day : dayOfYear).format(date);
  } catch {
    return fallback;
  }
}
