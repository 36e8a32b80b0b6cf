/*
 * Draws one level of a menu at a time into a single element and reports the chosen item by its id.
 * `trail` holds the submenus that were entered, and `draw` shows the last of them, or the root
 * when there is none. Clicks and keys both end in `act`, which answers for a leaf and goes one
 * level deeper for a node with children.
 */
import type { MenuNode } from '../../menu-node.ts';
import type { Menu } from '../content.ts';
import { element, icon } from './elements.ts';

/** A menu to choose from by pointer, arrow keys, or the key that a label marks. */
export function showMenu(
  menu: Menu,
  choose: (item: number) => void,
  changed: () => void,
): HTMLElement {
  const shown = element('div', { className: 'menu', role: 'menu' });
  const trail: MenuNode[][] = [];

  const act = (node: MenuNode) => {
    // Disabled items can still take the focus, so the click that Enter or a mnemonic makes is
    // stopped here.
    if (!node.isEnabled) return;
    if (node.children.length === 0) return choose(node.id);
    trail.push(node.children);
    enter();
  };
  const draw = () => {
    const items = (trail.at(-1) ?? menu.nodes).map((node) => {
      if (node.kind === 'separator') return element('hr');
      const isCheckbox = node.kind === 'checkbox';
      const item = element('div', {
        role: isCheckbox ? 'menuitemcheckbox' : 'menuitem',
        tabIndex: -1,
      });
      item.setAttribute('aria-disabled', String(!node.isEnabled));
      if (isCheckbox) item.setAttribute('aria-checked', String(node.isChecked));
      item.dataset.key = node.label[node.mnemonic]?.toLowerCase();
      item.append(
        node.isChecked ? icon('check') : element('span', { className: 'mark' }),
        node.label,
      );
      if (node.children.length > 0) {
        item.ariaHasPopup = 'menu';
        item.append(icon('more'));
      }
      item.addEventListener('click', () => act(node));
      // Pointer and arrow keys share the focus as their one mark, so the keys go on from where the
      // pointer was.
      item.addEventListener('pointermove', () => item.focus());
      return item;
    });
    shown.replaceChildren(...items);
  };
  const enter = () => {
    draw();
    walk(1, -1);
    // Comes after drawing, because the caller measures the new items.
    changed();
  };
  const items = () => [...shown.querySelectorAll<HTMLElement>('[tabindex]')];
  const walk = (step: number, from = items().indexOf(document.activeElement as HTMLElement)) => {
    const all = items();
    // Adding the length lets a step back wrap: from 0 of 4 items, (0 - 1 + 4) % 4 is 3. Starting
    // at -1 with step 1 gives the first item. An empty menu gives NaN, and nothing is focused.
    all[(from + step + all.length) % all.length]?.focus();
  };

  /** A marked letter chooses its item at once; any other leads to the item that begins with it. */
  const pick = (letter: string) => {
    const marked = items().find((item) => item.dataset.key === letter);
    if (marked) marked.click();
    else
      items()
        .find((item) => item.textContent?.toLowerCase().startsWith(letter))
        ?.focus();
  };

  shown.addEventListener('keydown', (event) => {
    const { key } = event;
    const focused = document.activeElement as HTMLElement;
    if (key === 'ArrowDown') walk(1);
    else if (key === 'ArrowUp') walk(-1);
    else if (key === 'Enter' || key === ' ') focused.click();
    else if (key === 'ArrowRight' && focused.ariaHasPopup) focused.click();
    else if (key === 'ArrowLeft' && trail.pop()) enter();
    else pick(key.toLowerCase());
    // This stops scrolling and the like but not bubbling, so Escape still reaches the document and
    // cancels.
    event.preventDefault();
  });
  draw();
  // An item can take the focus once the menu is in the document.
  queueMicrotask(() => walk(1, -1));
  return shown;
}
