/*
 * Drives the project and session actions of the renderer's store through a page made by
 * createPage, and checks the state, the requests to the bridge and the kept preferences. Each test
 * starts with empty local storage, held in a map that keptPreferences reads back. Many tests begin
 * with openProjects, which leaves "/b" active and "/a/" before it. A test may replace handlers in
 * page.script halfway, so the order counts: setup runs on the earlier handlers, the call under
 * test on the new ones. Where timing matters, a signal or a short timeout holds an answer back
 * while the user goes on.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { WorkspaceRecord } from '#shared/host';
import { createPage, message, session, signal } from '#test/page-store';
import type { Script } from '#test/window-bridge';

let stored: Map<string, string>;

beforeEach(() => {
  stored = new Map();
  vi.stubGlobal('localStorage', {
    // Real storage answers null for a key that it lacks, where a Map answers undefined. Only these
    // two methods exist, so code that calls another one, such as removeItem, fails in these tests.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

/**
 * Parsed anew at each call, so it shows what is kept at that moment. With nothing stored it gives
 * an empty object, and a test then fails on the missing fields instead of on JSON.parse.
 */
const keptPreferences = () =>
  JSON.parse(stored.get('wexa.desktop.sidebarPreferences') ?? '{}') as Record<string, unknown>;

/**
 * The name "g" differs on purpose from the names that tests ask for: where a test expects "Mine",
 * that can't have come from this answer.
 */
const group = (primaryPath: string) => ({ group: { id: 'g', name: 'g', primaryPath } as never });

/** A page on which "/a" and then "/b" were opened. */
async function openProjects(script: Script = {}) {
  const page = createPage(script);
  // The trailing slash is kept in the list as "/a/", while later calls say "/a". That is how the
  // tests below notice a comparison of paths that takes the spelling literally.
  await page.state().activateProject('/a/');
  await page.state().activateProject('/b');
  return page;
}

