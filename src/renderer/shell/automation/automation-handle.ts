/*
 * Puts an object on the global scope through which the window can be steered from outside. Its
 * plain actions are the store's own functions and work at any time. The capture operations pass
 * through a wrapper that checks a flag and then loads the rig, so its samples are fetched only
 * when they are wanted.
 */
import { useAppStore } from '#renderer/store';
import type { ThemeColorScheme } from '#shared/settings';
import type { CaptureRig } from './capture-rig.ts';

type Store = ReturnType<typeof useAppStore.getState>;

const ACTIONS = [
  'setPage',
  'refreshProviders',
  'selectSession',
  'setSettingsTab',
  'clearProject',
  'showToast',
] as const satisfies readonly (keyof Store)[];

const CAPTURE_OPERATIONS = [
  'openWorkPanelArtifact',
  'collapseWorkPanel',
  'openWorkPanel',
  'openNewWorkPanelTab',
  'setWorkPanelWidth',
  'seedTranscript',
  'seedReviewChanges',
  'seedRunRows',
  'seedDelegationRows',
  'seedPlugins',
  'seedExtensions',
  'seedPluginThemes',
  'seedNotifications',
  'seedSidebarStatuses',
  'ensureVisualFixtures',
] as const satisfies readonly (keyof CaptureRig)[];

/**
 * Loading the rig takes time, so an operation keeps its parameters here but returns a promise to
 * wait for.
 */
type Loaded<Operation> = Operation extends (...args: infer Args) => void
  ? (...args: Args) => Promise<void>
  : never;

type AutomationHandle = Pick<Store, (typeof ACTIONS)[number]> & {
  [Name in (typeof CAPTURE_OPERATIONS)[number]]: Loaded<CaptureRig[Name]>;
} & { setThemeAttr(theme: ThemeColorScheme): void };

const surroundings = globalThis as {
  __WEXA_DESKTOP__?: AutomationHandle;
  /** Set by who takes pictures: only then may samples cover what the user has. */
  __WEXA_CAPTURE__?: boolean;
};

const captureOperation =
  (name: (typeof CAPTURE_OPERATIONS)[number]) =>
  async (...args: unknown[]) => {
    // The flag is read at each call, not at installation, so it may be set after the handle is in
    // place. Without it the call resolves and changes nothing.
    if (!surroundings.__WEXA_CAPTURE__) return;
    const { captureRig } = await import('./capture-rig.ts');
    (captureRig[name] as (...given: unknown[]) => void)(...args);
  };

/** Lets a program that drives the window from outside bring it where it wants. */
export function installAutomationHandle(): void {
  const store = useAppStore.getState();
  surroundings.__WEXA_DESKTOP__ = {
    ...Object.fromEntries(ACTIONS.map((name) => [name, store[name]])),
    ...Object.fromEntries(CAPTURE_OPERATIONS.map((name) => [name, captureOperation(name)])),
    // Sets the attribute on the root element alone; the theme in the settings stays as it was.
    setThemeAttr(theme) {
      document.documentElement.dataset.theme = theme;
    },
  } as AutomationHandle;
}
