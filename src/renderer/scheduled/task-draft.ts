import { PERMISSION_MODES, type PermissionMode, type SessionThinkingLevel } from '#shared/chat';
import type { ScheduledTask, ScheduledTaskInput } from '#shared/host';

export type Cadence = ScheduledTask['cadence'];

export interface TaskModel {
  providerId?: string | undefined;
  modelId?: string | undefined;
  thinkingLevel?: SessionThinkingLevel | undefined;
}

/** A task as its form has it. */
export interface TaskDraft {
  title: string;
  prompt: string;
  cadence: Cadence;
  /** "HH:MM". */
  time: string;
  /** Rising, 0 for Monday. */
  weekdays: number[];
  workspacePath: string;
  permissionMode: PermissionMode;
  model: TaskModel;
}

const twoDigits = (number: number) => String(number).padStart(2, '0');

/** The draft that a form begins with. A new task has the defaults of its surroundings. */
export function draftOf(
  task: ScheduledTask | undefined,
  defaults: { workspacePath: string; model: TaskModel },
): TaskDraft {
  const { title = '', prompt = '', cadence = 'manual', schedule, workspacePath } = task ?? {};
  const { providerId, modelId, thinkingLevel } = task ?? defaults.model;
  const hasModel = Boolean(providerId && modelId);
  return {
    title,
    prompt,
    cadence,
    time: `${twoDigits(schedule?.hour ?? 9)}:${twoDigits(schedule?.minute ?? 0)}`,
    weekdays: schedule?.weekdays ?? [schedule?.weekday ?? 0],
    workspacePath: workspacePath ?? defaults.workspacePath,
    permissionMode: PERMISSION_MODES.find((mode) => mode === task?.permissionMode) ?? 'ask',
    model: {
      ...(hasModel && { providerId, modelId }),
      thinkingLevel: thinkingLevel as SessionThinkingLevel | undefined,
    },
  };
}

export function isComplete({ title, prompt, cadence, weekdays }: TaskDraft): boolean {
  return Boolean(title.trim() && prompt.trim()) && (cadence !== 'weekly' || weekdays.length > 0);
}

function scheduleOf({ cadence, time, weekdays }: TaskDraft): ScheduledTask['schedule'] {
  if (cadence === 'manual') return null;
  if (cadence === 'hourly') return { hour: 0, minute: 0, weekday: 0 };
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  const [weekday = 0] = weekdays;
  return { hour, minute, weekday, ...(cadence === 'weekly' && { weekdays }) };
}

/**
 * The request that stores a draft. A task of an older version has neither project nor mode nor
 * model of its own: it gets one only when the user has chosen it (`changed`).
 */
export function taskInput(
  draft: TaskDraft,
  task: ScheduledTask | undefined,
  changed: ReadonlySet<keyof TaskDraft>,
): ScheduledTaskInput {
  const { title, prompt, cadence, workspacePath, permissionMode, model } = draft;
  const { providerId = null, modelId = null, thinkingLevel = null } = model;
  const isNew = !task;
  const sendsModel = isNew || changed.has('model') || Boolean(task.providerId && task.modelId);
  const sendsLevel = changed.has('model') || Boolean(task?.thinkingLevel);
  return {
    title: title.trim(),
    prompt: prompt.trim(),
    cadence,
    schedule: scheduleOf(draft),
    ...(workspacePath &&
      (isNew || task.workspacePath || changed.has('workspacePath')) && { workspacePath }),
    ...((isNew || task.permissionMode || changed.has('permissionMode')) && { permissionMode }),
    ...(sendsModel && { providerId, modelId }),
    ...(sendsLevel && { thinkingLevel }),
  };
}
