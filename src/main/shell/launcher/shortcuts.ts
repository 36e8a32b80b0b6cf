import type { Backends, LauncherState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application, GlobalShortcuts } from '#platform';
import { messageOf } from '#shared/errors';
import {
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  keybindingToAccelerator,
  resolveKeybinding,
} from '#shared/keys';

/** Windows keeps this chord from applications, so host-core watches the keyboard for it. */
const HOST_CHORD = 'Alt+Space';

export interface ShellShortcutOptions {
  state: LauncherState;
  shortcuts: GlobalShortcuts;
  application: Pick<Application, 'isReady'>;
  platform: NodeJS.Platform;
  backends: Backends;
  togglePluginLauncher(): Promise<void>;
  toggleMainWindow(): void;
  logger: Pick<Logger, 'app'>;
}

/** The two shortcuts that work whichever application is in front. */
export function createShellShortcuts(options: ShellShortcutOptions) {
  const { state, shortcuts, application, platform, logger } = options;
  /** Also bindings that the system refused: the user means them for us all the same. */
  const hostGlobalBindings = new Map<string, string>();
  /**
   * Shortcuts that the system refused last. They are tried again with every change, and told once.
   */
  const refused = new Map<string, string>();

  /** The binding in force, which no plugin may take from now on; null when switched off. */
  function recordHostGlobalBinding(
    id: 'openPluginLauncher' | 'toggleWindow',
    keybindings: KeybindingOverrides | undefined,
  ): string | null {
    const [shortcut] = KEYBOARD_SHORTCUTS.filter((one) => one.id === id);
    const binding = shortcut ? resolveKeybinding(shortcut, keybindings, platform) : null;
    if (binding) hostGlobalBindings.set(id, binding);
    else hostGlobalBindings.delete(id);
    return binding;
  }

  /** Puts the binding in the place of what the system has now. A refused one is tried again. */
  function register(
    field: 'pluginLauncherAccelerator' | 'toggleWindowAccelerator',
    binding: string | null,
    pressed: () => void,
  ): void {
    const accelerator = keybindingToAccelerator(binding, platform) ?? null;
    const registered = state[field];
    if (registered === accelerator) return;
    if (registered) shortcuts.unregister(registered);
    state[field] = null;
    if (!accelerator) return;
    if (shortcuts.register(accelerator, pressed)) {
      state[field] = accelerator;
      refused.delete(field);
      return;
    }
    if (refused.get(field) === accelerator) return;
    refused.set(field, accelerator);
    const what = field === 'toggleWindowAccelerator' ? 'window toggle' : 'plugin launcher';
    const data = { accelerator, platform };
    logger.app('diagnostics', 'warn', `${what} shortcut unavailable`, { data });
  }

  /** A new host-core knows of no binding: call this after every handshake. */
  function tellHostLauncherBinding(): void {
    if (platform !== 'win32') return;
    options.backends
      .getHost()
      ?.call('keyboard.setGlobalShortcut', { binding: state.pluginLauncherBinding })
      .catch((error) => {
        logger.app('diagnostics', 'warn', 'Windows global shortcut mode update failed', {
          data: messageOf(error),
        });
      });
  }

  const launcherPressed = () => {
    options.togglePluginLauncher().catch((error) => {
      logger.app('diagnostics', 'error', 'plugin launcher shortcut failed', {
        data: messageOf(error),
      });
    });
  };

  return {
    tellHostLauncherBinding,

    /** The application's own global shortcuts, which plugins can't have. */
    hostGlobalShortcutBindings: () => [...hostGlobalBindings.values()],

    applyPluginLauncherShortcut(keybindings?: KeybindingOverrides): void {
      if (!application.isReady) return;
      const binding = recordHostGlobalBinding('openPluginLauncher', keybindings);
      state.pluginLauncherBinding = binding;
      tellHostLauncherBinding();
      const isWatchedByHost = platform === 'win32' && binding === HOST_CHORD;
      register('pluginLauncherAccelerator', isWatchedByHost ? null : binding, launcherPressed);
    },

    applyToggleWindowShortcut(keybindings?: KeybindingOverrides): void {
      if (!application.isReady) return;
      const binding = recordHostGlobalBinding('toggleWindow', keybindings);
      register('toggleWindowAccelerator', binding, options.toggleMainWindow);
    },
  };
}
