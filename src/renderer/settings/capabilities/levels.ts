import { useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { projectOptions, useAppStore } from '#renderer/store';
import type { WorkspaceRecord } from '#shared/host';
import { type ActivationScope, GLOBAL_SCOPE, type Place } from '#shared/projects';
import { type Entry, entriesOf } from './use-capability-data.ts';

export type LevelFilter = 'all' | 'global' | 'project';

/** Which level of the user's things is shown, and whose project's they are. */
export function useLevels() {
  const { t } = useTranslator();
  const openPath = useAppStore((state) => state.workspace?.path);
  const [listed, setListed] = useState<readonly WorkspaceRecord[]>([]);
  const [chosen, chooseProject] = useState(openPath);
  const [filter, setFilter] = useState<LevelFilter>('all');
  useEffect(() => {
    let isOver = false;
    api.listProjects().then(
      ({ projects }) => isOver || setListed(projects),
      () => {},
    );
    return () => {
      isOver = true;
    };
  }, []);
  useEffect(() => {
    if (openPath) chooseProject(openPath);
  }, [openPath]);

  const options = projectOptions([openPath], listed);
  const project = options.find(({ path }) => path === chosen) ?? options[0];
  const ofProject = project && ({ level: 'project', projectPath: project.path } as const);
  return {
    filter,
    setFilter,
    options,
    project,
    chooseProject,
    /** Where new things go. Absent while there is no project for them. */
    newPlace: filter === 'project' ? ofProject : ({ level: 'global' } as Place),
    /** Where an entry can be moved to, with the level's name. */
    otherPlace({ place }: Entry<unknown>): { place: Place; name: string } | undefined {
      if (place.level === 'project') {
        return { place: { level: 'global' }, name: t('settings.globalLevel') };
      }
      return (
        project &&
        ofProject && { place: ofProject, name: `${t('settings.projectLevel')} · ${project.name}` }
      );
    },
  };
}

export type Levels = ReturnType<typeof useLevels>;

/** Where a new thing that is kept there is active. */
export const scopeIn = ({ level, projectPath }: Place): ActivationScope =>
  level === 'project' && projectPath ? { mode: 'projects', projects: [projectPath] } : GLOBAL_SCOPE;

/** What there is for all projects, and what lies in the given one. */
export async function loadLevels<Item extends { id: string; enabled?: unknown }>(
  projectPath: string | undefined,
  list: (place: Place) => Promise<readonly Item[]>,
): Promise<Entry<Item>[]> {
  const places: Place[] = [{ level: 'global' }];
  if (projectPath !== undefined) places.push({ level: 'project', projectPath });
  const lists = await Promise.all(places.map(async (place) => entriesOf(await list(place), place)));
  return lists.flat();
}
