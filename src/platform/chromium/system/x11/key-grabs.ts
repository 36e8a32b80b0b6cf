import type { XDisplay, XEvent } from 'x11';
import type { Accelerator } from '../accelerators.ts';
import { symbolsOf } from './keys.ts';

const SHIFT = 1;
const CAPS_LOCK = 2;
const CONTROL = 4;
const ALT = 8;
const NUM_LOCK = 16;
const META = 64;
/** A shortcut works whatever lock is on, but the server wants each case by itself. */
const LOCKS = [0, CAPS_LOCK, NUM_LOCK, CAPS_LOCK | NUM_LOCK];
const MODIFIERS = SHIFT | CONTROL | ALT | META;

interface Grab {
  accelerator: Accelerator;
  modifiers: number;
  keycodes: number[];
}

/** Key combinations that reach us, and nobody else, whichever window has the focus. */
export interface KeyGrabs {
  /** False when another program has the combination, or no key of this keyboard makes it. */
  grab(name: string, accelerator: Accelerator): Promise<boolean>;
  release(name: string): void;
}

export function createKeyGrabs(
  { client, screen, min_keycode: first, max_keycode: last }: XDisplay,
  pressed: (name: string) => void,
): KeyGrabs {
  const roots = screen.map(({ root }) => root);
  const grabs = new Map<string, Grab>();
  let released: Pick<XEvent, 'keycode' | 'time'> | undefined;

  const keycodesOf = (code: string) =>
    new Promise<number[]>((resolve) => {
      client.GetKeyboardMapping(first, last - first + 1, (error, rows) => {
        const symbols = symbolsOf(code);
        const found = (error ? [] : rows).flatMap(([symbol], at) =>
          symbol !== undefined && symbols.includes(symbol) ? [first + at] : [],
        );
        resolve(found);
      });
    });

  const take = (root: number, keycode: number, modifiers: number) =>
    new Promise<boolean>((resolve) => {
      client.GrabKey(root, 0, modifiers, keycode, 1, 1, (error) => {
        resolve(!error);
        return true;
      });
    });

  const forEachKey = (grab: Grab, act: (root: number, keycode: number, state: number) => void) => {
    for (const root of roots) {
      for (const keycode of grab.keycodes) {
        for (const lock of LOCKS) act(root, keycode, grab.modifiers | lock);
      }
    }
  };
  const letGo = (grab: Grab) =>
    forEachKey(grab, (root, keycode, state) => client.UngrabKey(root, keycode, state));

  const hold = async (name: string, accelerator: Accelerator) => {
    const modifiers =
      (accelerator.shift ? SHIFT : 0) |
      (accelerator.control ? CONTROL : 0) |
      (accelerator.alt ? ALT : 0) |
      (accelerator.meta ? META : 0);
    const grab: Grab = { accelerator, modifiers, keycodes: await keycodesOf(accelerator.code) };
    const taking: Promise<boolean>[] = [];
    forEachKey(grab, (...key) => taking.push(take(...key)));
    const taken = await Promise.all(taking);
    if (taken.length === 0 || taken.includes(false)) {
      letGo(grab);
      return false;
    }
    grabs.set(name, grab);
    return true;
  };

  /** Another layout may have moved the key. Another keyboard says the same, and moves nothing. */
  const renew = async (name: string) => {
    const grab = grabs.get(name);
    const keycodes = grab && (await keycodesOf(grab.accelerator.code));
    if (!keycodes || grabs.get(name) !== grab || `${keycodes}` === `${grab.keycodes}`) return;
    letGo(grab);
    grabs.delete(name);
    await hold(name, grab.accelerator);
  };

  client.on('event', (event) => {
    if (event.name === 'KeyRelease') released = event;
    else if (event.name === 'MappingNotify') for (const name of grabs.keys()) renew(name);
    else if (event.name === 'KeyPress') {
      // A key that is held down is released and pressed again in the same instant.
      if (released?.keycode === event.keycode && released.time === event.time) return;
      for (const [name, grab] of grabs) {
        const isMeant =
          grab.keycodes.includes(event.keycode) && (event.buttons & MODIFIERS) === grab.modifiers;
        if (isMeant) pressed(name);
      }
    }
  });

  return {
    grab: hold,
    release(name) {
      const grab = grabs.get(name);
      if (grab) letGo(grab);
      grabs.delete(name);
    },
  };
}
