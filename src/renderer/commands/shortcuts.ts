import { api, windowBridge } from '#renderer/foundation';
import { hasWorkPanel, useAppStore } from '#renderer/store';
import type { NativeMenuAction } from '#shared/app';
import {
  KEYBOARD_SHORTCUTS,
  type KeyboardShortcutId,
  keybindingDisplayParts,
  keyboardEventMatchesBinding,
  resolveKeybinding,
} from '#shared/keys';
import { runMenuCommand, showErrorToast } from './commands.ts';
import { focusComposer } from './focus.ts';
import { pluginShortcutsIn } from './plugin-shortcuts.ts';

const store = useAppStore.getState;
const native = (action: NativeMenuAction) => () => api.nativeMenuAction(action);

type Action = () => unknown;

/** The shortcuts of parts of the page that are not always there. */
type OfferedShortcut = 'voiceToggle' | 'voiceCancel';

const ACTIONS: Record<Exclude<KeyboardShortcutId, OfferedShortcut>, Action> = {
  navigateBack: () => store().navBack(),
  navigateForward: () => store().navForward(),
  newTask: () => runMenuCommand('newTask'),
  openProject: () => runMenuCommand('openProject'),
  openSettings: () => runMenuCommand('openSettings'),
  openSearch: () => runMenuCommand('openSearch'),
  openCommandPalette: () => runMenuCommand('openCommandPalette'),
  openPluginLauncher: () => api.togglePluginLauncher(),
  toggleSidebar: () => runMenuCommand('toggleSidebar'),
  openWorkPanel() {
    if (store().page !== 'settings' && hasWorkPanel(store())) store().toggleWorkPanel();
  },
  abort: () => store().abort(),
  toggleWindow: native('toggleMainWindow'),
  resetZoom: native('resetZoom'),
  zoomIn: native('zoomIn'),
  zoomOut: native('zoomOut'),
  toggleFullScreen: native('toggleFullScreen'),
};

const offered = new Map<OfferedShortcut, Action>();

/** Has a shortcut do something until the returned function is called. Its keys are free otherwise. */
export function offerShortcut(id: OfferedShortcut, action: Action): () => void {
  offered.set(id, action);
  return () => {
    if (offered.get(id) === action) offered.delete(id);
  };
}

const actionOf = (id: KeyboardShortcutId): Action | undefined =>
  id === 'voiceToggle' || id === 'voiceCancel' ? offered.get(id) : ACTIONS[id];

const platform = () => windowBridge()?.platform ?? 'linux';

const bindingOf = (shortcut: (typeof KEYBOARD_SHORTCUTS)[number]) =>
  resolveKeybinding(shortcut, store().settings?.keybindings, platform());

/** A shortcut as it is written on keys, such as "Ctrl+K"; nothing when it is switched off. */
export function shortcutLabel(id: KeyboardShortcutId): string | undefined {
  const shortcut = KEYBOARD_SHORTCUTS.find((one) => one.id === id);
  const parts = keybindingDisplayParts(shortcut && bindingOf(shortcut), platform());
  return parts.join(platform() === 'darwin' ? '' : '+') || undefined;
}

/** A name with its shortcut behind it, for tooltips. */
export function withShortcut(name: string, id: KeyboardShortcutId): string {
  const label = shortcutLabel(id);
  return label ? `${name} (${label})` : name;
}

const IS_COMPOSING_KEY_CODE = 229;

/** What has got the focus by a press of the mouse, and shows no ring. Fields always show theirs. */
let pressed: EventTarget | null = null;
const notePress = ({ target }: FocusEvent) => {
  pressed = target instanceof Element && !target.matches(':focus-visible') ? target : null;
};

/**
 * What is typed or pasted while nothing has the focus goes into the composer. So does that of somebody
 * who has pressed a button before: a blank would press it again. Lists whose rows are called by letters
 * have taken these.
 */
function writeIntoComposer(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, defaultPrevented } = event;
  const isPaste = (ctrlKey || metaKey) && key.toLowerCase() === 'v';
  const isText = isPaste || (key.length === 1 && key !== ' ' && !ctrlKey && !metaKey);
  const { activeElement } = document;
  const isFree = activeElement === document.body || activeElement === pressed;
  if (isText && !altKey && isFree && !defaultPrevented) focusComposer({ atOnce: true });
}

/** The command of a plugin that has these keys. Those of the application come first. */
const pluginCommandFor = (event: KeyboardEvent) =>
  pluginShortcutsIn(store().plugins, store().workspace?.path).find(({ binding }) =>
    keyboardEventMatchesBinding(binding, event, platform()),
  )?.command;

/** Answers the keys that work everywhere in the window, until the returned function is called. */
export function installShortcuts(): () => void {
  const handle = (event: KeyboardEvent) => {
    if (event.isComposing || event.keyCode === IS_COMPOSING_KEY_CODE) return;
    const shortcut = KEYBOARD_SHORTCUTS.find((one) =>
      keyboardEventMatchesBinding(bindingOf(one), event, platform()),
    );
    if (!shortcut) {
      const command = pluginCommandFor(event);
      if (!command) return writeIntoComposer(event);
      event.preventDefault();
      if (!event.repeat) api.executeCommand(command).catch(showErrorToast);
      return;
    }
    const act = actionOf(shortcut.id);
    if (!act || (event.repeat && shortcut.id.startsWith('navigate'))) return;
    event.preventDefault();
    // A held key repeats only larger and smaller.
    if (event.repeat && !shortcut.id.startsWith('zoom')) return;
    void (async () => act())().catch(showErrorToast);
  };
  window.addEventListener('keydown', handle);
  window.addEventListener('focusin', notePress);
  return () => {
    window.removeEventListener('keydown', handle);
    window.removeEventListener('focusin', notePress);
  };
}
