import type { GlobalShortcuts, Point } from '#platform';
import { parseAccelerator } from './accelerators.ts';
import { type KeyboardHook, startKeyboardHook } from './keyboard-hook.ts';
import { osascript } from './osascript.ts';
import type { XDisplayLink } from './x11/display.ts';

export interface SystemShortcuts extends GlobalShortcuts {
  /** macOS: learns whether the user lets the application hear keys. */
  prepare(): Promise<void>;
  /** The pointer's last known place, if anybody watches it. */
  cursor(): Point | undefined;
  dispose(): void;
}

const MAC_LEAVE = `
ObjC.import('Cocoa');
ObjC.bindFunction('AXIsProcessTrusted', ['bool', []]);
function run() {
  return String($.AXIsProcessTrusted());
}`;

/**
 * Under X11 a combination is ours alone or refused. Elsewhere it is only heard, and reaches the
 * application in front as well. A Wayland desktop lets nobody listen.
 */
export function createShortcuts({
  getDisplay,
  isHeadless,
}: {
  getDisplay(): XDisplayLink | undefined;
  isHeadless: boolean;
}): SystemShortcuts {
  const handlers = new Map<string, () => void>();
  const pressed = (accelerator: string) => handlers.get(accelerator)?.();
  let hook: KeyboardHook | undefined;
  let mayListen = process.platform !== 'darwin';
  let stopListening: (() => void) | undefined;

  const take = (accelerator: string): boolean => {
    const keys = parseAccelerator(accelerator);
    if (!keys) return false;
    // Without a screen nobody presses keys, so nobody keeps them from us either.
    if (isHeadless) return true;
    if (process.platform !== 'linux') {
      // The system would ask the user, in words that frighten, and again at each start.
      if (!mayListen) return false;
      hook ??= startKeyboardHook(pressed);
      return hook?.add(accelerator, keys) ?? false;
    }
    const display = process.env.WAYLAND_DISPLAY ? undefined : getDisplay();
    if (!display) return false;
    stopListening ??= display.onPressed(pressed);
    return display.askNow('grab', accelerator, keys) ?? false;
  };
  const unregister = (accelerator: string) => {
    if (!handlers.delete(accelerator)) return;
    hook?.remove(accelerator);
    getDisplay()
      ?.ask('release', accelerator)
      .catch(() => {});
  };

  return {
    async prepare() {
      if (process.platform !== 'darwin') return;
      mayListen = (await osascript(MAC_LEAVE, null).catch(() => '')) === 'true';
    },
    register(accelerator, handler) {
      if (handlers.has(accelerator)) return false;
      const isOurs = take(accelerator);
      if (isOurs) handlers.set(accelerator, handler);
      return isOurs;
    },
    unregister,
    unregisterAll() {
      for (const accelerator of [...handlers.keys()]) unregister(accelerator);
    },
    cursor: () => getDisplay()?.askNow('pointer') ?? hook?.pointer,
    dispose() {
      stopListening?.();
      hook?.stop();
      handlers.clear();
    },
  };
}
