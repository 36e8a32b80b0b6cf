import { memo, type ReactNode } from 'react';

/** The number of items that are looked at together, as nearly all of them stay as they are. */
const RUN_LENGTH = 32;

export interface GrowingListProps<Item> {
  items: readonly Item[];
  /** Draws an item under its index as the key. It has to stay the same function. */
  draw(item: Item, index: number): ReactNode;
  /** Puts the items into elements of this class, some in each. */
  groupClass?: string | undefined;
}

interface RunProps extends GrowingListProps<unknown> {
  start: number;
}

const Run = memo(
  ({ items, start, draw, groupClass }: RunProps) => {
    const drawn = items.map((item, index) => draw(item, start + index));
    return groupClass ? <div className={groupClass}>{drawn}</div> : drawn;
  },
  (before, next) =>
    before.draw === next.draw &&
    before.items.length === next.items.length &&
    before.items.every((item, index) => item === next.items[index]),
);

/** A long list that changes at its end, many times a second: what stands before costs nothing. */
export function GrowingList<Item>({ items, draw, groupClass }: GrowingListProps<Item>) {
  const runs: ReactNode[] = [];
  for (let start = 0; start < items.length; start += RUN_LENGTH) {
    const run = items.slice(start, start + RUN_LENGTH);
    const shared = { items: run, start, draw: draw as RunProps['draw'], groupClass };
    runs.push(<Run key={start} {...shared} />);
  }
  return runs;
}
