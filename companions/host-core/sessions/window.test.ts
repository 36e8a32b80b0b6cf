/*
 * Checks the window arithmetic for a session of 100 messages, with the end position exclusive.
 */
import { expect, it } from 'vitest';
import { windowBounds } from './window.ts';

// With a limit of 60 before 140, the start is 140 - 60 = 80 and the end is capped at 100, so only
// 20 messages come back.
it.each([
  ['the whole', {}, undefined, [0, 100]],
  ['the newest', { messageLimit: 30 }, undefined, [70, 100]],
  ['those before', { messageLimit: 30, messageBefore: 70 }, undefined, [40, 70]],
  ['the first ones', { messageLimit: 30, messageBefore: 10 }, undefined, [0, 10]],
  ['those that follow position 80', { messageLimit: 60, messageBefore: 140 }, undefined, [80, 100]],
  ['none past the end', { messageLimit: 10, messageBefore: 200 }, undefined, [100, 100]],
  ['one alone', { messageLimit: 1 }, 42, [42, 43]],
  ['those around', { messageLimit: 20 }, 42, [32, 52]],
  ['those around the last', { messageLimit: 20 }, 99, [80, 100]],
  ['those around the first', { messageLimit: 20 }, 0, [0, 20]],
])('reads %s', (_, request, around, [start, end]) => {
  expect(windowBounds(100, request, around)).toEqual({ start, end });
});
