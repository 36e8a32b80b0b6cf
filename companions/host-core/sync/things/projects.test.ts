/*
 * Checks that project ids stay with the right folders through a rollback, a migration, a change of
 * a group's folders and a rename. The cases run the real projects and groups code on SQLite
 * databases in memory, and some change rows by plain SQL to stand for a project being closed or
 * altered elsewhere. Calls to `list` and `idOf` are part of the setup too, as asking is what gives
 * a folder its id.
 */
import SqliteDatabase from 'better-sqlite3';
import { expect, it } from 'vitest';
import { MIGRATIONS } from '../../database/migrations.ts';
import { migrate, openDatabase } from '../../database/open.ts';
import { createProjectGroups } from '../../projects/groups.ts';
import { createProjects } from '../../projects/projects.ts';
import { createProjectIds } from './projects.ts';

it('forgets the projects and ids of a transaction that was taken back', () => {
  const database = openDatabase(':memory:');
  const core = { database, dataDir: '', now: () => new Date(), notify() {} };
  const projects = createProjects(core);
  const ids = createProjectIds(core, { projects, groups: createProjectGroups(core) });
  projects.ensure('/one');
  // Nothing runs yet: `transaction` returns a function, which `toThrow` calls further down.
  const fails = database.transaction(() => {
    projects.ensure('/two');
    // Asking within the transaction also writes an id for `/two`. If this list were remembered, it
    // would outlive the rollback.
    expect(ids.list()).toHaveLength(2);
    throw new Error('the disk is full');
  });
  expect(fails).toThrow();
  const [one, ...others] = ids.list();
  expect(others).toEqual([]);
  // Any changed row raises `total_changes()`, so the remembered list must be read again.
  database.exec("UPDATE projects SET name = 'One'");
  expect(ids.list()).toEqual([{ ...one, name: 'One' }]);
});

it('goes on with the ids that projects had in an older store, also once one is closed', () => {
  const database = new SqliteDatabase(':memory:');
  // Stops just before the step that drops the old table, so that it can still be filled below. The
  // second `migrate` does the rest.
  const step = MIGRATIONS.findIndex((text) => text.includes('DROP TABLE sync_projects'));
  migrate(database, MIGRATIONS.slice(0, step));
  // `/two` is both a project and the first folder of the group, so `group` is the id that remains
  // for it and `single` goes.
  database.exec(`
    INSERT INTO projects (id, key, path, name, opened_at) VALUES
      (1, '/one', '/one', 'One', 1), (2, '/two', '/two', 'Two', 2);
    INSERT INTO project_groups (id, name, opened_at) VALUES ('g', 'Both', 1);
    INSERT INTO project_group_roots VALUES ('/two', 'g', '/two', 0), ('/more', 'g', '/more', 1);
    INSERT INTO sync_projects VALUES ('first', 1, NULL), ('single', 2, NULL), ('group', NULL, 'g');`);
  migrate(database, MIGRATIONS);
  const core = { database, dataDir: '', now: () => new Date(), notify() {} };
  const projects = createProjects(core);
  const ids = createProjectIds(core, { projects, groups: createProjectGroups(core) });
  expect(ids.list().map(({ id, paths }) => [id, ...paths])).toEqual([
    ['first', '/one'],
    ['group', '/two', '/more'],
  ]);
  // `find` looks among open projects alone, while `idOf` also knows the folders of closed ones.
  database.exec('DELETE FROM projects WHERE id = 1');
  expect([ids.find('first'), ids.idOf('/one')]).toEqual([undefined, 'first']);
});

it('knows a project of several folders by the same id when another one becomes the first', () => {
  const core = {
    database: openDatabase(':memory:'),
    dataDir: '',
    now: () => new Date(),
    notify() {},
  };
  const groups = createProjectGroups(core);
  const projects = createProjects(core);
  const ids = createProjectIds(core, { projects, groups });
  for (const path of ['/one', '/two']) projects.ensure(path);
  const [one, two] = ['/one', '/two'].map(ids.idOf);
  const { group } = groups.handlers['project.group.create']({
    name: 'Both',
    folders: ['/one', '/two'],
  });
  expect(ids.list()).toMatchObject([{ id: one, group: group.id }]);
  // The group is recognised by its own id, so its shared id moves from `/one` to `/two`. `/one` is
  // left without one and gets a new one, which is neither of the first two.
  groups.handlers['project.group.update']({ groupId: group.id, name: 'Both', folders: ['/two'] });
  const opened = ids.list().map(({ id, paths }) => [id, ...paths]);
  expect(opened).toEqual([
    [expect.any(String), '/one'],
    [one, '/two'],
  ]);
  expect([one, two]).not.toContain(opened[0]?.[0]);
  expect(ids.folderOf(one ?? '')).toBe('/two');
});

it('gives the id of a closed project to the folder that it has now, and none to a second copy', () => {
  const core = {
    database: openDatabase(':memory:'),
    dataDir: '',
    now: () => new Date(),
    notify() {},
  };
  const projects = createProjects(core);
  const ids = createProjectIds(core, { projects, groups: createProjectGroups(core) });
  for (const path of ['/one', '/two']) projects.ensure(path);
  const [one = '', two = ''] = ['/one', '/two'].map(ids.idOf);
  // Refused, as `one` still belongs to an open project.
  ids.rename(two, one);
  expect(['/one', '/two'].map(ids.idOf)).toEqual([one, two]);
  core.database.exec("DELETE FROM projects WHERE path = '/one'");
  // Now `/one` is closed, so its id may move to `/two`, and `/one` must lose it: an id leads to
  // one folder.
  ids.rename(two, one);
  expect(['/one', '/two'].map(ids.idOf)).toEqual([undefined, one]);
});
