import { type KeyboardEvent, type MouseEvent, useState } from 'react';

const NONE: ReadonlySet<string> = new Set();

/**
 * Several rows selected: Ctrl or Command adds and removes one, Shift adds all from the row that was
 * pressed last. `order` has every row that can be in such a range, from top to bottom.
 */
export function useRowSelection(order: readonly string[]) {
  const [selected, setSelected] = useState(NONE);
  const [anchor, setAnchor] = useState<string>();

  /** True when the press was about the selection; else the row is to do what it does. */
  const handleClick = (event: MouseEvent | KeyboardEvent, id: string): boolean => {
    if (!event.ctrlKey && !event.metaKey && !event.shiftKey) {
      setSelected(NONE);
      setAnchor(id);
      return false;
    }
    event.preventDefault();
    event.stopPropagation();
    if (!event.shiftKey) {
      const next = new Set(selected);
      if (!next.delete(id)) next.add(id);
      setSelected(next);
      setAnchor(id);
      return true;
    }
    const [from, to] = [order.indexOf(anchor ?? ''), order.indexOf(id)];
    if (from < 0 || to < 0) {
      setSelected(new Set([id]));
      setAnchor(id);
    } else {
      const range = order.slice(Math.min(from, to), Math.max(from, to) + 1);
      setSelected(new Set([...selected, ...range]));
    }
    return true;
  };

  // Items that have left the list are no longer selected.
  const present = [...selected].filter((id) => order.includes(id));
  return {
    selected: present.length === selected.size ? selected : new Set(present),
    handleClick,
    add: (id: string) => setSelected(new Set(selected).add(id)),
    clear: () => setSelected(NONE),
  };
}
