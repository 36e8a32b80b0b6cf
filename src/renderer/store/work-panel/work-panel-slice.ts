/*
 * Turns panel actions into functions from one session's context to the next, which `withContext`
 * applies inside a store update. Contexts are kept per session in `workPanelContexts`; the one on
 * screen is also spread into the state's top-level fields, and both are written in the same
 * update. Handing back the same object means that nothing changed, so a change function has to
 * keep to that. What the user does goes to the visible panel, while `changeContext` also reaches
 * sessions that are not on screen.
 */
import { api } from '#renderer/foundation';
import { showFailure } from '../failures.ts';
import type { WorkPanelContext, WorkPanelTab } from '../state.ts';
import type { AppStore, StateChange, StoreAccess } from '../store-access.ts';
import {
  activateTab,
  closeTab,
  emptyWorkPanelContext,
  keepKnownTabs,
  moveTab,
  openTab,
  replaceTab,
  showContext,
  swapWorkPanelContext,
  visibleWorkPanelContext,
} from './contexts.ts';
import {
  BROWSER_VIEW,
  browserTab,
  browserTabLabel,
  fileTab,
  hasPluginView,
  isBrowserTab,
  newWorkPanelTab,
  parsePluginViewResource,
  subagentTab,
} from './tabs.ts';
import { saveWorkPanelWidth, widthForBrowser } from './widths.ts';
import type { WorkPanelActions } from './work-panel-actions.ts';

export interface WorkPanelSliceOptions {
  store: StoreAccess;
  /** A session that is on its way to the screen does not show its panel yet. */
  isSessionSelectionPending(sessionId: string): boolean;
}

type ChangeContext = (context: WorkPanelContext) => WorkPanelContext;

