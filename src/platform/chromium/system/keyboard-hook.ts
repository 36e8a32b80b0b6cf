import type { Point } from '#platform';
import { type Accelerator, isPressed } from './accelerators.ts';
import { loadNative } from './native.ts';

/** Hears every key and the pointer, whichever application is in front. It keeps none from others. */
export interface KeyboardHook {
  /** False for a key that the hook does not know. */
  add(name: string, accelerator: Accelerator): boolean;
  remove(name: string): void;
  readonly pointer: Point | undefined;
  stop(): void;
}

/** Answers nothing where the system does not let us listen. */
export function startKeyboardHook(pressed: (name: string) => void): KeyboardHook | undefined {
  const hook = loadNative<typeof import('uiohook-napi')>('uiohook-napi');
  if (!hook) return undefined;
  const { uIOhook, UiohookKey } = hook;
  const keycodes: Readonly<Record<string, number>> = UiohookKey;
  const wanted = new Map<string, { accelerator: Accelerator; keycode: number }>();
  const held = new Set<number>();
  let pointer: Point | undefined;

  uIOhook.on('keydown', ({ keycode, ctrlKey, altKey, shiftKey, metaKey }) => {
    // A key that is held down repeats itself.
    if (held.has(keycode)) return;
    held.add(keycode);
    const modifiers = { control: ctrlKey, alt: altKey, shift: shiftKey, meta: metaKey };
    for (const [name, { accelerator, keycode: meant }] of wanted) {
      const isMeant = isPressed(accelerator, { ...modifiers, code: accelerator.code });
      if (meant === keycode && isMeant) pressed(name);
    }
  });
  uIOhook.on('keyup', ({ keycode }) => held.delete(keycode));
  uIOhook.on('mousemove', ({ x, y }) => {
    pointer = { x, y };
  });
  try {
    uIOhook.start();
  } catch {
    return undefined;
  }
  return {
    add(name, accelerator) {
      const keycode = keycodes[accelerator.code.replace(/^(?:Key|Digit)/, '')];
      if (keycode === undefined) return false;
      wanted.set(name, { accelerator, keycode });
      return true;
    },
    remove: (name) => wanted.delete(name),
    get pointer() {
      return pointer;
    },
    stop() {
      uIOhook.removeAllListeners();
      uIOhook.stop();
    },
  };
}
