/*
 * Keeps scheduled tasks and their runs in the database and answers the requests that drive them. A
 * caller asks which tasks are due, starts one with an automatic run, which moves the plan on and
 * creates a session, and later reports how that run ended. A start that was refused is reported
 * too: the reason waits in memory until the time counts as missed, and then becomes a listed run
 * with an error. Saving a task plans its next time anew from the present. Plan times are epoch
 * milliseconds, while the times of runs are ISO text.
 */
import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { HostMethods, ScheduledRun, ScheduledTask } from '#shared/host';
import type { Core } from '../core.ts';
import { leftRunning } from '../database/left-running.ts';
import { present } from '../database/rows.ts';
import { folderKey } from '../projects/paths.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import {
  filledText,
  id,
  limit,
  optionalText,
  permissionMode,
  thinkingLevel,
} from '../server/params.ts';
import type { CreateSession } from '../sessions/create.ts';
import { nextRun } from './next-run.ts';

export interface ScheduledTasks {
  /** Ends the runs that a stopped program left behind. */
  interruptLeft(): void;
  /** Switches off the tasks that work in a folder. */
  pauseIn(path: string): void;
  handlers: StoreHandlers<Extract<keyof HostMethods, `scheduled.${string}`>>;
}

interface TaskRow {
  id: string;
  /**
   * JSON text of the task's fields. The enabled flag is kept out of it, in its own column.
   */
  fields: string;
  enabled: number;
  nextRunAt: number | null;
}

interface RunRow {
  id: string;
  taskId: string;
  sessionId: string | null;
  status: ScheduledRun['status'];
  errorCode: string | null;
  startedAt: string;
  finishedAt: string | null;
}

/** A run that is later than this was missed, and is left out. */
const LATE_MS = 5 * 60_000;
/** A run that lies ahead by no more than this has been: the clock was put back since. */
const CLOCK_CORRECTION_MS = 60 * 60_000;

export const taskFields = z.object({
  title: filledText,
  prompt: filledText,
  cadence: z.enum(['manual', 'hourly', 'daily', 'weekly']).default('manual'),
  schedule: z
    .object({
      hour: z.number().int().min(0).max(23),
      minute: z.number().int().min(0).max(59),
      weekday: z.number().int().min(0).max(6).default(0),
      weekdays: z.array(z.number().int().min(0).max(6)).min(1).optional(),
    })
    .nullable()
    .default(null),
  workspacePath: optionalText,
  permissionMode: permissionMode.nullish(),
  providerId: optionalText,
  modelId: optionalText,
  thinkingLevel: thinkingLevel.nullish(),
});
type TaskFields = z.output<typeof taskFields>;

const withEnabled = taskFields.extend({ enabled: z.boolean().default(true) });

