/*
 * Builds the menu bar as a nested list of items and hands it to the platform on macOS; elsewhere
 * null is handed over and nothing is built. Labels are looked up in the texts of the given locale,
 * and keys come from the shortcut table with the user's overrides applied. Clicks leave through
 * one of two callbacks, dispatch for commands of the app and dispatchNative for actions of the
 * shell, while items with a role carry no click. Nothing is remembered between calls, so a change
 * of language, keys or developer mode needs a new installation with the full options.
 */
import type { MenuItem, MenuRole, Menus } from '#platform';
import { APP_NAME, type AppMenuCommand, type NativeMenuAction } from '#shared/app';
import {
  KEYBOARD_SHORTCUTS,
  type KeybindingOverrides,
  type KeyboardShortcutId,
  keybindingToAccelerator,
  resolveKeybinding,
} from '#shared/keys';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

export interface ApplicationMenuOptions {
  platform: NodeJS.Platform;
  locale?: string;
  keybindings?: KeybindingOverrides | undefined;
  developerMode?: boolean;
  dispatch(command: AppMenuCommand): void;
  dispatchNative(action: NativeMenuAction): void;
}

/**
 * One object stands in many places of the template, so it must not be changed after the build.
 */
const SEPARATOR: MenuItem = { type: 'separator' };
const roles = (...names: MenuRole[]): MenuItem[] => names.map((role) => ({ role }));

/** The menu bar of macOS. */
function buildApplicationMenuTemplate({
  platform,
  locale = 'en',
  keybindings,
  developerMode = false,
  dispatch,
  dispatchNative,
}: ApplicationMenuOptions): MenuItem[] {
  const { text } = textsIn(resolveLocale(locale));

  // Gives an object to spread into an item. With newTask set to Mod+Shift+N on macOS it is {
  // accelerator: 'Command+Shift+N' }; with no keys it is empty, so the item has no such property
  // at all.
  const acceleratorOf = (id: KeyboardShortcutId) => {
    const shortcut = KEYBOARD_SHORTCUTS.find((one) => one.id === id);
    const binding = shortcut && resolveKeybinding(shortcut, keybindings, platform);
    const accelerator = keybindingToAccelerator(binding, platform);
    return accelerator === undefined ? {} : { accelerator };
  };

  const appCommand = (label: string, command: AppMenuCommand, id?: KeyboardShortcutId) => ({
    label,
    ...(id && acceleratorOf(id)),
    click: () => dispatch(command),
  });

  /** The system's own item, unless the user took its keys away: the system would give it others. */
  const nativeAction = (
    label: string,
    action: NativeMenuAction & MenuRole & KeyboardShortcutId,
  ): MenuItem => {
    // With its keys in place zoomIn becomes a role item without a label or click; with the keys
    // set to null it becomes a plain item that has both, and no role from which the system could
    // take keys.
    const keys = acceleratorOf(action);
    return keys.accelerator
      ? { role: action, ...keys }
      : { label, click: () => dispatchNative(action) };
  };

  return [
    {
      label: APP_NAME,
      submenu: [
        ...roles('about'),
        appCommand(text('menu.checkForUpdates'), 'checkForUpdates'),
        SEPARATOR,
        appCommand(text('menu.settings'), 'openSettings', 'openSettings'),
        SEPARATOR,
        ...roles('services'),
        SEPARATOR,
        ...roles('hide', 'hideOthers', 'unhide'),
        SEPARATOR,
        ...roles('quit'),
      ],
    },
    {
      label: text('menu.file'),
      submenu: [
        appCommand(text('menu.newTask'), 'newTask', 'newTask'),
        appCommand(text('menu.openProject'), 'openProject', 'openProject'),
        SEPARATOR,
        {
          label: text('menu.toggleWindow'),
          ...acceleratorOf('toggleWindow'),
          // The shortcut and the action have different names here, so nativeAction, which takes
          // one name for both, does not fit.
          click: () => dispatchNative('toggleMainWindow'),
        },
      ],
    },
    {
      label: text('menu.edit'),
      submenu: [
        ...roles('undo', 'redo'),
        SEPARATOR,
        ...roles('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
      ],
    },
    {
      label: text('menu.view'),
      submenu: [
        appCommand(text('menu.search'), 'openSearch', 'openSearch'),
        appCommand(text('menu.toggleSidebar'), 'toggleSidebar', 'toggleSidebar'),
        SEPARATOR,
        ...roles('reload'),
        SEPARATOR,
        nativeAction(text('menu.actualSize'), 'resetZoom'),
        nativeAction(text('menu.zoomIn'), 'zoomIn'),
        nativeAction(text('menu.zoomOut'), 'zoomOut'),
        SEPARATOR,
        nativeAction(text('menu.toggleFullScreen'), 'toggleFullScreen'),
        ...(developerMode
          ? [SEPARATOR, { role: 'toggleDevTools' as const, label: text('menu.toggleDevTools') }]
          : []),
      ],
    },
    {
      label: text('menu.window'),
      submenu: [...roles('minimize', 'zoom'), SEPARATOR, ...roles('front')],
    },
    {
      role: 'help',
      label: text('menu.help'),
      submenu: [
        appCommand(text('menu.appHelp'), 'openHelp'),
        appCommand(text('menu.openLogs'), 'openLogs'),
      ],
    },
  ];
}

/** Elsewhere than on macOS the page has its own menus. */
export function installApplicationMenu(menus: Menus, options: ApplicationMenuOptions): void {
  menus.setApplicationMenu(
    options.platform === 'darwin' ? buildApplicationMenuTemplate(options) : null,
  );
}
