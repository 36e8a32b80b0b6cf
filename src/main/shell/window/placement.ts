import type { WorkPanelState } from '#main/core';
import type { Displays, Rectangle, ShellWindow, Size } from '#platform';
import { Delay } from '../delay.ts';
import {
  clampBoundsOriginToWorkArea,
  clampBoundsToWorkArea,
  displayWorkAreaKey,
  windowBoundsEqual,
} from './geometry.ts';
import {
  readIsMaximized,
  readWindowState,
  WINDOW_MIN_HEIGHT,
  WINDOW_MIN_WIDTH,
  writeIsMaximized,
  writeWindowState,
} from './window-state.ts';
import type { WorkPanelRuntime } from './work-panel.ts';

const DEFAULT_SIZE = { width: 1200, height: 800 };
const STATE_SAVE_DELAY_MS = 600;
/** A move is over when no step of it follows for this long. */
const WORK_PANEL_MOVE_SETTLE_MS = 220;
/** After that, a new display still counts as the user's choice for a while. */
const WORK_PANEL_USER_MOVE_RETIRE_MS = 2000;

const within = (size: Size, area: Size): Size => ({
  width: Math.min(size.width, area.width),
  height: Math.min(size.height, area.height),
});

const minimumSizeIn = (workArea: Rectangle) =>
  within({ width: WINDOW_MIN_WIDTH, height: WINDOW_MIN_HEIGHT }, workArea);

/** The place for a new main window: that of the last one, as far as it still fits. */
export function initialPlacement({ dataDir, displays }: { dataDir: string; displays: Displays }) {
  const saved = readWindowState(dataDir);
  const { workArea } = displays.matching(saved ?? { x: 0, y: 0, ...DEFAULT_SIZE });
  const bounds = saved && clampBoundsToWorkArea(saved, workArea);
  return {
    bounds,
    size: within(bounds ?? DEFAULT_SIZE, workArea),
    minimumSize: minimumSizeIn(workArea),
    isMaximized: readIsMaximized(dataDir),
  };
}

export interface PlacementOptions {
  window: ShellWindow;
  /** The place in which the window was meant to open; nothing when the system chose. */
  restoredBounds: Rectangle | undefined;
  state: WorkPanelState;
  workPanel: WorkPanelRuntime;
  displays: Displays;
  dataDir: string;
  platform: NodeJS.Platform;
  isLiveWindow(): boolean;
  /** Nothing is saved while the window is only being brought back into reach. */
  isRecovering(): boolean;
}

/**
 * Knows where the user wants the main window, and keeps that for the next start. Moves that the
 * system or the application made do not count.
 */
export function followPlacement(options: PlacementOptions) {
  const { window, state, workPanel, displays, isLiveWindow } = options;

  const notePlace = (bounds: Rectangle) => {
    state.workPanelBaseBounds = bounds;
    state.workPanelLastAppliedBounds = window.bounds;
  };

  function persistNormalWindowState(): void {
    saveLater.stop();
    if (!isLiveWindow() || options.isRecovering()) return;
    const bounds = window.normalBounds;
    const display = displays.matching(bounds);
    const displayKey = displayWorkAreaKey(display);
    const transition = workPanel.classifyDisplayTransition(displayKey);
    let base = workPanel.observedWorkPanelBaseBounds(bounds, transition);
    if (transition === 'user-moved') {
      base = clampBoundsOriginToWorkArea(base, display.workArea);
      state.workPanelDisplayKey = displayKey;
      state.workPanelUserMovePending = false;
    }
    if (transition !== 'os-adjusted') {
      state.workPanelBaseBounds = base;
      state.workPanelLastAppliedBounds = bounds;
    }
    writeWindowState(options.dataDir, base);
  }

  const saveLater = new Delay(STATE_SAVE_DELAY_MS, persistNormalWindowState);
  const scheduleStateSave = () => saveLater.start();
  const retireMove = new Delay(WORK_PANEL_MOVE_SETTLE_MS + WORK_PANEL_USER_MOVE_RETIRE_MS, () => {
    state.workPanelUserMovePending = false;
  });

  function noteUserWindowMove(): void {
    if (!isLiveWindow()) return;
    const expected = state.expectedWorkPanelBounds;
    state.expectedWorkPanelBounds = null;
    if (expected && windowBoundsEqual(expected, window.bounds)) return;
    state.workPanelUserMovePending = true;
    retireMove.start();
  }

  /** The system has moved the displays: what it does to the window is not the user's wish. */
  function reconcileDisplayTopology(): void {
    state.workPanelUserMovePending = false;
  }

  /** Puts the window somewhere without taking that for the user's wish to move it. */
  function moveTo(bounds: Rectangle): void {
    state.expectedWorkPanelBounds = bounds;
    window.setBounds(bounds);
    notePlace(window.bounds);
  }

  workPanel.applyWorkPanelReservation();
  state.expectedWorkPanelBounds = null;
  state.workPanelUserMovePending = false;
  notePlace(options.restoredBounds ?? window.bounds);
  state.workPanelDisplayKey = displayWorkAreaKey(displays.matching(window.bounds));

  window.onMove(() => {
    noteUserWindowMove();
    scheduleStateSave();
  });
  window.onResize(scheduleStateSave);
  window.onStateChange(() => {
    const isPassing = window.isMinimized || window.isFullScreen;
    if (isLiveWindow() && !isPassing) writeIsMaximized(options.dataDir, window.isMaximized);
  });
  const stopWatchingDisplays = displays.onChange(reconcileDisplayTopology);

  return {
    persistNormalWindowState,
    moveTo,

    /** After full screen or maximised, on a display that may have shrunk meanwhile. */
    refitWindowToWorkArea(): void {
      const isNormal = !window.isMaximized && !window.isFullScreen && !window.isMinimized;
      if (options.platform === 'darwin' || !isLiveWindow() || !isNormal) return;
      const { workArea } = displays.matching(window.bounds);
      window.setMinimumSize(minimumSizeIn(workArea));
      const fitted = clampBoundsToWorkArea(window.bounds, workArea);
      if (!windowBoundsEqual(fitted, window.bounds)) moveTo(fitted);
    },

    dispose(): void {
      stopWatchingDisplays();
      saveLater.stop();
      retireMove.stop();
    },
  };
}
