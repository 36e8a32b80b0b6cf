/*
 * Runs the skill requests against a fake host and checks what reaches the host, the dialog, the
 * system shell and the event listeners. The setup builds all of these and hands them back, so that
 * a test can look at the calls afterwards.
 */
import { expect, it, vi } from 'vitest';
import { createMainEvents } from '#main/core';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import { registerSkillsIpc } from './index.ts';

function setUp(paths: string[]) {
  // Only the id 'mine' has a skill; another id gets an answer without one, which is how a lost
  // skill looks.
  const host = createFakeHost({
    'skills.import': { skill: {} as never },
    'skills.read': ({ id }) => (id === 'mine' ? { skill: { path: '/skills/mine.md' } } : {}),
  });
  const { registrar, invoke } = createRequests();
  const events = createMainEvents();
  const told = vi.fn();
  events.plugins.event(told);
  const dialogs = { open: vi.fn(async () => ({ paths })) };
  const system = { showItemInFolder: vi.fn() };
  registerSkillsIpc({
    registrar,
    backends: fakeBackends(() => host),
    events,
    state: { mainWindow: null, updaterLocale: 'de' },
    dialogs,
    system,
    extensions: {
      activeUserSubagentDocuments: async () => [],
      disabledBuiltinSubagents: async () => [],
    },
    currentWorkspacePath: () => null,
  });
  return { host, invoke, told, dialogs, system };
}

// The last column is what the host must be sent. Undefined stands for a closed dialog: no call, no
// event, and an answer that says so.
it.each([
  ['a folder', { sourceKind: 'dir' }, ['/new'], { path: '/new', shape: 'dir' }],
  ['a file for a project', { level: 'project', projectPath: '/p' }, ['/a.md'], { shape: 'file' }],
  ['nothing', {}, [], undefined],
] as const)('imports what the user picks: %s', async (_, request, paths, sent) => {
  const { host, invoke, told, dialogs } = setUp([...paths]);
  // The page adds a path of its own, and the one picked in the dialog has to win.
  const answer = await invoke('skillImport', { ...request, path: '/else' } as typeof request);
  expect(dialogs.open).toHaveBeenCalledOnce();
  expect(host.calls.length).toBe(sent ? 1 : 0);
  if (sent) expect(host.calls[0]?.[1]).toMatchObject({ ...sent, path: paths[0] });
  else expect(answer).toEqual({ canceled: true });
  expect(told).toHaveBeenCalledTimes(sent ? 1 : 0);
});

it('shows the document of a skill in its folder', async () => {
  const { invoke, system } = setUp([]);
  // An id is sent bare here and inside an object below, as both forms are accepted.
  await invoke('skillReveal', 'mine');
  expect(system.showItemInFolder).toHaveBeenCalledWith('/skills/mine.md');
  await expect(invoke('skillReveal', { id: 'lost' })).rejects.toThrow('skill not found');
});
