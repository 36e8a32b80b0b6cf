/*
 * Checks the way from a stored task to a draft and on to the request that saves it, mostly with an
 * older task that lacks project, mode and model.
 */
import { expect, it } from 'vitest';
import type { ScheduledTask } from '#shared/host';
import { draftOf, isComplete, taskInput } from './task-draft.ts';

/**
 * A set of never fits the set of draft fields that taskInput expects.
 */
const NOTHING = new Set<never>();
const defaults = { workspacePath: '/harbor', model: {} };
/**
 * Has a single weekday and no list, so its draft starts with weekdays [0].
 */
const old: ScheduledTask = {
  id: 't',
  title: 'Look',
  prompt: 'Look around',
  cadence: 'daily',
  schedule: { hour: 7, minute: 30, weekday: 0 },
  enabled: true,
};

it('sends an older task without what it never had, until that is chosen', () => {
  const draft = draftOf(old, defaults);
  const kept = { title: 'Look', prompt: 'Look around', cadence: 'daily', schedule: old.schedule };
  expect(taskInput(draft, old, NOTHING)).toEqual(kept);
  const chosen = { ...draft, model: { providerId: 'p', modelId: 'm' } };
  // Marking the model as changed also sends the level, as null, since none was chosen.
  expect(taskInput(chosen, old, new Set(['model'] as const))).toEqual({
    ...kept,
    providerId: 'p',
    modelId: 'm',
    thinkingLevel: null,
  });
});

it('names all of a new task, also that it has no model of its own', () => {
  const draft = { ...draftOf(undefined, defaults), title: ' a ', prompt: ' b ' };
  // No thinkingLevel is expected: even a new task sends one only after the model was changed.
  expect(taskInput(draft, undefined, NOTHING)).toEqual({
    title: 'a',
    prompt: 'b',
    cadence: 'manual',
    schedule: null,
    workspacePath: '/harbor',
    permissionMode: 'ask',
    providerId: null,
    modelId: null,
  });
});

// Hourly drops the 07:30 of the draft and its days, daily keeps the time and the first day, and
// weekly adds the whole list.
it.each([
  ['hourly', [2], { hour: 0, minute: 0, weekday: 0 }],
  ['daily', [2], { hour: 7, minute: 30, weekday: 2 }],
  ['weekly', [2, 4], { hour: 7, minute: 30, weekday: 2, weekdays: [2, 4] }],
] as const)('runs %s at its time', (cadence, weekdays, schedule) => {
  const draft = { ...draftOf(old, defaults), cadence, weekdays: [...weekdays] };
  expect(taskInput(draft, old, NOTHING).schedule).toEqual(schedule);
});

it('wants a day for every week', () => {
  const draft = { ...draftOf(old, defaults), weekdays: [] };
  // The task is daily here, so having no weekdays does not matter.
  expect(isComplete(draft)).toBe(true);
  expect(isComplete({ ...draft, cadence: 'weekly' })).toBe(false);
});
