/*
 * Tries the workspace requests as a page would send them, through the real registration with a
 * fake host-core, fake dialogs and a real temporary folder. It covers branches, changes of the
 * current project, the folder dialog, project groups, and the commands of composer and palette.
 * Tests steer it by changing the host's answers, the desktop object or files on disk, before or
 * between requests.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import type { ShellWindow } from '#platform';
import { CodedError } from '#shared/errors';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { createRequests } from '#test/requests';
import {
  createCommandPalette,
  createComposerCommandService,
  createProjectGroups,
  registerWorkspaceIpc,
} from './index.ts';

let folder: string;
// Each test gets a folder of its own, removed when that test is finished, so files such as ".git"
// do not leak into the next one.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'workspace-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

/**
 * The id serves as the command name in the composer. "review" is also the name of a template in a
 * test below, which is to hide this skill.
 */
const SKILLS = [
  { id: 'draw', name: 'Drawing', description: '' },
  { id: 'review', name: 'Hidden', description: '' },
];
/**
 * Wires everything up anew, so no state passes between tests. The returned mocks show what reached
 * the system, the host and the plugins.
 */
function setUp() {
  const contributions = createContributions();
  const run = vi.fn(async () => {});
  // Both commands share one mock, so its count of calls also shows that the inactive one did not
  // run.
  for (const command of [
    { id: 'notes.open', pluginId: 'notes', title: 'Open notes', run },
    { id: 'other', pluginId: 'elsewhere', title: 'Not here', run },
  ]) {
    contributions.add('commands', {}, command);
  }
  // The name given here is what the palette puts before a plugin's error message.
  contributions.add('plugins', {}, { pluginId: 'notes', name: 'Notes', path: '/notes' });
  const commandSources = {
    contributions,
    pluginActiveInProject: (id: string) => id !== 'elsewhere',
    agentExtensions: {
      allCommands: () => [{ name: 'ship', extensionLabel: 'Shipping', extensionId: 'x' }],
    },
  };
  // The answer for "workspace.get" holds no workspace, as on a first start. The list of groups is
  // there too because creating a group also sets off a refresh.
  const host = createFakeHost({
    'workspace.get': {},
    'workspace.set': ({ path }) => ({ workspace: { path, name: 'name' } }),
    'workspace.clear': { ok: true },
    'projects.list': { projects: [{ path: folder, name: 'known' }] },
    'projects.remove': { removed: true, sessionsRemoved: 2 },
    'project.groups.list': { groups: [] },
    'project.group.create': () => ({ group: {} }),
  });
  // Read at the time of each call through the functions below, so a test can change the project,
  // the window or the chosen folders midway.
  const desktop = {
    current: null as string | null,
    state: { mainWindow: { isDestroyed: false } as ShellWindow | null, updaterLocale: 'en' },
    chosen: [folder],
  };
  const open = vi.fn(async () => ({ paths: desktop.chosen }));
  const openPath = vi.fn(async () => '');
  const showItemInFolder = vi.fn(async (_path: string) => {});
  const { registrar, invoke } = createRequests();
  const backends = fakeBackends(() => host);
  registerWorkspaceIpc({
    registrar,
    backends,
    logger: { app() {} },
    state: desktop.state,
    dialogs: { open, messageBox: async () => 0, save: async () => undefined },
    schemes: { handle() {} },
    ends: { add: () => {} },
    network: { allowInsecureUserEndpointsEnabled: () => false, noteInsecureUserEndpoint() {} },
    sendToRenderer: () => {},
    system: { openPath, showItemInFolder },
    currentWorkspacePath: () => desktop.current,
    setCurrentWorkspacePath: (path) => {
      desktop.current = path;
    },
    groups: createProjectGroups(),
    composer: createComposerCommandService({
      logger: { app: () => {} },
      listSkills: async () => SKILLS,
      ...commandSources,
    }),
    palette: createCommandPalette(commandSources),
    clipboardHistory: { recordText() {}, recordPastedClipboardFiles() {} },
    dataDir: folder,
  });
  return { invoke, host, desktop, open, openPath, showItemInFolder, run };
}

// What follows "refs/heads/" is the branch, slash included, so "feature/x" stays whole. A bare
// commit id gives "detached", and a folder without ".git" gets no branch at all.
it.each([
  ['ref: refs/heads/feature/x\n', 'feature/x'],
  ['0123456789abcdef\n', 'detached'],
  [undefined, undefined],
])('tells the branch of a project whose HEAD is %j', async (head, branch) => {
  if (head) {
    mkdirSync(join(folder, '.git'));
    writeFileSync(join(folder, '.git/HEAD'), head);
  }
  const { invoke, desktop } = setUp();
  const { workspace } = await invoke('projectSet', folder);
  expect(workspace).toEqual({ path: folder, name: 'name', ...(branch && { branch }) });
  expect(desktop.current).toBe(folder);
});

