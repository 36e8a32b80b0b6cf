/*
 * Checks how menu trees read labels, carry out choices and keep numbers apart when a menu is
 * replaced.
 */
import { expect, it, vi } from 'vitest';
import type { MenuItem } from '#platform';
import { createMenuChoice, menuTree } from './menu-tree.ts';

// The mnemonic counts in the label as shown: in "Save & close" the c is at 7, after the doubled
// mark has shrunk to one. On macOS the text stays untouched, and a mark with nothing after it is
// kept.
it.each([
  ['Fix a && b', 'linux', 'Fix a & b', -1],
  ['&Quit', 'win32', 'Quit', 0],
  ['Save && &close', 'linux', 'Save & close', 7],
  ['R&D', 'darwin', 'R&D', -1],
  ['Trailing &', 'linux', 'Trailing &', -1],
] as const)('reads the label %j on %s as %j', (label, platform, shown, mnemonic) => {
  const [node] = menuTree([{ label }], platform).nodes;
  expect(node).toMatchObject({ label: shown, mnemonic });
});

it('carries out the chosen item, at any depth, unless it is disabled', () => {
  const click = vi.fn();
  const checkbox: MenuItem = { type: 'checkbox', checked: true, label: 'Top', click };
  const tree = menuTree([
    { type: 'separator' },
    { label: 'More', submenu: [checkbox, { label: 'Off', enabled: false, click }] },
  ]);
  const [, more] = tree.nodes;
  for (const { id } of more?.children ?? []) tree.choose(id);
  tree.choose(99);
  // The ticked checkbox reports its new state, false; the disabled item and the unknown number do
  // nothing.
  expect(click.mock.calls).toEqual([[false]]);
});

it('does what the user reads in a menu that has just changed', () => {
  const chosen = vi.fn();
  const choice = createMenuChoice();
  const menuOf = (...labels: string[]) => {
    const tree = menuTree(labels.map((label) => ({ label, click: () => chosen(label) })));
    choice.replace(tree);
    return tree.nodes.map(({ id }) => id);
  };
  const [id = 0] = menuOf('Old session');
  menuOf('New session', 'Old session');
  // If the first entry has number 10, the new menu has 11 and 12. So 10 still finds the old action
  // in the previous tree, which is kept, and matches nothing in the new one.
  choice.choose(id);
  expect(chosen.mock.calls).toEqual([['Old session']]);
});