describe('projects', () => {
  it('stand in the order in which they were opened, each once', async () => {
    const page = await openProjects();
    // A backslash and an "a", which counts as the same folder as "/a/". The older entry goes, and
    // the new spelling is put last: "/a/", "/b" becomes "/b", "\a".
    await page.state().openProjectPath('\\a');
    expect(page.state().openProjectPaths).toEqual(['/b', '\\a']);
    expect(page.state()).toMatchObject({ activeProjectPath: '\\a', workspace: { path: '\\a' } });
    expect(keptPreferences()).toMatchObject({ openProjectPaths: ['/b', '\\a'] });
  });

  it('give way to the one before when they close, and the last to none', async () => {
    const page = await openProjects();
    await page.state().closeProject('/b/');
    expect(page.state()).toMatchObject({ activeProjectPath: '/a/', openProjectPaths: ['/a/'] });
    await page.state().closeProject('/a');
    expect(page.state()).toMatchObject({ workspace: null, openProjects: [] });
    // One request over both closings: falling back to "/a/" must not clear the project in the main
    // process, only closing the last one does.
    expect(page.sent('projectClear')).toHaveLength(1);
  });

  it('leave one that was put away where it is when they are closed', async () => {
    const page = await openProjects();
    // Archived projects are no candidates to fall back on. Without this line, closing "/b" would
    // bring up "/a/", as in the test before.
    page.state().archiveProject('/a');
    await page.state().closeProject('/b');
    expect(page.state().workspace).toBeNull();
  });

  it('can be closed though the one before is gone from the disk', async () => {
    const page = await openProjects();
    // Replaced only now, since openProjects itself needs projectSet to succeed. From here on,
    // falling back to "/a/" fails.
    page.script.projectSet = () => {
      throw new Error('No such folder');
    };
    await page.state().closeProject('/b');
    // The failure is not passed on to the caller. "/b" is closed all the same, and "/a/" stays in
    // the list although it could not be activated.
    expect(page.state()).toMatchObject({ workspace: null, openProjectPaths: ['/a/'] });
  });

  it('come into the list when they were cloned while somebody has gone on elsewhere', async () => {
    const clone = signal();
    const page = await openProjects({
      projectClone: async () => {
        await clone.told;
        const workspace = { path: '/cloned', name: 'cloned' } as WorkspaceRecord;
        return { workspace, canceled: false };
      },
    });
    // Not awaited: the clone hangs on its signal until tell is called, so the activation of "/a"
    // falls in between.
    const cloning = page.state().cloneProject('https://git.example/cloned');
    await page.state().activateProject('/a');
    clone.tell();
    // Null means that the cloned project did not become the active one. It must still be listed,
    // or the user would not find what was cloned.
    expect(await cloning).toBeNull();
    expect(page.state()).toMatchObject({ activeProjectPath: '/a' });
    expect(page.state().openProjectPaths).toContain('/cloned');
  });

  it('begin with an empty draft, but leave a session that brings them along on screen', async () => {
    const page = await openProjects();
    await page.list(session('s', { projectPath: '/a' }));
    // Selecting the session switches from "/b" to its own project without emptying the chat.
    // Activating a project directly, as below, does drop the session.
    await page.state().selectSession('s');
    expect(page.state()).toMatchObject({ activeProjectPath: '/a', activeSessionId: 's' });
    await page.state().activateProject('/b');
    expect(page.state().activeSessionId).toBeUndefined();
  });

  it('do not come up any more when the user went on meanwhile', async () => {
    const page = await openProjects();
    const { told, tell } = signal<{ workspace: WorkspaceRecord }>();
    // The answer is the promise itself, so the activation stays open until tell passes a
    // workspace.
    page.script.projectSet = () => told;
    const slow = page.state().activateProject('/a');
    // Going to another page is enough to make the pending activation outdated; no other project
    // has to be chosen.
    page.state().setPage('settings');
    tell({ workspace: { path: '/a', name: 'a' } });
    expect(await slow).toBeNull();
    expect(page.state()).toMatchObject({ activeProjectPath: '/b', page: 'settings' });
  });

  it('are the same in the page and in the main process, however fast one goes between them', async () => {
    const page = await openProjects();
    // What the main process would hold as its project. It starts as "/b" because openProjects
    // activated that last, before the handlers below were put in.
    let atMain = '/b';
    page.script.projectSet = async (path) => {
      // Longer than the 2 ms between two steps of a walk, so a step begins while the request of
      // the one before may still be open. With an immediate answer the steps would not overlap,
      // and the test would prove nothing.
      await new Promise((over) => setTimeout(over, 5));
      atMain = path;
      return { workspace: { path, name: path } };
    };
    page.script.projectClear = async () => {
      await new Promise((over) => setTimeout(over, 5));
      atMain = '';
      return { ok: true };
    };
    await page.list(
      session('a', { projectPath: '/a' }),
      session('b', { projectPath: '/b' }),
      session('none'),
    );
    // The walks share one page, so each begins where the one before ended. "none" is a session
    // without a project, and an empty id stands for going to the settings.
    for (const way of [
      ['a', 'b'],
      ['none', 'b'],
      ['a', 'none', 'a', 'b'],
      ['b', 'none'],
      ['a', ''],
    ]) {
      const walks = [];
      for (const id of way) {
        walks.push(id ? page.state().selectSession(id) : page.state().setPage('settings'));
        await new Promise((over) => setTimeout(over, 2));
      }
      await Promise.all(walks);
      // The walk is part of the compared value only so that a failure shows which one it was. No
      // active project counts as the empty string, which is what projectClear leaves in atMain.
      expect([way, atMain]).toEqual([way, page.state().activeProjectPath ?? '']);
    }
  });

  it.each([
    ['a blank name', { name: ' ', folders: ['/a'] }, 'name'],
    ['a name that is too long', { name: 'x'.repeat(81), folders: ['/a'] }, 'name'],
    ['no folder', { name: 'A', folders: [' '] }, 'folder'],
  ])('are not created with %s', async (_, request, reason) => {
    const page = createPage();
    await expect(page.state().createProjectFromFolders(request)).rejects.toThrow(
      new RegExp(reason, 'i'),
    );
    // The name is overridden in each row, so creation from Git is tested with the long name alone,
    // whatever the row is about.
    const clone = { ...request, name: 'x'.repeat(81), url: 'https://x.org/y', parentPath: '/p' };
    await expect(page.state().createProjectFromGit(clone)).rejects.toThrow(/name/i);
    // Both refusals must come before any request, so that nothing is left half created.
    expect(page.calls).toEqual([]);
  });

  it('are created of distinct folders, and keep the name that they got', async () => {
    const page = createPage({ projectGroupCreate: () => group('/b') });
    page.state().openProject();
    await page.state().createProjectFromFolders({
      name: ' Mine ',
      folders: ['\\a\\', '/a', '/b'],
      primaryPath: '/b/',
    });
    // "\a\" and "/a" are one folder, and the first spelling stays. The primary path "/b/" matches
    // the listed "/b", which moves to the front in its listed spelling. The name is sent trimmed.
    expect(page.sent('projectGroupCreate')).toEqual([[{ name: 'Mine', folders: ['/b', '\\a\\'] }]]);
    expect(page.state()).toMatchObject({
      createProjectDialogOpen: false,
      workspace: { path: '/b', name: 'Mine' },
    });
    // The name stays when the folder is opened again.
    await page.state().activateProject('/b');
    expect(page.state().workspace?.name).toBe('Mine');
  });

  it('are marked and ordered in the sidebar, and that is kept', async () => {
    const page = await openProjects();
    page.state().toggleProjectPinned('/a');
    page.state().toggleProjectCollapsed('/b/');
    // This list lacks "/a/", so it is no order of all projects and is ignored; the sort stays
    // "recent".
    page.state().reorderProjects(['/b']);
    expect(page.state().projectSort).toBe('recent');
    // The second mention of "/b" is dropped, which leaves "/b" at 0 and "/a" at 1. Marks are kept
    // under the path without its trailing slash, whichever spelling was passed.
    page.state().reorderProjects(['/b', '/a/', '/b/']);
    expect(keptPreferences()).toMatchObject({
      projectSort: 'manual',
      projectMeta: { '/a': { pinned: true, order: 1 }, '/b': { collapsed: true, order: 0 } },
    });
    expect(page.state().projectCollapsed).toEqual({ '/b': true });
    // Pinning outweighs the manual order: "/a/" comes first although its order is 1 and that of
    // "/b" is 0.
    expect(
      page
        .state()
        .getSortedProjects()
        .map(({ path }) => path),
    ).toEqual(['/a/', '/b']);
    page.state().archiveProject('/a');
    expect(
      page
        .state()
        .getSortedProjects()
        .map(({ path }) => path),
    ).toEqual(['/b']);
    // "/c" was not open before, so restoring also adds projects: "/a/" returns from the archive,
    // "/b" stays as it was, and "/c" makes three.
    page.state().restoreProjects(['/a', '/b', '/c']);
    expect(page.state().getSortedProjects()).toHaveLength(3);
  });
});

