import type { AppState, WorkPanelContext, WorkPanelTab } from '../state.ts';
import { isWorkPanelTab } from './tabs.ts';

type Tabs = Pick<WorkPanelContext, 'tabs' | 'activeTabId'>;

export const emptyWorkPanelContext: WorkPanelContext = {
  open: false,
  tabs: [],
  activeTabId: null,
  fileRequest: null,
};

const positionOf = (tabs: readonly WorkPanelTab[], id: string | null) =>
  tabs.findIndex((tab) => tab.id === id);

/** Fewer tabs. The selected one gives way to the one that now stands in its place, or the last. */
function withTabs<Context extends Tabs>(context: Context, tabs: WorkPanelTab[]): Context {
  const { activeTabId } = context;
  if (activeTabId === null || positionOf(tabs, activeTabId) >= 0) return { ...context, tabs };
  const next = tabs[positionOf(context.tabs, activeTabId)] ?? tabs.at(-1);
  return { ...context, tabs, activeTabId: next?.id ?? null };
}

/** The panel without the tabs of kinds that this version does not know. */
export function keepKnownTabs<Context extends Tabs>(context: Context): Context {
  const known = context.tabs.filter(isWorkPanelTab);
  return known.length === context.tabs.length ? context : withTabs(context, known);
}

/** A change to a panel's tabs. Where there is nothing to do, the answer is the same object. */
type Edit<Args extends unknown[]> = (context: WorkPanelContext, ...args: Args) => WorkPanelContext;

export const openTab: Edit<[tab: WorkPanelTab]> = (context, tab) => {
  const at = positionOf(context.tabs, tab.id);
  const tabs = at < 0 ? [...context.tabs, tab] : context.tabs.with(at, tab);
  return { ...context, tabs, activeTabId: tab.id };
};

/** Puts a tab in the place of another. One that is open already shows where it is. */
export const replaceTab: Edit<[id: string, tab: WorkPanelTab]> = (context, id, tab) => {
  const { tabs } = context;
  const at = positionOf(tabs, id);
  if (at < 0) return openTab(context, tab);
  if (positionOf(tabs, tab.id) < 0) {
    return { ...context, tabs: tabs.with(at, tab), activeTabId: tab.id };
  }
  return { ...context, tabs: id === tab.id ? tabs : tabs.toSpliced(at, 1), activeTabId: tab.id };
};

export const activateTab: Edit<[id: string]> = (context, id) =>
  positionOf(context.tabs, id) < 0 ? context : { ...context, activeTabId: id };

/** Puts a tab next to another: behind it, or before it. */
export const moveTab: Edit<[movedId: string, targetId: string, after: boolean]> = (
  context,
  movedId,
  targetId,
  after,
) => {
  const moved = context.tabs.find(({ id }) => id === movedId);
  const others = context.tabs.filter((tab) => tab !== moved);
  const target = positionOf(others, targetId);
  if (!moved || target < 0) return context;
  const tabs = others.toSpliced(after ? target + 1 : target, 0, moved);
  return tabs.every((tab, index) => tab === context.tabs[index]) ? context : { ...context, tabs };
};

export const closeTab: Edit<[id: string]> = (context, id) => {
  const at = positionOf(context.tabs, id);
  return at < 0 ? context : withTabs(context, context.tabs.toSpliced(at, 1));
};

type PanelState = Pick<
  AppState,
  | 'activeSessionId'
  | 'workPanelContexts'
  | 'workPanelOpen'
  | 'workPanelTabs'
  | 'activeWorkPanelTabId'
  | 'workPanelFileRequest'
>;

/** The panel that is on screen. */
export function visibleWorkPanelContext(state: PanelState): WorkPanelContext {
  return keepKnownTabs({
    open: state.workPanelOpen,
    tabs: state.workPanelTabs,
    activeTabId: state.activeWorkPanelTabId,
    fileRequest: state.workPanelFileRequest,
  });
}

export function showContext({ open, tabs, activeTabId, fileRequest }: WorkPanelContext) {
  return {
    workPanelOpen: open,
    workPanelTabs: tabs,
    activeWorkPanelTabId: activeTabId,
    workPanelFileRequest: fileRequest,
  };
}

/** Puts the active session's panel away, and shows that of another; an empty one without it. */
export function swapWorkPanelContext(
  state: PanelState,
  nextSessionId?: string,
): Omit<PanelState, 'activeSessionId'> {
  const { activeSessionId, workPanelContexts } = state;
  const contexts = activeSessionId
    ? {
        ...workPanelContexts,
        [activeSessionId]: keepKnownTabs(
          workPanelContexts[activeSessionId] ?? visibleWorkPanelContext(state),
        ),
      }
    : workPanelContexts;
  const next = (nextSessionId && contexts[nextSessionId]) || emptyWorkPanelContext;
  return { workPanelContexts: contexts, ...showContext(keepKnownTabs(next)) };
}
