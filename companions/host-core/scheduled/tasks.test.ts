import { expect, it } from 'vitest';
import type { ScheduledTaskInput } from '#shared/host';
import { openDatabase } from '../database/open.ts';
import type { CreateSession } from '../sessions/create.ts';
import { createScheduledTasks } from './tasks.ts';

/** The tasks at a time that the test sets, with a store that outlives them. */
function scheduler() {
  const clock = { now: new Date(2026, 8, 23, 9, 0) };
  const core = {
    database: openDatabase(':memory:'),
    dataDir: '',
    now: () => new Date(clock.now),
    notify: () => {},
  };
  const createSession = (() => ({ id: 'session' })) as unknown as CreateSession;
  const start = () => createScheduledTasks(core, createSession).handlers;
  return { clock, start, database: core.database };
}

const daily: ScheduledTaskInput = {
  title: 'Report',
  prompt: 'Write it',
  cadence: 'daily',
  schedule: { hour: 10, minute: 0, weekday: 0 },
};

it('runs a due task once, and leaves out a run that was missed', () => {
  const { clock, start } = scheduler();
  const tasks = start();
  const { id } = tasks['scheduled.create'](daily).task;
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });

  clock.now = new Date(2026, 8, 23, 10, 1);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
  const { runId } = tasks['scheduled.run']({ id, automatic: true });
  expect(() => tasks['scheduled.run']({ id, automatic: true })).toThrow('not due');
  tasks['scheduled.finishRun']({ runId, status: 'completed' });
  expect(tasks['scheduled.listRuns']({})).toMatchObject({
    runs: [{ id: runId, taskId: id, status: 'completed', sessionId: 'session' }],
  });

  clock.now = new Date(2026, 8, 24, 12, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  expect(tasks['scheduled.list']({}).tasks[0]?.nextRunAt).toBe(
    new Date(2026, 8, 25, 10, 0).toISOString(),
  );
});

it('counts the hours of an hourly task anew when the program starts', () => {
  const { clock, start } = scheduler();
  const { id } = start()['scheduled.create']({ ...daily, cadence: 'hourly' }).task;
  clock.now = new Date(2026, 8, 23, 10, 0);
  const tasks = start();
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  clock.now = new Date(2026, 8, 23, 11, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
});

it('runs a task at its next time that was planned while the clock was wrong', () => {
  const { clock, start } = scheduler();
  clock.now = new Date(2027, 8, 23, 9, 0);
  const tasks = start();
  const { id } = tasks['scheduled.create'](daily).task;
  clock.now = new Date(2026, 8, 23, 9, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  clock.now = new Date(2026, 8, 23, 10, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
});

it('runs a daily task once when the clock is put back after its run', () => {
  const { clock, start } = scheduler();
  const tasks = start();
  const { id } = tasks['scheduled.create'](daily).task;
  clock.now = new Date(2026, 8, 23, 10, 0, 5);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
  tasks['scheduled.run']({ id, automatic: true });
  for (const minute of [-2, 0, 1]) {
    clock.now = new Date(2026, 8, 23, 10, minute);
    expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  }
  clock.now = new Date(2026, 8, 24, 10, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
});

it('runs a task at its time by the clock of the place, wherever it was planned', () => {
  const { clock, start, database } = scheduler();
  const { id } = start()['scheduled.create'](daily).task;
  // Ten o'clock six hours further east.
  const elsewhere = new Date(2026, 8, 24, 4, 0);
  database.prepare('UPDATE scheduled_tasks SET next_run_at = ?').run(elsewhere.getTime());
  clock.now = elsewhere;
  const tasks = start();
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  clock.now = new Date(2026, 8, 24, 10, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
});

it('stops and resumes a task, and takes values back', () => {
  const tasks = scheduler().start();
  const { id } = tasks['scheduled.create']({ ...daily, providerId: 'p', modelId: 'm' }).task;
  expect(tasks['scheduled.update']({ id, enabled: false }).task.nextRunAt).toBeUndefined();
  const { task } = tasks['scheduled.update']({ id, enabled: true, providerId: null });
  expect(task).toMatchObject({ ...daily, modelId: 'm', nextRunAt: expect.any(String) });
  expect(task.providerId).toBeUndefined();
  expect(() => tasks['scheduled.update']({ id, schedule: { hour: 24, minute: 0 } })).toThrow(
    /^schedule\.hour/,
  );
});

it('imports the tasks of the old file once, and leaves out what is none', () => {
  const tasks = scheduler().start();
  const old = [{ ...daily, id: 'old' }, { title: 'No prompt' }, null];
  expect(tasks['scheduled.import']({ tasks: old })).toEqual({ imported: 1 });
  expect(tasks['scheduled.import']({ tasks: old })).toEqual({ imported: 0 });
});
