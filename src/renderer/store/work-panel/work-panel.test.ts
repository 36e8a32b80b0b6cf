/*
 * Drives the slice with a store made of one plain object, and checks what reaches the state and
 * which calls go over the window bridge. `openPanel` gives a test its own state, in which "a" is
 * the active session; `show` brings another one on screen, and `tabs` sums up the visible tabs in
 * a short string. The later groups need no store: they call the functions for paths, labels and
 * widths directly, with numbers that can be added up.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { installWindowBridge, type Script } from '#test/window-bridge';
import type { WorkPanelTab } from '../state.ts';
import type { AppStore, StoreAccess } from '../store-access.ts';
import { emptyWorkPanelContext, showContext, swapWorkPanelContext } from './contexts.ts';
import {
  browserTabLabel,
  disambiguateLabels,
  fileTab,
  parsePluginViewResource,
  pluginTab,
} from './tabs.ts';
import {
  defaultWorkPanelWidth,
  loadWorkPanelWidth,
  workPanelLayout,
  workPanelWidthForSidebar,
} from './widths.ts';
import { createWorkPanelSlice } from './work-panel-slice.ts';

/** The panel of the session "a"; "b" is another one. */
function openPanel(pending = new Set<string>()) {
  const showToast = vi.fn();
  let state = {
    activeSessionId: 'a',
    workPanelContexts: {},
    pluginViews: [],
    ...showContext(emptyWorkPanelContext),
    showToast,
  } as Partial<AppStore> as AppStore;
  const store: StoreAccess = {
    get: () => state,
    set(update) {
      // Merges at the top level only, so an update has to bring nested objects such as
      // `workPanelContexts` whole.
      state = { ...state, ...(typeof update === 'function' ? update(state) : update) };
    },
  };
  const panel = createWorkPanelSlice({
    store,
    isSessionSelectionPending: (id) => pending.has(id),
  });
  return {
    ...panel,
    store,
    showToast,
    /** Shows a session's panel, as when the session comes on screen. */
    show(sessionId: string) {
      // The swap is worked out while `activeSessionId` still names the session that leaves. The
      // new id is spread last, so that it wins.
      state = { ...state, ...swapWorkPanelContext(state, sessionId), activeSessionId: sessionId };
    },
    /** "x [y] z": the tabs by their ids, the selected one in brackets. */
    tabs: () =>
      state.workPanelTabs
        .map(({ id }) => (id === state.activeWorkPanelTabId ? `[${id}]` : id))
        .join(' '),
  };
}

const tab = (id: string): WorkPanelTab => ({ id, kind: 'subagent', resource: id });

let bridge: ReturnType<typeof installWindowBridge>;
const script: Script = {};

beforeEach(() => {
  bridge = installWindowBridge(script);
});
afterEach(() => vi.unstubAllGlobals());

describe('the tabs of a panel', () => {
  it.each<[string, (panel: ReturnType<typeof openPanel>) => void, string]>([
    ['open behind the others', (panel) => panel.openWorkPanelTab(tab('d')), 'a b c [d]'],
    ['open where they are', (panel) => panel.openWorkPanelTab(tab('a')), '[a] b c'],
    ['give their place', (panel) => panel.replaceWorkPanelTab('b', tab('d')), 'a [d] c'],
    ['give way to one that is open', (panel) => panel.replaceWorkPanelTab('b', tab('a')), '[a] c'],
    ['give way to themselves', (panel) => panel.replaceWorkPanelTab('a', tab('a')), '[a] b c'],
    ['move before another', (panel) => panel.reorderWorkPanelTabs('c', 'a', false), '[c] a b'],
    ['move behind another', (panel) => panel.reorderWorkPanelTabs('a', 'c', true), 'b [c] a'],
    ['do not move onto nothing', (panel) => panel.reorderWorkPanelTabs('a', 'x', true), 'a b [c]'],
    ['close', (panel) => panel.closeWorkPanelTab('c'), 'a [b]'],
    ['close unseen', (panel) => panel.closeWorkPanelTab('a'), 'b [c]'],
  ])('%s', (_, act, expected) => {
    const panel = openPanel();
    // Each tab is selected as it opens, so all cases start from "a b [c]". Replacing "b" by "a",
    // which is open already, then leaves "[a] c": an id stands in the row once.
    for (const id of ['a', 'b', 'c']) panel.openWorkPanelTab(tab(id));
    act(panel);
    expect(panel.tabs()).toBe(expected);
    const { workPanelContexts, workPanelTabs, activeWorkPanelTabId } = panel.store.get();
    // Whatever the case did, the stored context and the visible fields must agree, or the panel
    // would look different after a switch of sessions.
    expect(workPanelContexts.a).toMatchObject({
      tabs: workPanelTabs,
      activeTabId: activeWorkPanelTabId,
    });
  });

  it('leave an open, empty panel', () => {
    const panel = openPanel();
    panel.openWorkPanelTab(tab('a'));
    panel.closeWorkPanelTab('a');
    expect(panel.store.get()).toMatchObject({ workPanelOpen: true, activeWorkPanelTabId: null });
  });

  it('close in all sessions with the plugin whose views they show', () => {
    const panel = openPanel();
    // The plugin ids differ only by a letter at the end, so comparing just their beginnings would
    // close both tabs.
    const [gone, other] = [pluginTab('acme.lamp', 'a'), pluginTab('acme.lamps', 'a')];
    // "a" comes last and stays on screen, while "b" is only stored by then: closing has to work
    // for both.
    for (const session of ['b', 'a']) {
      panel.show(session);
      for (const one of [other, gone]) panel.openWorkPanelTab(one);
    }
    panel.closePluginTabs('acme.lamp');
    expect(panel.tabs()).toBe(`[${other.id}]`);
    panel.show('b');
    expect(panel.tabs()).toBe(`[${other.id}]`);
  });

  it('ask for their file each time they are selected', () => {
    const panel = openPanel();
    panel.openFileInWorkPanel('src\\.\\lib\\..\\a.ts', 'text/plain');
    // Both spellings come down to `src/a.ts` and share one tab. Two openings and one activation
    // make `seq` 3, and the type from the first opening is gone, as the second names none.
    panel.openFileInWorkPanel('./src/a.ts');
    panel.activateWorkPanelTab('file:src/a.ts');
    expect(panel.tabs()).toBe('[file:src/a.ts]');
    expect(panel.store.get().workPanelFileRequest).toEqual({ path: 'src/a.ts', seq: 3 });
  });
});