// In such a tree ".git" is a file that points to the real store. Its path is relative here, so it
// must be resolved against the project folder before HEAD can be read.
it('tells the branch of a further work tree', async () => {
  const store = join(folder, 'main/.git/worktrees/further');
  mkdirSync(store, { recursive: true });
  writeFileSync(join(store, 'HEAD'), 'ref: refs/heads/further\n');
  writeFileSync(join(folder, '.git'), 'gitdir: main/.git/worktrees/further\n');
  const { workspace } = await setUp().invoke('projectSet', folder);
  expect(workspace?.branch).toBe('further');
});

it('stays in its project when host-core refuses another', async () => {
  const { invoke, desktop, host } = setUp();
  desktop.current = '/before';
  // Throws before the current path would be changed, which is the order that this test protects.
  host.answers['workspace.set'] = () => {
    throw new Error('no');
  };
  await expect(invoke('projectSet', '/after')).rejects.toThrow('no');
  expect(desktop.current).toBe('/before');
});

it('leaves a project that is removed, and no other', async () => {
  const { invoke, desktop } = setUp();
  desktop.current = folder;
  // The fake host says "removed" for whatever path it gets, so it is the comparison with the
  // current path alone that keeps the project open.
  await invoke('projectRemove', { path: join(folder, 'other') });
  expect(desktop.current).toBe(folder);
  // The slash and the space at the end go away by trimming and resolving, so this still means the
  // current folder.
  expect(await invoke('projectRemove', { path: `${folder}/ ` })).toEqual({
    removed: true,
    sessionsRemoved: 2,
  });
  expect(desktop.current).toBeNull();
});

it('asks for a folder once at a time, for the window that is there', async () => {
  const { invoke, desktop, open } = setUp();
  // Both requests start together. The first one gets the dialog, and the second is told "canceled"
  // instead of opening another.
  const [first, second] = await Promise.all([invoke('projectOpen'), invoke('projectPickFolders')]);
  expect(first).toMatchObject({ workspace: { path: folder }, canceled: false });
  expect(second).toEqual({ folders: [], canceled: true });

  // The window goes away while the dialog is open; the folder chosen there is then dropped.
  open.mockImplementationOnce(async () => {
    desktop.state.mainWindow = null;
    return { paths: [folder] };
  });
  expect(await invoke('projectPickFolders')).toEqual({ folders: [], canceled: true });
  desktop.chosen = [];
  expect(await invoke('projectOpen')).toEqual({ workspace: null, canceled: true });
});

// In turn: a blank name, folders of which none is usable text, and one missing folder beside a
// good one. The last case shows that a single bad folder refuses the whole group.
it.each([
  [' ', ['.'], 'project group name and folders required'],
  ['Shop', [' ', 3], 'project group name and folders required'],
  ['Shop', ['.', 'missing'], 'project group folders must be directories'],
])('makes no project %j of %j', async (name, folders, message) => {
  const { invoke, host } = setUp();
  // Blank text and the number must reach the request as they are; joined to the folder they would
  // become usable paths.
  const paths = folders.map((path) =>
    typeof path === 'string' && path.trim() ? join(folder, path) : path,
  );
  const created = invoke('projectGroupCreate', { name, folders: paths as string[] });
  await expect(created).rejects.toMatchObject({ errorCode: 'INVALID_ARGUMENT', message });
  // The refusal comes before host-core is asked for anything.
  expect(host.calls).toEqual([]);
});

it('makes a project of each folder once, the first one first', async () => {
  const { invoke, host } = setUp();
  mkdirSync(join(folder, 'b'));
  // Resolving takes the slash off the first path, which makes it equal to the third. What remains
  // is "b" and then its parent, in the order given.
  const folders = [`${folder}/b/`, folder, join(folder, 'b')];
  await invoke('projectGroupCreate', { name: ' Shop ', folders });
  // Looks at the first call alone, since the refresh in the background may add another.
  expect(host.calls[0]).toEqual([
    'project.group.create',
    { name: 'Shop', folders: [join(folder, 'b'), folder] },
  ]);
});

it('shows the folders of known projects only', async () => {
  const { invoke, openPath } = setUp();
  // The root is a folder that exists, yet it is not in the host's list, so the system is not asked
  // to open it.
  await expect(invoke('projectOpenFolder', '/')).rejects.toThrow('project not found');
  expect(await invoke('projectOpenFolder', folder)).toEqual({ ok: true, path: folder });
  expect(openPath.mock.calls).toEqual([[folder]]);
});

