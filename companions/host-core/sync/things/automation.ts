import { type Json, record } from '#shared/values';
import type { ScheduledTasks } from '../../scheduled/tasks.ts';
import type { Members } from '../record.ts';
import type { ProjectIds } from './projects.ts';
import type { StoredThings } from './things.ts';

const PREFIX = 'task:';

/** Tasks that run by themselves. Here or there they run only when somebody switches them on. */
export function automationThings(
  { handlers }: Pick<ScheduledTasks, 'handlers'>,
  ids: ProjectIds,
): StoredThings {
  const idOf = (key: string) => key.slice(PREFIX.length);

  function read(): Map<string, Members> {
    const { tasks } = handlers['scheduled.list']({});
    return new Map(
      tasks.map((task): [string, Members] => {
        const { id, enabled: _, nextRunAt: __, workspacePath, ...fields } = task;
        const project = workspacePath && ids.idOf(workspacePath);
        return [PREFIX + id, { ...(fields as Members), ...(project && { project }) }];
      }),
    );
  }

  return {
    isStored: true,
    guarded: (wanted, now) => [...new Set([...Object.keys(wanted), ...Object.keys(now ?? {})])],
    label: (_key, { title, prompt, ...others }) =>
      [title, prompt, JSON.stringify(others)].filter(Boolean).join('\n'),
    missing(_key, { project }) {
      return !project || ids.find(String(project)) ? undefined : { project: String(project) };
    },
    read,
    find: (key) => read().get(key),
    write(key, wanted) {
      const id = idOf(key);
      if (!wanted) {
        handlers['scheduled.delete']({ id });
        return;
      }
      const { project, ...fields } = wanted;
      const task = {
        ...(record(fields) as Record<string, Json>),
        id,
        workspacePath: project ? (ids.find(String(project))?.paths[0] ?? null) : null,
      };
      const isKnown = read().has(key);
      if (isKnown) handlers['scheduled.update'](task);
      else if (
        handlers['scheduled.import']({ tasks: [{ ...task, enabled: false }] }).imported < 1
      ) {
        throw new Error('the task can’t be read');
      }
    },
  };
}
