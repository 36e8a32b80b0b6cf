/*
 * Checks how folders are grouped into projects: matching by path, the order of the roots, the
 * names plugins get, and what a refresh keeps or forgets. The platform is passed in where path
 * comparison matters, so the Windows and Linux rules can be checked on either system.
 */
import { expect, it, vi } from 'vitest';
import type { HostClient, ProjectGroup } from '#shared/host';
import { createProjectGroups } from './index.ts';

/**
 * The primary path differs from its root in slashes, case and ending, and the roots are listed
 * against their positions, so both comparison and sorting have something to do.
 */
const shop: ProjectGroup = {
  id: 'g1',
  name: 'Shop',
  pinned: false,
  lastOpenedAt: 0,
  primaryPath: 'd:/work/api/',
  roots: [
    { path: 'D:\\Work\\api', name: 'api', position: 1 },
    { path: 'D:\\Work\\web', name: 'web', position: 0 },
  ],
};

it('knows the folders that belong together', () => {
  const groups = createProjectGroups('win32');
  groups.rememberProjectGroups([shop]);
  expect(groups.workspaceRootsFor('D:/Work/API/')).toEqual({
    projectId: 'g1',
    roots: [
      { path: 'D:\\Work\\web', name: 'web', primary: false },
      { path: 'D:\\Work\\api', name: 'api', primary: true },
    ],
  });
  expect(groups.projectFolderPaths('d:/work/web')).toEqual(['D:\\Work\\web', 'D:\\Work\\api']);
  expect(groups.projectFolderPaths('/alone')).toEqual(['/alone']);
  expect(groups.projectFolderPaths(null)).toEqual([]);
});

// Splitting "/home/u/proj/" leaves empty parts at both ends, and the last part that is not empty
// is "proj". "/" has none, so the path itself serves as the name.
it.each([
  ['/home/u/proj/', 'proj'],
  ['C:\\', 'C:'],
  ['/', '/'],
])('plugins know %s as %s', (path, name) => {
  expect(createProjectGroups().pluginWorkspaceInfo(path)).toEqual({ path, name });
});

it('keeps folders apart that differ in letter case where the system does', () => {
  const groups = createProjectGroups('linux');
  const roots = ['/work/App', '/work/api'].map((path, position) => ({ path, name: '', position }));
  groups.rememberProjectGroups([{ ...shop, primaryPath: '/work/App', roots }]);
  expect(groups.projectFolderPaths('/work/App/')).toHaveLength(2);
  expect(groups.projectFolderPaths('/work/app')).toEqual(['/work/app']);
});

it('tells whether a refresh changed anything', async () => {
  const groups = createProjectGroups();
  const call = vi.fn(async (): Promise<unknown> => ({ groups: [shop] }));
  let available = true;
  const host = { isAvailable: () => available, call } as unknown as HostClient;
  expect(await groups.refreshProjectGroups(host)).toBe(true);
  // The same groups come back, and as both states are compared as JSON text, that is no change.
  expect(await groups.refreshProjectGroups(host)).toBe(false);

  available = false;
  expect(await groups.refreshProjectGroups(host)).toBe(false);
  expect(groups.knownProjectGroups()).toEqual([shop]);

  available = true;
  call.mockRejectedValue(new Error('host RPC timeout: project.groups.list'));
  // A failed call forgets the groups, which is itself a change; the next failure goes from nothing
  // to nothing and answers false.
  expect(await groups.refreshProjectGroups(host)).toBe(true);
  expect(groups.knownProjectGroups()).toBeUndefined();
  expect(await groups.refreshProjectGroups(host)).toBe(false);
});
