/*
 * Catches key presses in the main window before its page acts on them. A press is compared with
 * three shortcuts: the plugin launcher, quitting and the developer tools. The first match refuses
 * the key, so that the page does not handle it too, and then does its work; other keys pass
 * through. The state is read at each press, so a changed binding or developer mode counts at once.
 */
import type { ApplicationAppearanceState, LauncherState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, ShellWindow } from '#platform';
import { messageOf } from '#shared/errors';

export interface WindowKeyOptions {
  window: ShellWindow;
  state: Pick<ApplicationAppearanceState, 'developerMode'> &
    Pick<LauncherState, 'pluginLauncherBinding'>;
  platform: NodeJS.Platform;
  application: Pick<Application, 'quit'>;
  showPluginLauncher(): Promise<void>;
  logger: Pick<Logger, 'app'>;
}

/** The keys that belong to the main window, whatever its page would do with them. */
export function handleWindowKeys(options: WindowKeyOptions): void {
  const { state, platform, logger } = options;
  const { page } = options.window;

  page.onKey(({ type, code, alt, control, meta, shift, refuse }) => {
    // Without this, letting go of the key would run the shortcut a second time and close the
    // developer tools just opened.
    if (type !== 'down') return;
    const isAltSpace = code === 'Space' && alt && !control && !meta && !shift;
    const isLauncher =
      platform === 'win32' && state.pluginLauncherBinding === 'Alt+Space' && isAltSpace;
    // On macOS the menu bar has the key.
    const isQuit = platform !== 'darwin' && code === 'KeyQ' && control && !alt && !shift && !meta;
    // F12 is not bound to a platform below, so in developer mode it works on macOS too.
    const isInspector = platform !== 'darwin' && code === 'KeyI' && control && shift;
    if (isLauncher) {
      refuse();
      // The handler does not wait for the launcher, so a failure has to be caught here or it would
      // become an unhandled rejection.
      options.showPluginLauncher().catch((error) => {
        logger.app('diagnostics', 'error', 'plugin launcher shortcut failed', {
          data: messageOf(error),
        });
      });
    } else if (isQuit) {
      refuse();
      options.application.quit();
    } else if (state.developerMode && (code === 'F12' || isInspector)) {
      refuse();
      if (page.devTools.isOpen) page.devTools.close();
      else page.devTools.open();
    }
  });
}