describe('a panel', () => {
  it('belongs to its session, and waits for it', () => {
    const panel = openPanel(new Set(['b']));
    panel.openWorkPanelTab(tab('mine'));
    panel.openWorkPanelTabForSession('b', tab('theirs'));
    expect(panel.tabs()).toBe('[mine]');

    // The session is being selected: its panel shows only once it is there.
    panel.show('b');
    expect(panel.tabs()).toBe('[theirs]');
    // "b" is active by now but still pending, so "late" goes into the stored context alone: two
    // tabs there, one on screen.
    panel.openWorkPanelTabForSession('b', tab('late'));
    expect(panel.tabs()).toBe('[theirs]');
    expect(panel.store.get().workPanelContexts.b?.tabs).toHaveLength(2);

    panel.resetWorkPanelContext();
    expect(panel.store.get()).toMatchObject({ workPanelOpen: false, workPanelTabs: [] });
  });

  it('drops tabs that this version does not know', () => {
    const panel = openPanel();
    const odd = { id: 'odd', kind: 'map' } as unknown as WorkPanelTab;
    panel.store.set({
      workPanelContexts: {
        b: { ...emptyWorkPanelContext, tabs: [tab('x'), odd, tab('y')], activeTabId: 'odd' },
      },
    });
    // The selected tab is among those dropped, so the selection has to move to one that is left,
    // here "y".
    panel.store.set((state) => swapWorkPanelContext(state, 'b'));
    expect(panel.tabs()).toBe('x [y]');
  });

  it('opens addresses outside where it has no browser, and only those of the web', async () => {
    const panel = openPanel();
    // No plugin view is registered, so a browser tab is ruled out. The last address matches
    // despite its space and capitals, and is sent with both.
    for (const url of ['javascript:alert(1)', 'file:///etc/passwd', ' HTTPS://example.org']) {
      panel.openUrlInWorkPanel(url);
    }
    expect(bridge.sent('browserOpenExternal')).toEqual([[{ url: ' HTTPS://example.org' }]]);
    // `script` has no answer for this call, so it fails, and the toast comes only after the action
    // has returned.
    await vi.waitFor(() => expect(panel.showToast).toHaveBeenCalledOnce());
  });

  it('shows pages in tabs of their own, named after them, and closes them with their tabs', () => {
    script.pluginViewClose = () => ({ ok: true });
    const panel = openPanel();
    // These ids have to equal those of `BROWSER_VIEW`, or the addresses would be sent outside
    // instead of opening tabs.
    const view = { pluginId: 'wexa.browser', viewId: 'browser' };
    panel.store.set({ pluginViews: [view as never] });
    panel.openUrlInWorkPanel('https://example.org/a');
    panel.openUrlInWorkPanel('https://example.org/a');
    const [first, second] = panel.store.get().workPanelTabs;
    expect(first?.id).not.toBe(second?.id);

    const page = { canGoBack: false, canGoForward: false, isLoading: false, sessionId: 'a' };
    const tabId = first?.id ?? '';
    const url = 'https://example.org/b';
    panel.updateBrowserWorkPanelTab({ ...page, tabId, url, title: 'Example' });
    expect(panel.store.get().workPanelTabs[0]).toMatchObject({ location: url, label: 'Example' });
    // With a load error the title does not count, though it is given: the label falls back to the
    // host of the address.
    panel.updateBrowserWorkPanelTab({ ...page, tabId, url, title: 'Example', loadError: 'No' });
    expect(panel.store.get().workPanelTabs[0]).toMatchObject({ label: 'example.org' });

    panel.closeWorkPanelTab(tabId);
    expect(bridge.sent('pluginViewClose')).toEqual([[{ ...view, sessionId: 'a', tabId }]]);
  });
});