it('offers the commands of everybody in a project, the first of each name', async () => {
  const prompts = join(folder, '.wexa/prompts');
  mkdirSync(prompts, { recursive: true });
  const review = '---\ndescription: Looks at it\nargument-hint: "[file]"\n---\nReview $1.';
  writeFileSync(join(prompts, 'review.md'), review);
  // Shares its name with a built-in command, which comes earlier and therefore wins.
  writeFileSync(join(prompts, 'new.md'), 'Hidden');
  const { invoke, desktop } = setUp();
  desktop.current = folder;
  const { commands } = await invoke('composerCommands');
  expect(commands.filter(({ name }) => name === 'new')).toMatchObject([{ kind: 'builtin' }]);
  expect(commands.find(({ kind }) => kind === 'template')).toEqual({
    name: 'review',
    kind: 'template',
    title: 'review',
    description: 'Looks at it',
    argumentHint: '[file]',
    source: 'project',
  });
  // Plugins, extensions and skills come last, in this order. The skill "review" is missing because
  // the template of that name was there before it.
  expect(commands.slice(-3)).toEqual([
    { name: 'notes.open', kind: 'plugin', title: 'Open notes', id: 'notes.open' },
    {
      name: 'ship',
      kind: 'extension',
      title: '/ship',
      description: 'Shipping',
      id: 'extension:ship',
    },
    { name: 'draw', kind: 'skill', title: 'Drawing', skillId: 'draw' },
  ]);
});

it('finds the commands of everybody, and runs those of plugins that are active', async () => {
  const { invoke, run } = setUp();
  const found = async (query: string) =>
    (await invoke('commandPaletteSearch', query)).commands.map(({ id }) => id);
  // Written in capitals to show that letter case does not matter in a search.
  expect(await found('PLAN')).toEqual(['builtin.mode.plan']);
  // An empty query finds everything on offer, built-in commands before those of plugins and
  // extensions. The command of the inactive plugin is not among them.
  expect((await found('')).slice(-3)).toEqual([
    'builtin.mode.goal',
    'notes.open',
    'extension:ship',
  ]);
  await invoke('commandPaletteExecute', 'notes.open');
  expect(run).toHaveBeenCalledOnce();
  // A command whose plugin is inactive and one that does not exist fail with different messages.
  await expect(invoke('commandPaletteExecute', 'other')).rejects.toThrow('not available');
  await expect(invoke('commandPaletteExecute', 'none')).rejects.toThrow('not found');
  expect(run).toHaveBeenCalledOnce();
  run.mockRejectedValue(new CodedError('PLUGIN_CALL_FAILED', 'x is not defined (main.js:1)'));
  // The error code passes through unchanged, while the message gains the plugin's name, so the
  // user can tell who failed.
  await expect(invoke('commandPaletteExecute', 'notes.open')).rejects.toMatchObject({
    errorCode: 'PLUGIN_CALL_FAILED',
    message: 'Notes: x is not defined (main.js:1)',
  });
});

it('reads the templates of a project again after a while, and tells what is wrong with them', async () => {
  // Fake timers let the test step over the time for which templates are kept, without waiting for
  // it.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const app = vi.fn();
  const template = { name: 'x', description: '', content: 'X $1', source: 'user' as const };
  const loadTemplates = vi.fn(async () => ({ templates: [template], diagnostics: ['broken'] }));
  const composer = createComposerCommandService({
    logger: { app },
    listSkills: async () => [],
    contributions: createContributions(),
    pluginActiveInProject: () => true,
    agentExtensions: { allCommands: () => [] },
    loadTemplates,
  });
  await composer.buildComposerCommands('/a');
  // Served from what the previous line had loaded: "y" takes the place of "$1" in "X $1". The
  // loader and the log have therefore been used once each.
  expect(await composer.expandTemplate('/a', '/x y')).toMatchObject({ expanded: 'X y' });
  expect(loadTemplates).toHaveBeenCalledOnce();
  expect(app).toHaveBeenCalledOnce();
  // Another project needs a load of its own, the second. Five seconds later the same project is
  // read once more, which makes three.
  await composer.buildComposerCommands('/b');
  await vi.advanceTimersByTimeAsync(5000);
  await composer.buildComposerCommands('/b');
  expect(loadTemplates).toHaveBeenCalledTimes(3);
});

it('says which folder no program of the system shows', async () => {
  const { invoke, showItemInFolder } = setUp();
  const place = join(folder, 'scratch');
  mkdirSync(place);
  writeFileSync(join(place, 'a.ts'), '');
  // Stands for a system that has no program to show folders.
  showItemInFolder.mockRejectedValueOnce(new Error('no file manager'));
  const shown = invoke('fsReveal', { path: join(place, 'a.ts') });
  // The error must contain the path of the folder, so that the user can go there by hand.
  await expect(shown).rejects.toThrow(place);
});
