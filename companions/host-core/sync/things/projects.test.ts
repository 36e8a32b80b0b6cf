import { expect, it } from 'vitest';
import { openDatabase } from '../../database/open.ts';
import { createProjectGroups } from '../../projects/groups.ts';
import { createProjects } from '../../projects/projects.ts';
import { createProjectIds } from './projects.ts';

it('forgets the projects and ids of a transaction that was taken back', () => {
  const database = openDatabase(':memory:');
  const core = { database, dataDir: '', now: () => new Date(), notify() {} };
  const projects = createProjects(core);
  const ids = createProjectIds(core, { projects, groups: createProjectGroups(core) });
  projects.ensure('/one');
  const fails = database.transaction(() => {
    projects.ensure('/two');
    expect(ids.list()).toHaveLength(2);
    throw new Error('the disk is full');
  });
  expect(fails).toThrow();
  const [one, ...others] = ids.list();
  expect(others).toEqual([]);
  database.exec("UPDATE projects SET name = 'One'");
  expect(ids.list()).toEqual([{ ...one, name: 'One' }]);
});
