/*
 * Draws nested items as one flat list of rows, which the keys, the focus and the drawing in blocks
 * all work on by index. The caller owns which folders are open and what is selected, and hears of
 * wishes through onToggle and onSelect; the tree itself keeps only the row that the user went to
 * last. A key is turned into a row, that row becomes the tab stop, and an effect focuses it after
 * the render.
 */
import './tree.css';
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import type { Icon } from './icons.tsx';
import { ChevronIcon } from './named-icons.ts';
import { useNearWindow } from './near-window.ts';
import { placeByTyping } from './typed-name.ts';

export interface TreeItem {
  /**
   * Unique in the whole tree, not just in its folder: open folders, the selection, the tab stop
   * and the React keys all go by it.
   */
  id: string;
  label: string;
  tooltip?: string;
  icon?: Icon;
  /** The content of a folder; an item without it is no folder. Only open folders are read. */
  children?: readonly TreeItem[];
  /** Says something in its place ("Loading…"): it can't be chosen. */
  isNote?: boolean;
}

export interface TreeProps {
  items: readonly TreeItem[];
  expanded: ReadonlySet<string>;
  selected?: string | undefined;
  /** The accessible name. */
  label: string;
  /** Opens or closes a folder. */
  onToggle(item: TreeItem): void;
  /** Something that is no folder was chosen. */
  onSelect(item: TreeItem): void;
  className?: string;
}

interface TreeRow {
  item: TreeItem;
  depth: number;
  place: number;
  siblings: number;
}

const BLOCK_ROWS = 40;

/** The rows that show, from top to bottom. */
function rowsOf(items: readonly TreeItem[], expanded: ReadonlySet<string>, depth = 0): TreeRow[] {
  // An open folder A with B and C, followed by D, gives A (depth 0, 1 of 2), B (depth 1, 1 of 2),
  // C (depth 1, 2 of 2) and D (depth 0, 2 of 2).
  return items.flatMap((item, index) => [
    { item, depth, place: index + 1, siblings: items.length },
    ...(item.children && expanded.has(item.id) ? rowsOf(item.children, expanded, depth + 1) : []),
  ]);
}

/**
 * Folders and what they hold. The arrows go through the rows, open, close and leave folders; a
 * letter goes to the next row that begins with it. Rows far from the window are not drawn.
 */
export function Tree(props: TreeProps) {
  const { items, expanded, selected, label, onToggle, onSelect, className } = props;
  const rows = useMemo(() => rowsOf(items, expanded), [items, expanded]);
  const tree = useRef<HTMLDivElement>(null);
  // An id and not an index, as indexes shift when a folder above opens or closes. Until it is set,
  // the selected row is the tab stop.
  const [current, setCurrent] = useState<string>();
  const found = rows.findIndex(({ item }) => item.id === (current ?? selected));
  // When that row does not show, the first row that is no note steps in. With no such row this is
  // -1, and handleKey does nothing.
  const tabStop = found < 0 ? rows.findIndex(({ item }) => !item.isNote) : found;

  // Focus has to wait until the new tab stop is rendered. The flag keeps other renders from
  // pulling the focus into the tree.
  const focusNext = useRef(false);
  useEffect(() => {
    if (!focusNext.current) return;
    focusNext.current = false;
    tree.current?.querySelector<HTMLElement>('[tabindex="0"]')?.focus();
  });

  const press = (item: TreeItem) => {
    setCurrent(item.id);
    if (item.children) onToggle(item);
    else onSelect(item);
  };
  const handleKey = (event: KeyboardEvent) => {
    const row = rows[tabStop];
    if (!row || event.ctrlKey || event.metaKey || event.altKey) return;
    // Notes keep their place with an empty name; leaving them out would shift the places against
    // the rows.
    const called = placeByTyping(
      event,
      rows.map(({ item }) => (item.isNote ? '' : item.label)),
      tabStop,
    );
    // A blank inside a name being typed has a place in `called`, so it presses nothing.
    if (called === undefined && (event.key === 'Enter' || event.key === ' ')) {
      event.preventDefault();
      // A held key would otherwise open and close the folder over and over.
      if (!event.repeat) press(row.item);
      return;
    }
    const isOpen = expanded.has(row.item.id);
    const opens = event.key === 'ArrowRight' && row.item.children && !isOpen;
    const closes = event.key === 'ArrowLeft' && row.item.children && isOpen;
    // ArrowRight on a closed folder opens it and stays there; pressed again, it goes on to the
    // first child. A result of -1 finds no row, and the key keeps its default.
    const next = opens || closes ? row : rows[called ?? nextRow(event.key, rows, tabStop)];
    if (!next) return;
    event.preventDefault();
    if (opens || closes) onToggle(row.item);
    focusNext.current = true;
    setCurrent(next.item.id);
  };

  // 100 rows give blocks that start at 0, 40 and 80, the last with 20 rows.
  const starts = rows.flatMap((_, index) => (index % BLOCK_ROWS === 0 ? index : []));
  return (
    <div
      ref={tree}
      role="tree"
      aria-label={label}
      className={joinClassNames('tree', className)}
      onKeyDown={handleKey}
    >
      {starts.map((start) => {
        const own = rows.slice(start, start + BLOCK_ROWS);
        // The block with the tab stop is drawn however far away it is, or neither Tab nor the
        // effect above would find an element to focus.
        const holdsTabStop = tabStop >= start && tabStop < start + BLOCK_ROWS;
        return (
          <TreeBlock key={start} count={own.length} isKept={start === 0 || holdsTabStop}>
            {() =>
              own.map((row, offset) => (
                <TreeRowView
                  key={row.item.id}
                  {...row}
                  isOpen={expanded.has(row.item.id)}
                  isSelected={row.item.id === selected}
                  isTabStop={start + offset === tabStop}
                  onPress={press}
                />
              ))
            }
          </TreeBlock>
        );
      })}
    </div>
  );
}

