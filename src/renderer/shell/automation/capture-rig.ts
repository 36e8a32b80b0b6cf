/*
 * Fills the store with samples and works the side panel, for pictures of the window. Most seeds go
 * through `seed`, which merges a named sample state with the present one; the others set single
 * fields or hand made-up messages to the receivers for extensions. What is seeded stays in the
 * store, so later calls build on earlier ones.
 */
import { PLUGINS, sampleState } from '#renderer/samples';
import { type AppState, fileTab, useAppStore } from '#renderer/store';
import { receivePrompt, receiveStatus } from '../extensions.ts';

const store = useAppStore.getState;

/** Shows a sample beside what the user has: a session or project that is gone takes more with it. */
function seed(view: string): void {
  // Sample sessions and projects come first, and the user's follow unless they share an id or a
  // path. Sample sessions `a`, `b` and own sessions `b`, `c` give `a`, `b`, `c`, with `b` from the
  // sample. Other fields of the sample replace those in the store.
  useAppStore.setState((now): Partial<AppState> => {
    const { sessions = [], openProjects = [], ...sample } = sampleState(view);
    const isNew = ({ id }: { id: string }) => !sessions.some((session) => session.id === id);
    const isOther = ({ path }: { path: string }) =>
      !openProjects.some((project) => project.path === path);
    // The empty `runningSessions` stands before the sample, so earlier runs are cleared unless the
    // sample brings its own.
    return {
      runningSessions: {},
      ...sample,
      sessions: [...sessions, ...now.sessions.filter(isNew)],
      openProjects: [...openProjects, ...now.openProjects.filter(isOther)],
    };
  });
}

/** Puts samples into the window, so that pictures of it show something. */
export const captureRig = {
  openWorkPanelArtifact: (path: string) => store().openWorkPanelTab(fileTab(path)),
  collapseWorkPanel: () => store().collapseWorkPanel(),
  openWorkPanel: () => store().openWorkPanel(),
  openNewWorkPanelTab: () => store().openNewWorkPanelTab(),
  setWorkPanelWidth: (width: number) => store().setWorkPanelWidth(width),

  seedTranscript: () => seed('long'),
  seedReviewChanges: () => seed('review'),
  seedRunRows: () => seed('steps'),
  seedDelegationRows: () => seed('subagent'),
  seedPlugins: () => useAppStore.setState({ plugins: PLUGINS }),
  seedExtensions() {
    // The status and the prompt share one origin: the session that is active at the time of the
    // call.
    const from = {
      sessionId: store().activeSessionId ?? '',
      extensionId: 'harbor.signal-flags',
      extensionLabel: 'Signal Flags',
    };
    receiveStatus({ ...from, key: 'flags', text: 'Three flags are up' });
    receivePrompt({
      ...from,
      promptId: 'flags',
      request: { kind: 'confirm', title: 'Signal Flags', message: 'Lower all flags?' },
    });
  },
  seedPluginThemes() {
    // The index keeps the ids apart: `plugin:harbor.themes:0` and `plugin:harbor.themes:1`.
    const pluginThemes = ['Harbour at night', 'Fog'].map((label, index) => ({
      id: `plugin:harbor.themes:${index}`,
      pluginId: 'harbor.themes',
      label,
      base: 'dark' as const,
      css: '',
    }));
    useAppStore.setState({ pluginThemes });
  },
  // Takes just the notifications and their count from the sidebar sample, leaving sessions and
  // projects alone; `seedSidebarStatuses` brings in the whole of it.
  seedNotifications() {
    const { notifications, unreadNotificationCount } = sampleState('sidebar');
    useAppStore.setState({ notifications, unreadNotificationCount });
  },
  seedSidebarStatuses: () => seed('sidebar'),
  /** A project with sessions and a model, and nothing said yet. */
  ensureVisualFixtures: () => seed('home'),
};

export type CaptureRig = typeof captureRig;