describe('the names of tabs', () => {
  // A "." and an empty part vanish, and ".." takes away the part before it. At the root there is
  // nothing to take, so it is dropped; at the start of a relative path it has to stay.
  it.each([
    ['src/./a/../b//c.ts', 'file:src/b/c.ts'],
    ['/../a', 'file:/a'],
    ['../../a/..', 'file:../..'],
    ['C:\\work\\a.ts', 'file:C:/work/a.ts'],
  ])('tell that %s is %s', (path, id) => {
    expect(fileTab(path).id).toBe(id);
  });

  it('are numbered where they say the same', () => {
    expect(disambiguateLabels(['a', 'b', 'a', 'a'])).toEqual(['a#1', 'b', 'a#2', 'a#3']);
  });

  // A port belongs to the name. What has no host is named after its last part, or stays whole as
  // `about:blank` does.
  it.each([
    ['https://example.org:81/x', 'example.org:81'],
    ['docs/guide', 'guide'],
    ['about:blank', 'about:blank'],
  ])('of the page %s is %s', (url, label) => {
    expect(browserTabLabel(url)).toBe(label);
  });

  it.each(['', '/view', 'plugin/', 'plugin'])('cannot name a view with "%s"', (resource) => {
    expect(parsePluginViewResource(resource)).toBeUndefined();
  });
});

describe('the width', () => {
  const window = { containerWidth: 1200, sidebarWidth: 275, requestedPanelWidth: 600 };

  it('keeps the sidebar that has come back where the chat has just its room', () => {
    const panes = { containerWidth: 1000, sidebarWidth: 300 };
    // The sums meet exactly: 1000 less 300 for the sidebar and 250 for the panel leaves the chat
    // 450, which must not collapse the sidebar again.
    const requestedPanelWidth = workPanelWidthForSidebar({ ...panes, currentPanelWidth: 250 });
    const layout = workPanelLayout({ ...panes, sidebarCollapsed: false, requestedPanelWidth });
    expect(layout).toMatchObject({ mainWidth: 450, panelWidth: 250, shouldCollapseSidebar: false });
  });

  it('leaves the chat its room', () => {
    // With the sidebar open, 1200 - 275 - 600 would leave the chat 325. It keeps 450, so the panel
    // gets 475 instead of 600.
    expect(workPanelLayout({ ...window, sidebarCollapsed: false })).toEqual({
      mainWidth: 450,
      panelWidth: 475,
      maxPanelWidth: 475,
      shouldCollapseSidebar: true,
    });
    expect(workPanelLayout({ ...window, sidebarCollapsed: true })).toMatchObject({
      mainWidth: 600,
      panelWidth: 600,
    });
    const maximized = workPanelLayout({ ...window, sidebarCollapsed: false, maximized: true });
    expect(maximized).toMatchObject({ mainWidth: 0, panelWidth: 925 });
  });

  // Beside a sidebar of 275, a panel of 400 would leave the chat 325; cut to 265 it leaves 460.
  // One of 200 leaves 525 and stays as it is.
  it.each([
    [400, 265],
    [200, 200],
  ])('of %d px becomes %d px when the sidebar returns', (currentPanelWidth, expected) => {
    const room = { containerWidth: 1000, sidebarWidth: 275, currentPanelWidth };
    expect(workPanelWidthForSidebar(room)).toBe(expected);
  });

  it.each([
    [undefined, 360],
    ['{"width":100.4}', 100],
    ['{"width":"wide"}', 360],
    ['{', 360],
  ])('stored as %s is %d px', (stored, expected) => {
    vi.stubGlobal('localStorage', { getItem: () => stored });
    expect(loadWorkPanelWidth()).toBe(expected);
  });

  it('of a fresh panel fits where there is little room', () => {
    // The room caps the width at 300 here; with 900 it stays at 360, and with 100 it goes down to
    // 100, even below the first argument.
    expect(defaultWorkPanelWidth(244, 300)).toBe(300);
    expect(defaultWorkPanelWidth(244, 900)).toBe(360);
    expect(defaultWorkPanelWidth(244, 100)).toBe(100);
  });
});
