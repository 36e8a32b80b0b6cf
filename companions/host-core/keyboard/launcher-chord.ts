import { createRequire } from 'node:module';
import * as z from 'zod';
import { CodedError } from '#shared/errors';
import type { Core } from '../core.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';

const require = createRequire(import.meta.url);

/** Windows opens a window's menu on this chord, so an application cannot register it. */
const LAUNCHER_CHORD = 'Alt+Space';

/** Starts to hear the chord, whichever application is in front; answers how to stop. */
function listen(pressed: () => void): () => void {
  const { uIOhook, UiohookKey } = require('uiohook-napi') as typeof import('uiohook-napi');
  let held = false;
  uIOhook.on('keydown', ({ keycode, altKey, ctrlKey, shiftKey, metaKey }) => {
    if (keycode !== UiohookKey.Space || held) return;
    // A key that is held down repeats itself.
    held = true;
    if (altKey && !ctrlKey && !shiftKey && !metaKey) pressed();
  });
  uIOhook.on('keyup', ({ keycode }) => {
    if (keycode === UiohookKey.Space) held = false;
  });
  uIOhook.start();
  return () => {
    uIOhook.removeAllListeners();
    uIOhook.stop();
  };
}

/** Watches the launcher's chord on Windows while it is the one that the desktop has named. */
export function createKeyboardHandlers({
  notify,
}: Pick<Core, 'notify'>): StoreHandlers<'keyboard.setGlobalShortcut'> {
  let stop: (() => void) | undefined;
  return {
    'keyboard.setGlobalShortcut': accept(
      z.object({ binding: z.string().nullable() }),
      ({ binding }) => {
        if (binding !== LAUNCHER_CHORD) {
          stop?.();
          stop = undefined;
          return { ok: true };
        }
        if (process.platform !== 'win32') {
          throw new CodedError('UNSUPPORTED', 'the desktop registers this shortcut by itself');
        }
        stop ??= listen(() => notify('keyboard.shortcut', { binding: LAUNCHER_CHORD }));
        return { ok: true };
      },
    ),
  };
}
