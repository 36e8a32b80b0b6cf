const CONTROLS =
  'label, button, a, input, textarea, select, summary, [contenteditable], [role="option"], [role="treeitem"]';

/** What a press is meant for. */
interface Aim {
  element: Element;
  isControl: boolean;
  /** What a button does, as far as one can read it there, and whether it is pressed or open. */
  meaning: string;
  /** What a button shows: the × of each row is the same. */
  look: string;
}

/** The browser counts three presses in one place, and then from one again. */
const LAST_COUNTED = 3;
/** Presses that follow each other faster than this belong together. */
const PAUSE_MS = 500;

function aimOf(target: Element): Aim {
  const control = target.closest<HTMLElement>(CONTROLS);
  // A press on a label is one on its field, too.
  const field = control instanceof HTMLLabelElement && control.control;
  const isReadable = control instanceof HTMLButtonElement && control.dataset.steps === undefined;
  return {
    element: field || control || target,
    isControl: control !== null,
    meaning: isReadable
      ? `${control.ariaLabel ?? control.textContent} ${control.ariaPressed} ${control.ariaExpanded}`
      : '',
    look: control instanceof HTMLButtonElement ? control.className + control.innerHTML : '',
  };
}

function isStillMeant(first: Aim, now: Aim): boolean {
  if (first.element === now.element) return first.meaning === now.meaning;
  // Text that is being written is drawn anew under whoever marks a word in it.
  return !(first.isControl || now.isControl || first.element.isConnected);
}

/**
 * The second press of a double click counts only for what had the first one. It presses nothing that
 * has come under the pointer meanwhile, nor a button that has become another one, as "Send" becomes
 * "Stop", or that would close again what it has opened. Who presses on means it: the press after an
 * ignored one counts, and so does each further one on the same button of the next row, as when tab
 * after tab is closed. A button that goes a step further with each press has `data-steps`.
 */
export function installDoubleClickGuard(): void {
  let before: Aim | undefined;
  let last: Aim | undefined;
  let lastPress = { detail: 0, timeStamp: 0 };
  /** How many presses have followed each other in one place. */
  let count = 0;
  const guard = (event: MouseEvent) => {
    if (!(event.target instanceof Element)) return;
    const { detail, timeStamp } = event;
    const aim = aimOf(event.target);
    if (event.type === 'mousedown') {
      before = last;
      last = aim;
      const isCountedAnew =
        lastPress.detail === LAST_COUNTED && timeStamp - lastPress.timeStamp < PAUSE_MS;
      count = detail > 1 || isCountedAnew ? count + 1 : 1;
      lastPress = { detail, timeStamp };
    }
    if (detail < 2 || !before || isStillMeant(before, aim)) return;
    const isOfNextRow = aim.element !== before.element && aim.look === before.look;
    if (count > 2 && aim.look && isOfNextRow) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['mousedown', 'click', 'dblclick'] as const) {
    window.addEventListener(type, guard, true);
  }
  // A button that its own press has switched off hears of no second one, which would still take the
  // keyboard from what has opened.
  const keepFocus = ({ target, timeStamp }: PointerEvent) => {
    const isOff = last?.element.matches(':disabled') && last.element.contains(target as Node);
    if (!isOff || timeStamp - lastPress.timeStamp > PAUSE_MS) return;
    const { activeElement } = document;
    setTimeout(() => (activeElement as HTMLElement | null)?.focus({ preventScroll: true }));
  };
  window.addEventListener('pointerdown', keepFocus, true);
}