export function createScheduledTasks(
  { database, now }: Core,
  createSession: CreateSession,
): ScheduledTasks {
  const select = 'SELECT id, fields, enabled, next_run_at AS nextRunAt FROM scheduled_tasks';
  const all = database.prepare<[], TaskRow>(`${select} ORDER BY created_at, id`);
  const byId = database.prepare<[string], TaskRow>(`${select} WHERE id = ?`);
  // Switched-off tasks and those without a next time are left out; the one that is due first comes
  // first.
  const planned = database.prepare<[], TaskRow>(
    `${select} WHERE enabled AND next_run_at IS NOT NULL ORDER BY next_run_at, id`,
  );
  // created_at is not among the updated columns, so a changed task keeps its place in the list.
  const put = database.prepare(`
    INSERT INTO scheduled_tasks (id, fields, enabled, next_run_at, created_at)
    VALUES (@id, @fields, @enabled, @nextRunAt, @createdAt)
    ON CONFLICT DO UPDATE SET fields = excluded.fields, enabled = excluded.enabled,
      next_run_at = excluded.next_run_at`);
  const plan = database.prepare<[number | null, string]>(
    'UPDATE scheduled_tasks SET next_run_at = ? WHERE id = ?',
  );
  const remove = database.prepare<[string]>('DELETE FROM scheduled_tasks WHERE id = ?');
  const open = database.prepare(`
    INSERT INTO scheduled_runs (id, task_id, session_id, status, started_at)
    VALUES (@id, @taskId, @sessionId, 'running', @startedAt)`);
  const noteRefusal = database.prepare(`
    INSERT INTO scheduled_runs (id, task_id, session_id, status, error_code, started_at, finished_at)
    VALUES (@id, @taskId, '', 'error', @errorCode, @startedAt, @finishedAt)`);
  /**
   * Whether an earlier run still works or waits for the user, also with a plan, which ends its turn.
   * One that has just begun may have no turn yet.
   */
  const isUnderWay = database
    .prepare<[string, string], number>(`
      SELECT 1 FROM scheduled_runs r JOIN sessions s ON s.id = r.session_id
      WHERE r.task_id = ? AND (
        r.status = 'running' AND (r.started_at > ?
          OR EXISTS (SELECT 1 FROM turns WHERE session = s.number AND status = 'running'))
        OR EXISTS (SELECT 1 FROM proposals WHERE session = s.number
          AND (status = 'pending' OR execution_state IN ('queued', 'running'))))
      LIMIT 1`)
    .pluck();
  const finish = database.prepare<[string, string | null, string, string]>(
    'UPDATE scheduled_runs SET status = ?, error_code = ?, finished_at = ? WHERE id = ?',
  );
  /** The error of a run's latest turn, also when the agent came to its end. */
  const faultOf = database
    .prepare<[string], string | null>(`
      SELECT t.error_code FROM scheduled_runs r JOIN sessions s ON s.id = r.session_id
        JOIN turns t ON t.session = s.number
      WHERE r.id = ? ORDER BY t.started_at DESC LIMIT 1`)
    .pluck();
  const lastRun = database
    .prepare<[string], string | null>(
      'SELECT max(started_at) FROM scheduled_runs WHERE task_id = ?',
    )
    .pluck();
  // Read once, while this object is made, and not when interruptLeft is called: runs that begin in
  // between are not in the list and so are not ended by it.
  const left = JSON.stringify(leftRunning(database, 'scheduled_runs'));
  // A run on the list is still spared while its session has a running turn.
  const interrupt = database.prepare<[string, string]>(`
    UPDATE scheduled_runs SET status = 'aborted', error_code = 'TURN_INTERRUPTED', finished_at = ?
    WHERE status = 'running' AND id IN (SELECT value FROM json_each(?))
      AND session_id NOT IN (
        SELECT s.id FROM turns t JOIN sessions s ON s.number = t.session WHERE t.status = 'running')`);
  const runs = database.prepare<[number], RunRow>(`
    SELECT id, task_id AS taskId, nullif(session_id, '') AS sessionId, status, error_code AS errorCode,
      started_at AS startedAt, finished_at AS finishedAt
    FROM scheduled_runs ORDER BY number DESC LIMIT ?`);

  const get = (id: string): TaskRow => {
    const task = byId.get(id);
    if (task) return task;
    throw new CodedError('NOT_FOUND', `scheduled task ${id} is unknown`);
  };
  const fieldsOf = ({ fields }: TaskRow): TaskFields => JSON.parse(fields);
  const record = (row: TaskRow): ScheduledTask => {
    const { schedule, ...fields } = fieldsOf(row);
    return {
      ...present(fields),
      schedule,
      id: row.id,
      enabled: row.enabled === 1,
      ...(row.nextRunAt !== null && { nextRunAt: new Date(row.nextRunAt).toISOString() }),
    };
  };
  // Null when the task is switched off or its schedule yields no further time, which keeps the
  // task out of the planned ones.
  const nextTime = (fields: TaskFields, enabled: boolean, after = now()) =>
    (enabled ? nextRun(fields, after)?.getTime() : undefined) ?? null;

  // Serves both new and changed tasks. The next time is reckoned from now whatever was changed, so
  // even a new title replaces the stored plan.
  function save(id: string, { enabled, ...fields }: z.output<typeof withEnabled>): ScheduledTask {
    put.run({
      id,
      fields: JSON.stringify(fields),
      enabled: Number(enabled),
      nextRunAt: nextTime(fields, enabled),
      createdAt: now().toISOString(),
    });
    return record(get(id));
  }

  /** Why a run that is due has not begun, by its task. It is tried until it counts as missed. */
  const refusals = new Map<string, string>();

  /** The hours of an hourly task begin anew with the program. */
  const hourly = new Set(
    all.all().flatMap((task) => (fieldsOf(task).cadence === 'hourly' ? task.id : [])),
  );

  /** From when on a task is to run again: it does not run twice because the clock was put back. */
  function ranUntil(id: string, time: number): Date {
    // Without an earlier run this is NaN, the comparison below is false, and the given time is
    // used.
    const last = Date.parse(lastRun.get(id) ?? '');
    // If the last run began at 10:30 and the clock now says 10:10, the result is 10:30, so a 10:30
    // schedule is not met a second time. A last run three hours ahead is over the one-hour bound
    // and is ignored.
    return new Date(last > time && last - time <= CLOCK_CORRECTION_MS ? last : time);
  }

  /** Lists a run that was tried in vain: nobody may have been there to see it. */
  function listRefusal(taskId: string, dueAt: number): void {
    const errorCode = refusals.get(taskId);
    // Deleting tells whether a reason was noted. Without one nothing is listed, and a noted reason
    // is listed once.
    if (!refusals.delete(taskId)) return;
    const startedAt = new Date(dueAt).toISOString();
    noteRefusal.run({
      id: randomUUID(),
      taskId,
      errorCode,
      startedAt,
      finishedAt: now().toISOString(),
    });
  }

  /**
   * When the task is to run. A time that was missed is left out. So is one that the schedule does not
   * name, as it was planned in another time zone, and one that is further off than the next, as it was
   * planned while the clock was wrong.
   */
  function timeOf(task: TaskRow, time: number): number {
    const stored = task.nextRunAt ?? 0;
    const fields = fieldsOf(task);
    const next = nextTime(fields, true, ranUntil(task.id, time)) ?? stored;
    // Asking from one millisecond before the stored time must give that same time back, or the
    // schedule does not fall on it. Hourly tasks are exempt from this test.
    const isNamed =
      fields.cadence === 'hourly' || nextTime(fields, true, new Date(stored - 1)) === stored;
    // A time of 09:00 still counts at 09:04, but at 09:06 it is more than five minutes late and
    // gives way to the next one.
    const isStale = hourly.has(task.id) || time - stored > LATE_MS || stored > next || !isNamed;
    if (!isStale) return stored;
    // The new time is stored before any noted refusal is listed under the old one.
    plan.run(next, task.id);
    listRefusal(task.id, stored);
    return next;
  }

  return {
    interruptLeft: () => interrupt.run(now().toISOString(), left),
    pauseIn(path) {
      const key = folderKey(path);
      for (const row of all.all()) {
        const { workspacePath, ...fields } = fieldsOf(row);
        // Both paths go through folderKey, so they are compared in the same form.
        if (row.enabled === 0 || !workspacePath || folderKey(workspacePath) !== key) continue;
        // Saving with enabled false also clears the next time.
        save(row.id, { ...fields, workspacePath, enabled: false });
      }
    },
    handlers: {
      'scheduled.list': () => ({ tasks: all.all().map(record) }),
      'scheduled.create': accept(withEnabled, (task) => ({ task: save(randomUUID(), task) })),
      'scheduled.update': accept(z.looseObject({ id }), ({ id, ...changes }) => {
        // An unknown id ends here with NOT_FOUND, so an update cannot create a task.
        const row = get(id);
        // Later spreads win: what the request does not name keeps its stored value. Taking enabled
        // from the row matters, as the schema's default would otherwise switch a paused task on
        // again.
        const merged = { ...fieldsOf(row), enabled: row.enabled === 1, ...changes };
        return { task: accept(withEnabled, (task) => save(id, task))(merged) };
      }),
      'scheduled.delete': accept(z.object({ id }), ({ id }) => ({
        ok: remove.run(id).changes > 0,
      })),

      'scheduled.due': () => {
        const time = now().getTime();
        const lately = new Date(time - LATE_MS).toISOString();
        // This filter also writes: timeOf stores a new plan for times that are stale. One reading
        // of the clock serves all tasks.
        const due = planned.all().filter((task) => timeOf(task, time) <= time);
        // Cleared after the planned tasks were looked at, so the fresh start of hourly tasks
        // happens in the first call alone. Cleared earlier, their old times would count.
        hourly.clear();
        const ready = due.filter((task) => {
          if (!isUnderWay.get(task.id, lately)) return true;
          // An open earlier run costs the task this time: the refusal is listed at once and the
          // plan moves on, whereas other refusals leave the task due and it is offered again.
          refusals.set(task.id, 'LAST_RUN_OPEN');
          listRefusal(task.id, task.nextRunAt ?? time);
          plan.run(nextTime(fieldsOf(task), true), task.id);
          return false;
        });
        // Handing out an id does not change the plan. The task stays due until an automatic run
        // moves it on or its time counts as missed.
        return { ids: ready.map(({ id }) => id) };
      },
      'scheduled.refused': accept(z.object({ id, errorCode: filledText }), ({ id, errorCode }) => {
        // Replaces an earlier reason for the same task. It is held in memory and listed once the
        // time is given up.
        refusals.set(get(id).id, errorCode);
        return { ok: true };
      }),
      'scheduled.run': accept(
        z.object({ id, automatic: z.boolean().default(false) }),
        ({ id, automatic }) => {
          const row = get(id);
          const fields = fieldsOf(row);
          if (automatic) {
            // Checked again, since the task may have been changed, switched off or started after
            // its id was handed out. A task without a next time counts as infinitely far off.
            if (row.enabled === 0 || (row.nextRunAt ?? Infinity) > now().getTime()) {
              throw new CodedError('CONFLICT', 'the task is not due');
            }
            // Moving the plan before the session is created makes a second automatic request for
            // the same time end in CONFLICT. A run started by hand leaves the plan as it is.
            plan.run(nextTime(fields, true), id);
            refusals.delete(id);
          }
          const session = createSession({
            title: fields.title,
            mode: 'agent',
            permissionMode: fields.permissionMode ?? undefined,
            projectPath: fields.workspacePath,
            providerId: fields.providerId,
            modelId: fields.modelId,
            thinkingLevel: fields.thinkingLevel ?? undefined,
          });
          const runId = randomUUID();
          // The run is tied to its session here; isUnderWay and faultOf find its turns through
          // that id.
          open.run({
            id: runId,
            taskId: id,
            sessionId: session.id,
            startedAt: now().toISOString(),
          });
          return { sessionId: session.id, runId, prompt: fields.prompt };
        },
      ),
      'scheduled.finishRun': accept(
        z.object({
          runId: id,
          status: z.enum(['completed', 'aborted', 'error']),
          errorCode: optionalText,
        }),
        ({ runId, status, errorCode }) => {
          // A run reported as completed whose latest turn has an error code is stored as aborted
          // with that code. Other reports keep their status and their own code.
          const fault = status === 'completed' ? faultOf.get(runId) : undefined;
          const end = fault ? 'aborted' : status;
          const code = fault ?? errorCode ?? null;
          const { changes } = finish.run(end, code, now().toISOString(), runId);
          return { ok: changes > 0 };
        },
      ),
      'scheduled.listRuns': accept(z.object({ limit: limit.default(100) }), ({ limit }) => ({
        runs: runs.all(limit).map(present),
      })),

      'scheduled.import': accept(z.object({ tasks: z.array(z.unknown()) }), ({ tasks }) => {
        let imported = 0;
        for (const task of tasks) {
          // Read apart from the other fields: an entry without a usable id can still be imported,
          // under a new one.
          const known = z.object({ id }).safeParse(task).data?.id;
          const read = withEnabled.safeParse(task);
          // Entries that do not fit the schema are passed over without failing the rest. A stored
          // task is not overwritten, and of two entries with the same id the first wins.
          if (!read.success || (known && byId.get(known))) continue;
          save(known ?? randomUUID(), read.data);
          imported += 1;
        }
        return { imported };
      }),
    },
  };
}
