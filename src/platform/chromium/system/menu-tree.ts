import type { MenuItem } from '#platform';
import type { MenuNode } from './menu-node.ts';

export interface MenuTree {
  nodes: MenuNode[];
  /** Does what the item with this number is for. */
  choose(id: number): void;
}

/** "&" marks the key that follows it; a doubled one stands for itself. */
function readLabel(text: string, hasMnemonics: boolean): { label: string; mnemonic: number } {
  if (!hasMnemonics) return { label: text, mnemonic: -1 };
  let label = '';
  let mnemonic = -1;
  for (let at = 0; at < text.length; at++) {
    if (text[at] === '&' && at + 1 < text.length) {
      at++;
      if (text[at] !== '&') mnemonic = label.length;
    }
    label += text[at];
  }
  return { label, mnemonic };
}

/** The menu itself is 0. No number comes again: it may still be on its way when the menu has changed. */
let last = 0;

export function menuTree(
  items: MenuItem[],
  platform: NodeJS.Platform = process.platform,
): MenuTree {
  const actions = new Map<number, () => void>();
  const nodesOf = (list: MenuItem[]): MenuNode[] =>
    list.map((item) => {
      const id = ++last;
      if (item.type === 'separator') {
        const rest = { label: '', mnemonic: -1, isEnabled: true, isChecked: false, children: [] };
        return { id, kind: 'separator', ...rest };
      }
      const isChecked = item.checked ?? false;
      if (item.enabled !== false) {
        actions.set(id, () => item.click?.(item.type === 'checkbox' ? !isChecked : isChecked));
      }
      return {
        id,
        kind: item.type === 'checkbox' ? 'checkbox' : 'item',
        ...readLabel(item.label ?? '', platform !== 'darwin'),
        isEnabled: item.enabled ?? true,
        isChecked,
        children: nodesOf(item.submenu ?? []),
      };
    });
  const nodes = nodesOf(items);
  return { nodes, choose: (id) => actions.get(id)?.() };
}

/** The menu of a tray. One that changes while it is open still does what the user reads there. */
export function createMenuChoice() {
  let trees: MenuTree[] = [];
  return {
    replace(tree: MenuTree): void {
      trees = [tree, ...trees.slice(0, 1)];
    },
    choose(id: number): void {
      for (const tree of trees) tree.choose(id);
    },
  };
}
