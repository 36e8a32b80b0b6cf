import { type CSSProperties, type ReactNode, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { useNearWindow } from '#renderer/kit';
import { groupSessionsByRecency, type RecencyGroup, type SessionRow } from '#renderer/store';
import type { TextKey } from '#shared/texts';

const GROUP_TEXTS: Partial<Record<RecencyGroup, TextKey>> = {
  yesterday: 'nav.timeGroupYesterday',
  thisWeek: 'nav.timeGroupThisWeek',
  older14d: 'nav.timeGroupOlder14d',
  archived: 'nav.timeGroupArchived',
};

/** Either a session or the heading of those that follow. */
export type ListedRow = SessionRow | RecencyGroup;

/** The sessions below the days of their last change; those of today need no heading. */
export function withDays(sessions: readonly SessionRow[]): ListedRow[] {
  return groupSessionsByRecency(sessions).flatMap(({ group, sessions: members }) =>
    group === 'today' ? members : [group, ...members],
  );
}

/** The size of `.session-rows` for these rows, and for others that have no session. */
export function placeOfRows(rows: readonly ListedRow[], others = 0): CSSProperties {
  const headings = rows.filter((row) => typeof row === 'string').length;
  return { '--rows': rows.length - headings + others, '--headings': headings } as CSSProperties;
}

const BLOCK_ROWS = 16;

export interface SessionRowsProps {
  rows: readonly ListedRow[];
  /** True for a list whose first rows are in the window when it opens. */
  isFirst?: boolean | undefined;
  children(session: SessionRow): ReactNode;
}

/** Rows that are drawn once they are near the window: thousands cost no more than a few. */
export function SessionRows({ rows, isFirst = false, children }: SessionRowsProps) {
  const blocks = Array.from({ length: Math.ceil(rows.length / BLOCK_ROWS) }, (_, index) =>
    rows.slice(index * BLOCK_ROWS, (index + 1) * BLOCK_ROWS),
  );
  return blocks.map((block, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a block is a place in the list
    <RowBlock key={index} rows={block} isFirst={isFirst && index === 0}>
      {children}
    </RowBlock>
  ));
}

function RowBlock({ rows, isFirst, children }: SessionRowsProps) {
  const { t } = useTranslator();
  const block = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(block) || isFirst;
  return (
    <div ref={block} className="session-rows" style={placeOfRows(rows)}>
      {isNear &&
        rows.map((row) => {
          if (typeof row !== 'string') return children(row);
          const text = GROUP_TEXTS[row];
          return (
            <p key={row} className="sidebar-time-group-header truncate">
              {text && t(text)}
            </p>
          );
        })}
    </div>
  );
}
