/** A menu as another process or a page shows it: plain data, each item with a number. */
export interface MenuNode {
  id: number;
  kind: 'item' | 'checkbox' | 'separator';
  /** Without marks for keys. */
  label: string;
  /** The position in the label of the key that chooses the item; -1 for none. */
  mnemonic: number;
  isEnabled: boolean;
  isChecked: boolean;
  children: MenuNode[];
}
