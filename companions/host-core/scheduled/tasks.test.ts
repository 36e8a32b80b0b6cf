/*
 * Plays the scheduler through its handlers, with an in-memory database and a clock that each test
 * sets by hand. A test creates a task, moves the clock, asks which tasks are due, and then runs,
 * finishes or refuses them. Calling start again gives new handlers over the same database, as a
 * restart of the program would. Some tests write to the tables directly to reach states that these
 * handlers alone do not bring about.
 */
import { randomUUID } from 'node:crypto';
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
    // Reads the clock at each call and gives a copy, so a test can replace the time after the
    // handlers were made.
    now: () => new Date(clock.now),
    notify: () => {},
  };
  const insertSession = core.database.prepare(`
    INSERT INTO sessions
      (id, title, mode, permission_mode, planning_state, source, created_at, updated_at)
    VALUES (?, '', 'agent', 'auto', 'inactive', 'desktop', '', '')`);
  // Stands in for the real creation of a session: it adds a bare row and returns only the id,
  // hence the cast.
  const createSession = (() => {
    const id = randomUUID();
    insertSession.run(id);
    return { id };
  }) as unknown as CreateSession;
  const start = () => createScheduledTasks(core, createSession).handlers;
  return { clock, start, database: core.database };
}

/**
 * The weekday has no say in a daily task, which is due at 10:00 every day.
 */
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

  // One minute late is still in time for the run of 10:00.
  clock.now = new Date(2026, 8, 23, 10, 1);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
  const { runId, sessionId } = tasks['scheduled.run']({ id, automatic: true });
  // Starting the run has used up this due time, so a second automatic run is turned down.
  expect(() => tasks['scheduled.run']({ id, automatic: true })).toThrow('not due');
  tasks['scheduled.finishRun']({ runId, status: 'completed' });
  expect(tasks['scheduled.listRuns']({})).toMatchObject({
    runs: [{ id: runId, taskId: id, status: 'completed', sessionId }],
  });

  // Two hours after the next day's 10:00, that run counts as missed and the plan goes on to the
  // day after.
  clock.now = new Date(2026, 8, 24, 12, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  expect(tasks['scheduled.list']({}).tasks[0]?.nextRunAt).toBe(
    new Date(2026, 8, 25, 10, 0).toISOString(),
  );
});

it('counts the hours of an hourly task anew when the program starts', () => {
  const { clock, start } = scheduler();
  const { id } = start()['scheduled.create']({ ...daily, cadence: 'hourly' }).task;
  // Created at 9:00, the task would be due now. The new start counts one hour from 10:00 instead,
  // which gives 11:00.
  clock.now = new Date(2026, 8, 23, 10, 0);
  const tasks = start();
  expect(tasks['scheduled.due']({})).toEqual({ ids: [] });
  clock.now = new Date(2026, 8, 23, 11, 0);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
});

it('runs a task at its next time that was planned while the clock was wrong', () => {
  const { clock, start } = scheduler();
  // The task is planned with a clock that is a year ahead. Once the clock is right, that plan must
  // not hold the task back for a year.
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
  // Five seconds past the hour, so that the clock can then go back to before the run and also
  // before its due time.
  clock.now = new Date(2026, 8, 23, 10, 0, 5);
  expect(tasks['scheduled.due']({})).toEqual({ ids: [id] });
  const { runId } = tasks['scheduled.run']({ id, automatic: true });
  tasks['scheduled.finishRun']({ runId, status: 'completed' });
  // Minute -2 rolls over to 9:58. From there the clock passes 10:00 a second time, and the task
  // must not run again that day.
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
  // Puts in the moment that a plan made further east would have stored, in milliseconds. After the
  // new start, the task must wait for 10:00 by the local clock and not run at 4:00.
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
  // A stopped task has no next run.
  expect(tasks['scheduled.update']({ id, enabled: false }).task.nextRunAt).toBeUndefined();
  // Null takes the provider back, while the model, which is not mentioned, stays.
  const { task } = tasks['scheduled.update']({ id, enabled: true, providerId: null });
  expect(task).toMatchObject({ ...daily, modelId: 'm', nextRunAt: expect.any(String) });
  expect(task.providerId).toBeUndefined();
  // Hours end at 23, and the message has to begin with the path of the wrong value.
  expect(() => tasks['scheduled.update']({ id, schedule: { hour: 24, minute: 0 } })).toThrow(
    /^schedule\.hour/,
  );
});

