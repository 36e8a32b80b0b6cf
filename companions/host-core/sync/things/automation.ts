import type { ScheduledTask } from '#shared/host';
import { type Json, record } from '#shared/values';
import { type ScheduledTasks, taskFields } from '../../scheduled/tasks.ts';
import type { Members } from '../record.ts';
import type { ProjectIds } from './projects.ts';
import { found, type StoredThings } from './things.ts';

const PREFIX = 'task:';

const taskTimes = taskFields.pick({ cadence: true, schedule: true, permissionMode: true });

/** The account's provider is another one on each device, and a model goes with its provider. */
const OWN: ReadonlySet<string> = new Set<keyof ScheduledTask>([
  'id',
  'enabled',
  'nextRunAt',
  'workspacePath',
  'providerId',
  'modelId',
  'thinkingLevel',
]);

/** Tasks that run by themselves. Here or there they run only when somebody switches them on. */
export function automationThings(
  { handlers }: Pick<ScheduledTasks, 'handlers'>,
  ids: ProjectIds,
): StoredThings {
  const idOf = (key: string) => key.slice(PREFIX.length);

  const list = () => handlers['scheduled.list']({}).tasks;
  const taskOf = (key: string) => list().find(({ id }) => id === idOf(key));

  function membersOf(task: ScheduledTask): Members {
    const shared = Object.entries(task).filter(([name]) => !OWN.has(name));
    const project = task.workspacePath && ids.idOf(task.workspacePath);
    return { ...Object.fromEntries(shared), ...(project && { project }) };
  }

  return {
    isStored: true,
    guarded: (wanted, now) => [...new Set([...Object.keys(wanted), ...Object.keys(now ?? {})])],
    label: (_key, { title, prompt, project }) =>
      [title, prompt, project && ids.folderOf(String(project))].filter(Boolean).join('\n'),
    facts(_key, values) {
      const { data: task } = taskTimes.safeParse(values);
      return task ? { task } : {};
    },
    // A task goes on to work in the folder of a project that was closed.
    lacks(_key, { project }) {
      return !project || ids.folderOf(String(project)) ? undefined : { project: String(project) };
    },
    read: () => list().map((task) => [PREFIX + task.id, found(membersOf(task))]),
    look(key) {
      const task = taskOf(key);
      return found(task && membersOf(task));
    },
    write(key, wanted) {
      const id = idOf(key);
      if (!wanted) {
        handlers['scheduled.delete']({ id });
        return;
      }
      const { project, ...fields } = wanted;
      const known = taskOf(key);
      const { providerId = null, modelId = null, thinkingLevel = null } = known ?? {};
      // Others know nothing of a folder that is no project.
      const own = known?.workspacePath;
      const elsewhere = own && !ids.idOf(own) ? own : null;
      const task = {
        ...(record(fields) as Record<string, Json>),
        id,
        providerId,
        modelId,
        thinkingLevel,
        workspacePath: project ? (ids.folderOf(String(project)) ?? null) : elsewhere,
      };
      if (known) handlers['scheduled.update'](task);
      else if (
        handlers['scheduled.import']({ tasks: [{ ...task, enabled: false }] }).imported < 1
      ) {
        throw new Error('the task can’t be read');
      }
    },
  };
}
