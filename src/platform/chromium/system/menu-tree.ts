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

/** Numbers begin at 1: 0 is the menu itself. */
export function menuTree(
  items: MenuItem[],
  platform: NodeJS.Platform = process.platform,
): MenuTree {
  const actions = new Map<number, () => void>();
  let last = 0;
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