/** The row that a key leads to from another; -1 for nowhere. */
function nextRow(key: string, rows: readonly TreeRow[], from: number): number {
  const canStand = (index: number) => !rows[index]?.item.isNote;
  const look = (start: number, step: number) => {
    let at = start;
    // `at in rows` ends the search at both ends of the list, so a run of notes there gives -1.
    while (at in rows && !canStand(at)) at += step;
    return at in rows ? at : -1;
  };
  const depth = rows[from]?.depth ?? 0;
  if (key === 'ArrowDown') return look(from + 1, 1);
  if (key === 'ArrowUp') return look(from - 1, -1);
  if (key === 'Home') return look(0, 1);
  if (key === 'End') return look(rows.length - 1, -1);
  if (key === 'ArrowRight') return rows[from + 1]?.depth === depth + 1 ? look(from + 1, 1) : -1;
  if (key === 'ArrowLeft') {
    // The nearest row above with a smaller depth is the parent: with depths 0, 1, 2, 1, the last
    // row leads to index 0. Rows at depth 0 get -1.
    return rows.findLastIndex((row, index) => index < from && row.depth < depth);
  }
  return -1;
}

function TreeBlock(props: { count: number; isKept: boolean; children(): ReactNode }) {
  const block = useRef<HTMLDivElement>(null);
  // The hook stands first because `||` would skip it for kept blocks, and React needs the same
  // hooks in each render.
  const isNear = useNearWindow(block) || props.isKept;
  return (
    <div
      ref={block}
      role="presentation"
      className="tree-block"
      style={{ '--rows': props.count } as CSSProperties}
    >
      {isNear && props.children()}
    </div>
  );
}

interface TreeRowViewProps extends TreeRow {
  isOpen: boolean;
  isSelected: boolean;
  isTabStop: boolean;
  onPress(item: TreeItem): void;
}

function TreeRowView(props: TreeRowViewProps) {
  // Rows are siblings in the page, so level, place and set size have to tell assistive technology
  // how they nest.
  const { item, depth, isOpen, isSelected, isTabStop, onPress } = props;
  const { label, icon: ItemIcon, children, isNote } = item;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the tree takes the keys of its rows
    <div
      role="treeitem"
      aria-level={depth + 1}
      aria-posinset={props.place}
      aria-setsize={props.siblings}
      aria-expanded={children ? isOpen : undefined}
      aria-selected={isSelected}
      aria-disabled={isNote || undefined}
      title={item.tooltip}
      tabIndex={isTabStop ? 0 : -1}
      className={joinClassNames(
        'tree-row',
        !children && 'is-leaf',
        isSelected && 'is-selected',
        isNote && 'is-note',
      )}
      style={{ '--depth': depth } as CSSProperties}
      onClick={() => !isNote && onPress(item)}
    >
      {children && <ChevronIcon size={12} className="tree-caret" />}
      {ItemIcon && <ItemIcon size={14} />}
      <span className="truncate">{label}</span>
    </div>
  );
}
