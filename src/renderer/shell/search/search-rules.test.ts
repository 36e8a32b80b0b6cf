/*
 * Checks the edges between the groups by age against a fixed midnight: exactly seven days before
 * still counts as `previous7Days`, one second earlier does not.
 */
import { expect, it } from 'vitest';
import { recencyBucket } from './search-rules.ts';

const MIDNIGHT = Date.parse('2026-03-10T00:00:00Z');

it.each([
  ['2026-03-10T00:01:00Z', 'today'],
  ['2026-03-09T23:59:00Z', 'yesterday'],
  ['2026-03-03T00:00:00Z', 'previous7Days'],
  ['2026-03-02T23:59:59Z', 'previous30Days'],
  ['2025-01-01T00:00:00Z', 'earlier'],
  ['', 'earlier'],
  [undefined, 'earlier'],
])('puts a session of %s under "%s"', (time, bucket) => {
  expect(recencyBucket(time, MIDNIGHT)).toBe(bucket);
});