it('imports the tasks of the old file once, and leaves out what is none', () => {
  const tasks = scheduler().start();
  // Only the first entry is a whole task; the others lack a prompt or are no object. The second
  // import finds nothing new.
  const old = [{ ...daily, id: 'old' }, { title: 'No prompt' }, null];
  expect(tasks['scheduled.import']({ tasks: old })).toEqual({ imported: 1 });
  expect(tasks['scheduled.import']({ tasks: old })).toEqual({ imported: 0 });
});

it('begins no task anew while its last run works or waits for the user, and says so', () => {
  const { clock, start, database } = scheduler();
  const tasks = start();
  const { id } = tasks['scheduled.create']({ ...daily, cadence: 'hourly' }).task;
  // Moves the clock to ten seconds past the given hour before it asks, so each call is also a step
  // forward in time.
  const isDue = (hour: number) => {
    clock.now = new Date(2026, 8, 23, hour, 0, 10);
    return tasks['scheduled.due']({}).ids.length > 0;
  };
  expect(isDue(10)).toBe(true);
  const { runId, sessionId } = tasks['scheduled.run']({ id, automatic: true });
  // Turns and proposals refer to a session by its number, not by the id that the handler returned.
  const { number } = database.prepare('SELECT number FROM sessions').get() as { number: number };
  database
    .prepare(`INSERT INTO turns (id, session, provider_id, model_id, status, started_at)
      VALUES ('turn', ?, '', '', 'running', '')`)
    .run(number);
  // The running turn holds the task back, and the next try is one hour from this question, at
  // 12:00:10.
  expect(isDue(11)).toBe(false);
  expect(tasks['scheduled.list']({}).tasks[0]?.nextRunAt).toBe(
    new Date(2026, 8, 23, 12, 0, 10).toISOString(),
  );

  // The turn ends with a plan, and so does the run.
  database.prepare(`UPDATE turns SET status = 'completed'`).run();
  tasks['scheduled.finishRun']({ runId, status: 'completed' });
  // The run is finished by now, but a plan that waits for the user's answer still keeps the task
  // from starting anew.
  database
    .prepare(`INSERT INTO proposals (id, session, turn_id, tool_call_id, kind, status, title,
        question, plan, artifact, version, created_at, updated_at)
      VALUES ('plan', ?, 'turn', '', 'plan', 'pending', '', '', '', '', 1, '', '')`)
    .run(number);
  expect(isDue(12)).toBe(false);
  // The tries at 11 and 12 are both listed as errors, ahead of the older run that did take place.
  const left = { status: 'error', errorCode: 'LAST_RUN_OPEN' };
  expect(tasks['scheduled.listRuns']({}).runs).toMatchObject([left, left, { id: runId }]);
  // With its session gone, the last run has nothing open any more, so the task is due again.
  database.prepare('DELETE FROM sessions WHERE id = ?').run(sessionId);
  expect(isDue(13)).toBe(true);
});

it('lists a run that could not begin, once it counts as missed', () => {
  const { clock, start } = scheduler();
  const tasks = start();
  const { id } = tasks['scheduled.create'](daily).task;
  // A refused task stays due for a while: it is offered at 10:00 and again at 10:04.
  for (const minute of [0, 4]) {
    clock.now = new Date(2026, 8, 23, 10, minute);
    expect(tasks['scheduled.due']({}).ids).toEqual([id]);
    tasks['scheduled.refused']({ id, errorCode: 'auth_required' });
  }
  // As long as another try may succeed, the refusals are not listed.
  expect(tasks['scheduled.listRuns']({}).runs).toEqual([]);
  // Six minutes late is too late, and asking what is due now turns both refusals into one listed
  // run. It carries the time 10:00, not that of a later try.
  clock.now = new Date(2026, 8, 23, 10, 6);
  expect(tasks['scheduled.due']({}).ids).toEqual([]);
  const { runs } = tasks['scheduled.listRuns']({});
  expect(runs).toMatchObject([
    {
      taskId: id,
      status: 'error',
      errorCode: 'auth_required',
      startedAt: new Date(2026, 8, 23, 10, 0).toISOString(),
    },
  ]);
  // No session was ever created for this run.
  expect(runs[0]?.sessionId).toBeUndefined();
});
