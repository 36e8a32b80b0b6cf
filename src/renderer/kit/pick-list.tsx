import './pick-list.css';
import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from './elements.ts';
import { useNearWindow } from './near-window.ts';

export interface PickItem {
  key: string;
  /** The heading above it. Items of one group follow one another. */
  group?: string;
  disabled?: boolean;
  /** At work on what was asked of it: the highlight rests on it, and it can't be picked again. */
  isBusy?: boolean;
  /** A line parts it from the one above. */
  isParted?: boolean;
  /** Says something in its place ("Searching…"): it can't be picked. */
  isNote?: boolean;
}

export interface PickListOptions<Item extends PickItem> {
  items: readonly Item[];
  onPick(item: Item): void;
  /** The element id of the list; its options get it with "-option-" and their number behind it. */
  id?: string;
  /** The arrows go from the last item to the first one. */
  isCircular?: boolean;
  /** The key of the item that the highlight starts on; the first one unless it is given. */
  initial?: string | undefined;
}

/** How far PageUp and PageDown go. */
const PAGE = 10;

const canBePicked = ({ disabled, isNote }: PickItem) => !disabled && !isNote;

/**
 * A list whose highlight moves while the focus stays in a field: the arrows move it, Enter picks.
 * Spread `fieldProps` over the field, and `listProps` over a `PickList`. The highlight stays with
 * its item while the list changes, and goes to the first one when that is gone.
 */
export function usePickList<Item extends PickItem>(options: PickListOptions<Item>) {
  const { items, onPick, isCircular = false } = options;
  const ownId = useId();
  const id = options.id ?? ownId;
  const [lit, setLit] = useState<{ key: string | undefined; byKey: boolean } | undefined>(
    options.initial === undefined ? undefined : { key: options.initial, byKey: true },
  );
  const found = items.findIndex((item) => item.key === lit?.key && canBePicked(item));
  const active = found < 0 ? items.findIndex(canBePicked) : found;

  const move = (by: number) => {
    const open = items.flatMap((item, index) => (canBePicked(item) ? index : []));
    const from = open.indexOf(active);
    const last = open.length - 1;
    const isStep = Math.abs(by) === 1;
    const to =
      isCircular && isStep
        ? (from + by + open.length) % open.length
        : Math.max(0, Math.min(from + by, last));
    const next = items[open[to] ?? -1];
    if (next) setLit({ key: next.key, byKey: true });
  };
  const steps: Record<string, number> = {
    ArrowUp: -1,
    ArrowDown: 1,
    PageUp: -PAGE,
    PageDown: PAGE,
  };
  const handleKey = (event: KeyboardEvent) => {
    // While characters are composed, the keys belong to that.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const step = steps[event.key];
    if (!step && event.key !== 'Enter') return;
    event.preventDefault();
    if (step) return move(step);
    const item = items[active];
    if (item && !item.isBusy && !event.repeat) onPick(item);
  };

  return {
    active: items[active],
    /** Puts the highlight on an item; on the first one without a key. */
    setActive: (key?: string) => setLit({ key, byKey: true }),
    fieldProps: {
      role: 'combobox',
      'aria-expanded': true,
      'aria-autocomplete': 'list',
      'aria-controls': id,
      'aria-activedescendant': active < 0 ? undefined : `${id}-option-${active}`,
      onKeyDown: handleKey,
    } as const,
    listProps: {
      id,
      items,
      active,
      isFollowed: lit?.byKey ?? false,
      onPick,
      onPoint: (item: Item) => setLit({ key: item.key, byKey: false }),
    },
  };
}

export interface PickListProps<Item extends PickItem> {
  id: string;
  items: readonly Item[];
  active: number;
  /** The highlight was moved with the keyboard: the list scrolls along. */
  isFollowed: boolean;
  onPick(item: Item): void;
  onPoint(item: Item): void;
  /** The accessible name. */
  label: string;
  /** The content of a row. */
  children(item: Item, isActive: boolean): ReactNode;
  className?: string;
}

const BLOCK_ROWS = 40;

interface Block {
  from: number;
  to: number;
  group: string | undefined;
  heading: string | undefined;
}

/** The items cut at their groups, and long groups into blocks that are drawn when they are near. */
function blocksOf(items: readonly PickItem[]): Block[] {
  const blocks: Block[] = [];
  for (const [index, { group }] of items.entries()) {
    const last = blocks.at(-1);
    if (last && last.group === group && index - last.from < BLOCK_ROWS) last.to = index + 1;
    else {
      const heading = last?.group === group ? undefined : group;
      blocks.push({ from: index, to: index + 1, group, heading });
    }
  }
  return blocks;
}

/** The list of `usePickList`. Thousands of items are no more work than a hundred. */
export function PickList<Item extends PickItem>(props: PickListProps<Item>) {
  const { id, items, active, label, className } = props;
  const blocks = useMemo(() => blocksOf(items), [items]);
  return (
    <div
      id={id}
      role="listbox"
      // A list that scrolls would otherwise be a stop of the Tab key.
      tabIndex={-1}
      aria-label={label}
      className={joinClassNames('pick-list', className)}
    >
      {blocks.map((block) => (
        <PickBlock
          key={block.from}
          {...props}
          {...block}
          active={active >= block.from && active < block.to ? active : -1}
        />
      ))}
    </div>
  );
}

function PickBlock<Item extends PickItem>(props: PickListProps<Item> & Block) {
  const { id, items, active, from, to, group, heading, isFollowed } = props;
  const block = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(block) || from === 0 || active >= 0;
  useEffect(() => {
    if (active < 0 || !isFollowed) return;
    document.getElementById(`${id}-option-${active}`)?.scrollIntoView({ block: 'nearest' });
  }, [id, active, isFollowed]);
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: only a group is given a name
    <div
      ref={block}
      role={group === undefined ? 'presentation' : 'group'}
      aria-label={group}
      className="pick-list-block"
      style={{ '--rows': to - from, '--headings': heading ? 1 : 0 } as CSSProperties}
    >
      {heading && (
        <div className="pick-list-heading truncate" aria-hidden="true">
          {heading}
        </div>
      )}
      {isNear &&
        items.slice(from, to).map((item, offset) => {
          const index = from + offset;
          const isActive = index === active;
          if (item.isNote) {
            return (
              <div key={item.key} className="pick-list-row is-note">
                {props.children(item, false)}
              </div>
            );
          }
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the field that has the focus takes the keys
            // biome-ignore lint/a11y/useFocusableInteractive: it is named by aria-activedescendant
            <div
              key={item.key}
              id={`${id}-option-${index}`}
              role="option"
              aria-selected={isActive}
              aria-disabled={item.disabled || item.isBusy || undefined}
              aria-posinset={index + 1}
              aria-setsize={items.length}
              className={joinClassNames(
                'pick-list-row',
                isActive && 'is-active',
                item.isParted && index > 0 && 'is-parted',
              )}
              onMouseDown={(event) => event.preventDefault()}
              onPointerMove={() => !isActive && !item.disabled && props.onPoint(item)}
              onClick={() => !item.disabled && !item.isBusy && props.onPick(item)}
            >
              {props.children(item, isActive)}
            </div>
          );
        })}
    </div>
  );
}
