/*
 * Registers the handlers through which a page controls its window, its close behavior and the
 * native menu. Input arrives untyped, so a handler checks it before it touches the window or the
 * state. A value that breaks a rule mostly fails with INVALID_ARGUMENT; an unknown action, or a
 * main window that is gone, throws a plain error. The work itself is left to the functions in the
 * options, and the main window is looked up anew for each request because it can be replaced.
 */
import type { IpcRegistrar, MainProcessState } from '#main/core';
import type { ShellWindow, Windows } from '#platform';
import { NATIVE_MENU_ACTIONS, WINDOW_CONTROL_ACTIONS } from '#shared/app';
import { CodedError } from '#shared/errors';
import { builtinWindowBackground, isThemeColorScheme } from '#shared/settings';
import { record } from '#shared/values';
import type { MenuCommands } from '../menu/menu-commands.ts';
import { parseTraySessionPreferences } from '../tray/preferences.ts';
import type { TraySessions } from '../tray/sessions.ts';
import { flagsOf, type NativeActions, toggleMaximize } from './native-actions.ts';
import { isWindowColor, type WindowPaper } from './window-paper.ts';
import {
  parseWorkPanelChatWidth,
  parseWorkPanelReservationWidth,
  type WorkPanelRuntime,
} from './work-panel.ts';

const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);

/**
 * The cast only satisfies the compiler: a value that is no string equals no entry and gives false.
 */
const isOneOf = (list: readonly string[], value: unknown) => list.includes(value as string);

export interface WindowIpcOptions {
  state: MainProcessState;
  windows: Pick<Windows, 'ofPage'>;
  platform: NodeJS.Platform;
  workPanel: Pick<WorkPanelRuntime, 'applyWorkPanelReservation'>;
  traySessions: Pick<TraySessions, 'setPreferences'>;
  markMenuRendererReady: MenuCommands['markMenuRendererReady'];
  executeNativeMenuAction: NativeActions['executeNativeMenuAction'];
  applyCloseBehavior(behavior: 'tray' | 'quit'): void;
  paper: Pick<WindowPaper, 'keep'>;
}

/** Answers the page's requests about its window: title bar, menus, background. */
export function registerWindowIpc(registrar: IpcRegistrar, options: WindowIpcOptions): void {
  const { state, platform } = options;

  // Throws instead of answering nothing, so some handlers call it just to stop when there is no
  // window.
  const mainWindow = (): ShellWindow => {
    const window = state.mainWindow;
    if (!window || window.isDestroyed) throw new Error('main window unavailable');
    return window;
  };

  registrar.handleWithEvent('traySetSessionPreferences', async (sender, input) => {
    // Comes before the input is parsed, so another sender learns nothing about its own input and
    // changes no preferences.
    registrar.assertMainWindowSender(sender);
    const preferences = parseTraySessionPreferences(input);
    if (!preferences) throw invalid('invalid tray session preferences');
    await options.traySessions.setPreferences(preferences);
    return { ok: true };
  });

  // The width is checked but not used further: 300 and 0 both answer 0, while 100 is refused
  // because it lies between 0 and the least panel width of 244.
  registrar.handle('windowSetWorkPanelReservation', (request) => {
    if (parseWorkPanelReservationWidth(request) === undefined) {
      throw invalid('invalid work panel reservation width');
    }
    mainWindow();
    options.workPanel.applyWorkPanelReservation();
    return { requested: 0, reserved: 0 };
  });

  // Even a valid width ends in an error. The checks before it decide which one the page gets: a
  // bad width, no main window, or no work panel.
  registrar.handle('windowSetWorkPanelChatWidth', (request) => {
    if (parseWorkPanelChatWidth(request) === undefined) {
      throw invalid('invalid work panel chat width');
    }
    mainWindow();
    throw new Error('work panel unavailable');
  });

  registrar.handle('windowSetBackgroundColor', (request) => {
    // Input that is no record becomes an empty one, so it fails at the theme check and not while
    // it is taken apart.
    const { theme, color } = record(request) ?? {};
    if (!isThemeColorScheme(theme)) throw invalid('invalid window background theme');
    // Null counts as no color, and the theme's built-in background is used. The dark theme without
    // a color gives #201e1a.
    const isAbsent = color === undefined || color === null;
    if (!isAbsent && !isWindowColor(color)) throw invalid('invalid window background color');
    // Stands after the checks, so bad input fails on macOS as well; valid input changes nothing
    // there.
    if (platform === 'darwin') return { applied: false, theme };
    const background = isAbsent ? builtinWindowBackground(theme) : String(color);
    // Throws when there is no main window, and then the color is not kept for the next start
    // either.
    mainWindow().setBackgroundColor(background);
    options.paper.keep(background);
    return { applied: true, theme, color: background };
  });

  registrar.handle('windowControl', (request) => {
    const action = record(request)?.action;
    if (!isOneOf(WINDOW_CONTROL_ACTIONS, action)) {
      throw new Error('unsupported window control action');
    }
    const window = state.mainWindow;
    // Without a usable window the action is skipped and no error is thrown, unlike in the handlers
    // that call mainWindow.
    if (window && !window.isDestroyed) {
      if (action === 'minimize') window.minimize();
      else if (action === 'toggleMaximize') toggleMaximize(window);
      else if (action === 'close') window.close();
    }
    // Read after the action, so toggling a window that was not maximized answers true.
    return { maximized: flagsOf(window).maximized };
  });

  registrar.handle('closeBehaviorGet', () => ({
    behavior: state.closeBehavior,
    supported: platform !== 'darwin',
  }));

  registrar.handle('closeBehaviorSet', (request) => {
    const behavior = record(request)?.behavior;
    if (platform === 'darwin') throw invalid('close behavior is not configurable');
    // The page can be told 'ask' by closeBehaviorGet, but cannot choose it here.
    if (behavior !== 'tray' && behavior !== 'quit') throw invalid('invalid close behavior');
    options.applyCloseBehavior(behavior);
    // Answers from the state and not from the request, so the page sees what is really in force.
    return { behavior: state.closeBehavior };
  });

  registrar.handleWithEvent('menuRendererReady', ({ page }) => {
    const window = options.windows.ofPage(page);
    // The order matters: markMenuRendererReady is called only once the page is known to belong to
    // the current main window. A page without a window, or in another one, gets the error below.
    const isReady =
      window !== undefined && window === state.mainWindow && options.markMenuRendererReady(window);
    if (!isReady) throw new Error('menu renderer is not attached to the main window');
    return { ready: true };
  });

  registrar.handle('nativeMenuAction', (request) => {
    // Takes the entry from the list and not the request's value, which gives the action its exact
    // type without a cast.
    const action = NATIVE_MENU_ACTIONS.find((one) => one === record(request)?.action);
    if (!action) throw new Error('unsupported native menu action');
    return options.executeNativeMenuAction(action);
  });
}
