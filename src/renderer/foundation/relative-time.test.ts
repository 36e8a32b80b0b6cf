/*
 * Checks `formatRelativeTime` against a fixed moment for each unit it can choose, and its fallback
 * for unreadable times and languages.
 */
import { expect, it } from 'vitest';
import { formatRelativeTime } from './relative-time.ts';

/**
 * Noon in local time, as days are formatted in the local zone: 100 days earlier is then December
 * 20 everywhere.
 */
const NOW = new Date(2026, 2, 30, 12).getTime();
const minutes = (count: number) => count * 60_000;

it.each([
  [44_000, 'now'],
  [minutes(1.5), '1 minute ago'],
  [minutes(2.5), '2 minutes ago'],
  [minutes(59.7), '60 minutes ago'],
  [minutes(60 * 23.7), '24 hours ago'],
  [minutes(60 * 30), 'yesterday'],
  [minutes(60 * 24 * 8), 'Mar 22'],
  [minutes(60 * 24 * 100), 'Dec 20, 2025'],
])('%d ms ago reads "%s"', (since, text) => {
  expect(formatRelativeTime(new Date(NOW - since).toISOString(), 'en', 'now', NOW)).toBe(text);
});

it('has a word for times and languages that it can not read', () => {
  expect(formatRelativeTime('soon', 'en', 'now')).toBe('now');
  expect(formatRelativeTime(new Date(0).toISOString(), 'not a language', 'now')).toBe('now');
});
