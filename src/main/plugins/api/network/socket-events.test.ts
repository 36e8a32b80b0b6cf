/*
 * Checks that events held back while a plugin is busy all arrive afterwards, in order, and without
 * the work for each growing with the length of the queue.
 */
import { expect, it } from 'vitest';
import { eventually } from '#test/eventually';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { createSocketEvents } from './socket-events.ts';

it('soon gets through what has piled up, in order', async () => {
  const told: object[] = [];
  const run = {
    unread: Number.POSITIVE_INFINITY,
    ended: new AbortController().signal,
    tell: (_: string, facts: object) => void told.push(facts),
  };
  const events = createSocketEvents(run as unknown as LoadedPlugin, () => {});
  const all = Array.from({ length: 400_000 }, (_, id) => ({ id }));
  for (const facts of all) events.tell('net:websocket:message', facts);
  expect(told).toEqual([]);
  const before = process.cpuUsage().user;
  run.unread = 0;
  await eventually(() => expect(events.size).toBe(0));
  // In microseconds, so two seconds of computing; time spent asleep does not count.
  expect(process.cpuUsage().user - before).toBeLessThan(2e6);
  // Finds the first fact out of place; -1 means there is none.
  expect(told.findIndex((facts, index) => facts !== all[index])).toBe(-1);
  expect(told).toHaveLength(all.length);
});