it('shows the projects of imported sessions, behind those that are open', async () => {
  const page = await openProjects();
  page.script.sessionList = () => ({
    sessions: [
      session('new', { projectPath: '/new', updatedAt: '2026-02-01T00:00:00Z' }),
      session('open', { projectPath: '/a', updatedAt: '2026-01-02T00:00:00Z' }),
      session('old', { projectPath: '/old', updatedAt: '2026-01-01T00:00:00Z' }),
      session('none'),
    ],
  });
  await page.state().refreshSessions({ revealProjects: true });
  // The newly shown projects go in front, from the oldest session to the latest, so "/old"
  // precedes "/new". "/a" is found as the open "/a/" and not added twice, and the session without
  // a project adds nothing.
  expect(page.state().openProjectPaths).toEqual(['/old', '/new', '/a/', '/b']);
  expect(keptPreferences()).toMatchObject({ openProjectPaths: ['/old', '/new', '/a/', '/b'] });
  page.state().closeProjectPath('/new');
  // The session of "/new" is still in the answer, yet a project that the user closed must not come
  // back by itself.
  await page.state().refreshSessions({ revealProjects: true });
  expect(page.state().openProjectPaths).not.toContain('/new');
});

describe('sessions', () => {
  it('keep a name that the user gave them, and refuse a blank one', async () => {
    const page = createPage();
    await page.list(session('s'));
    await expect(page.state().renameSession('s', ' ')).rejects.toThrow();
    await page.state().renameSession('s', ' Mine ');
    expect(page.state().sessions[0]?.title).toBe('Mine');
    expect(keptPreferences()).toMatchObject({ sessionMeta: { s: { manualTitle: true } } });
    // An answer that is not ok has to become an error for the caller, not a silent success.
    page.script.sessionRename = () => ({ ok: false });
    await expect(page.state().renameSession('gone', 'Mine')).rejects.toThrow('not found');
  });

  it('move between open projects while they rest', async () => {
    const page = await openProjects({
      sessionMoveProject: ({ projectPath }) => ({ session: session('s', { projectPath }) }),
    });
    await page.list(session('s', { projectPath: '/a' }), session('busy', { projectPath: '/a' }));
    // Marks the session as running, which alone rules out its move; "/b" is open and would
    // otherwise do.
    page.tell('busy', { type: 'agent_start' });
    const move = page.state().moveSessionProject;
    // Three reasons to refuse: the session runs, "/c" is not an open project, and the session is
    // unknown. Each answers false without throwing.
    expect(await Promise.all([move('busy', '/b'), move('s', '/c'), move('gone', '/b')])).toEqual([
      false,
      false,
      false,
    ]);
    // It is in that project already, so this succeeds without a request, as the empty list of
    // calls below shows.
    expect(await move('s', '/a/')).toBe(true);
    expect(page.sent('sessionMoveProject')).toEqual([]);
    expect(await move('s', '/b')).toBe(true);
    expect(page.state().sessions[0]?.projectPath).toBe('/b');
  });

  it('take the project along to which they are moved while they are on screen', async () => {
    const page = await openProjects({
      sessionMoveProject: ({ projectPath }) => ({ session: session('s', { projectPath }) }),
    });
    await page.list(session('s', { projectPath: '/a' }));
    await page.state().selectSession('s');
    // Makes sure that the move starts from "/a". As openProjects leaves "/b" active, the last
    // check would otherwise hold even if the move changed nothing.
    expect(page.state().activeProjectPath).toBe('/a');
    await page.state().moveSessionProject('s', '/b');
    expect(page.state()).toMatchObject({ activeSessionId: 's', activeProjectPath: '/b' });
  });

  it('are listed by project, with the archived ones only when asked for', async () => {
    const page = createPage();
    await page.list(
      session('a', { projectPath: '/p' }),
      session('b', { projectPath: '/p/' }),
      session('c'),
    );
    page.state().toggleSessionPinned('b');
    page.state().archiveSession('a');
    const ids = (options?: Parameters<ReturnType<typeof page.state>['getVisibleSessions']>[0]) =>
      page
        .state()
        .getVisibleSessions(options)
        .map(({ id }) => id);
    // Without options the sessions of all projects are listed. A path narrows that down,
    // regardless of a trailing slash, and null asks for those without a project.
    expect(ids()).toEqual(['b', 'c']);
    expect(ids({ projectPath: '/p' })).toEqual(['b']);
    expect(ids({ projectPath: null })).toEqual(['c']);
    page.state().setShowArchived(true);
    expect(ids({ projectPath: '/p' })).toEqual(['b', 'a']);
    page.state().setSessionView({ sortBy: 'name' });
    // Each setting is held under two names, which have to change together: setting sortBy alone
    // changes sort as well.
    expect(page.state().sessionView).toEqual({
      sort: 'name',
      sortBy: 'name',
      archived: true,
      showArchived: true,
    });
  });

  it('leave nothing behind when they are deleted', async () => {
    const page = createPage({ sessionDelete: () => ({ ok: true }) });
    page.transcripts.set('s', [message('m')]);
    await page.list(session('s'), session('other'));
    await page.state().selectSession('s');
    // The open tab and the running turn give the session traces in more parts of the state, which
    // the deletion then has to clear.
    page.state().openWorkPanelTab({ id: 'review', kind: 'review' });
    page.tell('s', { type: 'agent_start' });
    // Set before the deletion, so that a list fetched along the way can't bring the session back.
    page.script.sessionList = () => ({ sessions: [session('other')] });
    await page.state().deleteSession('s');

    const { activeSessionId, navStack, navIndex, toasts, ...state } = page.state();
    expect({ activeSessionId, navStack, navIndex, toasts }).toEqual({
      activeSessionId: undefined,
      navStack: [{ page: 'chat' }],
      navIndex: 0,
      toasts: [],
    });
    // Looks for state fields that have an entry under the session's id. Object() turns null and
    // plain values into objects, so that hasOwn accepts them. It sees only the top level of each
    // field, so an id held deeper or as an array's element would go unnoticed.
    const mentions = Object.entries(state).filter(([, value]) => Object.hasOwn(Object(value), 's'));
    expect(mentions).toEqual([]);
    expect(state).toMatchObject({ messages: [], workPanelOpen: false });
  });

  it('leave their place to a new one, not to what was shown before', async () => {
    const page = createPage({ sessionDelete: () => ({ ok: true }) });
    // Both sessions have been on screen, so "before" is what a fallback to the last session would
    // bring up.
    for (const id of ['before', 's']) {
      page.transcripts.set(id, [message(id)]);
      await page.list(session(id));
      await page.state().selectSession(id);
    }
    await page.state().deleteSession('s');
    expect(page.state()).toMatchObject({ activeSessionId: undefined, retainedSessionIds: [] });
  });

  it('do not come on screen any more when they are deleted on the way there', async () => {
    const page = createPage({ sessionDelete: () => ({ ok: true }) });
    await page.list(session('s'), session('other'));
    await page.state().selectSession('other');
    // Keeps the usual handler, so that the one below can take its answer while the session still
    // exists and hand it over only after the deletion.
    const { sessionGet } = page.script;
    const read = signal();
    page.script.sessionGet = async (request) => {
      const answer = await sessionGet?.(request);
      await read.told;
      return answer as never;
    };
    const selected = page.state().selectSession('s');
    page.script.sessionList = () => ({ sessions: [session('other')] });
    await page.state().deleteSession('s');
    read.tell();
    await selected;
    expect(page.state().activeSessionId).not.toBe('s');
    // The mark of the selection under way must go too, not just its result.
    expect(page.state().selectingSessionId).toBeUndefined();
  });

  it('go with their project', async () => {
    const page = await openProjects({
      projectRemove: () => ({ removed: true, sessionsRemoved: 1 }),
      pluginViewClose: () => ({ ok: true }),
    });
    const browser = { pluginId: 'wexa.browser', viewId: 'browser' };
    page.store.setState({ pluginViews: [browser as never] });
    await page.list(session('s', { projectPath: '/b/' }));
    page.script.sessionList = () => ({ sessions: [] });
    // Gives "/b" an entry in the sidebar's marks; without one, the check that they are empty would
    // hold anyway.
    page.state().toggleProjectCollapsed('/b');
    await page.state().deleteProject('/b');
    const { projectMeta, projectCollapsed, ...state } = page.state();
    expect(state).toMatchObject({
      sessions: [],
      openProjectPaths: ['/a/'],
      activeProjectPath: '/a/',
    });
    // Opened again, it is a new project to the sidebar.
    expect([projectMeta, projectCollapsed]).toEqual([{}, {}]);
    // The plugin view of the deleted session has to be closed in the main process too, named by
    // the session's id.
    expect(page.sent('pluginViewClose')).toEqual([[{ ...browser, sessionId: 's' }]]);
  });
});
