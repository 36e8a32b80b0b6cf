import type {
  ScheduledLaunch,
  ScheduledRun,
  ScheduledTask,
  ScheduledTaskInput,
} from '#shared/host';

/** Prompts that are sent by themselves at their time, while the application runs. */
export interface ScheduledRequests {
  scheduledList(): { tasks: ScheduledTask[] };
  scheduledCreate(task: ScheduledTaskInput): { task: ScheduledTask };
  scheduledUpdate(change: { id: string } & ScheduledTaskInput): { task: ScheduledTask };
  scheduledDelete(id: string): { ok: boolean };
  /** Opens a run without sending its prompt. */
  scheduledRun(id: string): ScheduledLaunch;
  /** Opens a run and sends its prompt. `automatic` is for a task whose time has come. */
  scheduledExecute(id: string, automatic?: boolean): ScheduledLaunch;
  /** The last hundred, newest first. */
  scheduledListRuns(): { runs: ScheduledRun[] };
}