export function createWorkPanelSlice(options: WorkPanelSliceOptions): WorkPanelActions {
  const { store, isSessionSelectionPending } = options;
  // One counter for all sessions: a second request for the same path gets a new `seq`, so it
  // differs from the one before.
  let fileRequests = 0;

  const showError = (error: unknown) => showFailure(store, error);

  /** A file that is asked for again is read again, also when its tab shows already. */
  const requestFile: ChangeContext = (context) => {
    const tab = context.tabs.find(({ id }) => id === context.activeTabId);
    if (tab?.kind !== 'file' || !tab.resource) return context;
    fileRequests += 1;
    const { resource: path, mimeType } = tab;
    return { ...context, fileRequest: { path, seq: fileRequests, ...(mimeType && { mimeType }) } };
  };

  const withContext = (
    state: AppStore,
    sessionId: string,
    isShown: boolean,
    change: ChangeContext,
  ): StateChange | AppStore => {
    const stored = state.workPanelContexts[sessionId] ?? emptyWorkPanelContext;
    // The visible fields are the source for the panel on screen; any other panel starts from its
    // stored context. What `keepKnownTabs` alone alters is not written back.
    const before = isShown ? visibleWorkPanelContext(state) : keepKnownTabs(stored);
    const after = change(before);
    if (after === before) return state;
    return {
      workPanelContexts: { ...state.workPanelContexts, [sessionId]: after },
      ...(isShown && showContext(after)),
    };
  };

  const changeContext = (sessionId: string | undefined, change: ChangeContext) =>
    store.set((state) => {
      if (!sessionId) return state;
      // Decided within the update, on the very state that it changes. An active session that is
      // still pending gets its change in `workPanelContexts` only.
      const isShown = state.activeSessionId === sessionId && !isSessionSelectionPending(sessionId);
      return withContext(state, sessionId, isShown, change);
    });

  /** Changes the panel on screen. Without a session there is none to change. */
  const changeVisible = (change: ChangeContext) =>
    store.set((state) =>
      state.activeSessionId ? withContext(state, state.activeSessionId, true, change) : state,
    );

  /** Changes the tabs on screen. The tab that shows then may need its file. */
  const changeTabs = (change: ChangeContext) =>
    changeVisible((context) => {
      const changed = change(context);
      return changed === context ? context : requestFile(changed);
    });

  const makeRoomFor = (tab: WorkPanelTab) => {
    if (!isBrowserTab(tab)) return;
    store.set(({ workPanelWidth }) => ({ workPanelWidth: widthForBrowser(workPanelWidth) }));
  };

  const openFor = (sessionId: string | undefined, tab: WorkPanelTab) => {
    if (sessionId === store.get().activeSessionId) makeRoomFor(tab);
    changeContext(sessionId, (context) => ({
      ...requestFile(openTab(context, tab)),
      open: true,
    }));
  };
  const open = (tab: WorkPanelTab) => {
    openFor(store.get().activeSessionId, tab);
    store.set({ openedWorkPanelTabId: tab.id });
  };

  const setOpen = (isOpen: boolean) =>
    changeVisible((context) => (context.open === isOpen ? context : { ...context, open: isOpen }));

  return {
    openWorkPanel: () => setOpen(true),
    collapseWorkPanel: () => setOpen(false),
    toggleWorkPanel: () => setOpen(!store.get().workPanelOpen),

    openWorkPanelTabForSession: openFor,
    openWorkPanelTab: open,
    openNewWorkPanelTab: () => open(newWorkPanelTab()),
    openSubagentTab(agentId, label) {
      const id = agentId.trim();
      if (id) open(subagentTab(id, label));
    },
    openFileInWorkPanel: (path, mimeType) => open(fileTab(path, mimeType)),
    openUrlInWorkPanel(url) {
      // Without the browser's view, only http and https addresses are handed outside; anything
      // else ends here silently. Trimming serves the test alone: the address is passed on as
      // given.
      if (hasPluginView(store.get().pluginViews, BROWSER_VIEW)) open(browserTab(url));
      else if (/^https?:\/\//i.test(url.trim())) api.browserOpenExternal(url).catch(showError);
    },

    replaceWorkPanelTab(id, tab) {
      makeRoomFor(tab);
      // The spread makes a new object even if `replaceTab` changes nothing, so a file tab that is
      // active then is requested again.
      changeTabs((context) => ({ ...replaceTab(context, id, tab), open: true }));
    },
    activateWorkPanelTab: (id) => changeTabs((context) => activateTab(context, id)),
    // Goes past `requestFile`: a new order is no reason to read the file again.
    reorderWorkPanelTabs: (movedId, targetId, after) =>
      changeVisible((context) => moveTab(context, movedId, targetId, after)),
    closeWorkPanelTab(id) {
      // Looked up before the tab is taken out, as only a browser tab has a view to close. The tab
      // goes at once, without waiting for that call; a failure is merely shown.
      const { activeSessionId: sessionId, workPanelTabs } = store.get();
      if (sessionId && workPanelTabs.some((tab) => tab.id === id && isBrowserTab(tab))) {
        const { pluginId, viewId } = BROWSER_VIEW;
        api.pluginViewClose(pluginId, viewId, { sessionId, tabId: id }).catch(showError);
      }
      changeTabs((context) => closeTab(context, id));
    },

    closePluginTabs(pluginId) {
      const isItsOwn = ({ kind, resource }: WorkPanelTab) =>
        kind === 'plugin' && parsePluginViewResource(resource)?.pluginId === pluginId;
      const { activeSessionId = '', workPanelContexts } = store.get();
      // The active session may have no stored context yet, so it is added; the Set keeps it from
      // being visited twice.
      for (const sessionId of new Set([activeSessionId, ...Object.keys(workPanelContexts)])) {
        // Each tab is closed in the context that the one before has left. Without a matching tab
        // `reduce` returns `context` itself, and nothing is written.
        changeContext(sessionId, (context) =>
          context.tabs.filter(isItsOwn).reduce((left, { id }) => closeTab(left, id), context),
        );
      }
    },

    resetWorkPanelContext: () => store.set((state) => swapWorkPanelContext(state)),
    setWorkPanelWidth(width) {
      const workPanelWidth = Math.max(1, Math.round(width));
      store.set({ workPanelWidth });
      saveWorkPanelWidth(workPanelWidth);
    },

    updateBrowserWorkPanelTab({ sessionId, tabId, url, title, isLoading, loadError }) {
      if (!tabId || !url) return;
      // Holds the title itself or something falsy: while the page loads or after an error, the
      // label follows from the address.
      const isTitled = !isLoading && !loadError && title;
      changeContext(sessionId, (context) => {
        const at = context.tabs.findIndex((tab) => tab.id === tabId && isBrowserTab(tab));
        const tab = context.tabs[at];
        // Without a match `at` is -1 and `tabs[-1]` is undefined. Going on would let `with`
        // overwrite the last tab, as it counts -1 from the end.
        if (!tab) return context;
        const label = isTitled || browserTabLabel(url);
        return { ...context, tabs: context.tabs.with(at, { ...tab, location: url, label }) };
      });
    },
  };
}
