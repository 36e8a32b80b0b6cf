import { type ReactNode, useRef } from 'react';
import { useNearWindow } from '#renderer/kit';

const BLOCK_ROWS = 40;

interface LazyRowsProps<Row> {
  rows: readonly Row[];
  /** How high a row is, as long as it is not drawn. */
  rowHeight: string;
  children(row: Row): ReactNode;
}

/** Some services have thousands of models: those far from the window are not drawn. */
export function LazyRows<Row extends { id: string }>({ rows, ...block }: LazyRowsProps<Row>) {
  return Array.from({ length: Math.ceil(rows.length / BLOCK_ROWS) }, (_, index) => {
    const some = rows.slice(index * BLOCK_ROWS, (index + 1) * BLOCK_ROWS);
    // biome-ignore lint/suspicious/noArrayIndexKey: a block is its place in the list
    return <Block key={index} {...block} rows={some} />;
  });
}

function Block<Row>({ rows, rowHeight, children }: LazyRowsProps<Row>) {
  const block = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(block);
  return (
    <div ref={block} style={{ minHeight: `calc(${rows.length} * ${rowHeight})` }}>
      {isNear && rows.map(children)}
    </div>
  );
}
