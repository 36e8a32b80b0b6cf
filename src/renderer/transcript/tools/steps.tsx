import './steps.css';
import { type CSSProperties, memo, type ReactNode, useContext, useRef, useState } from 'react';
import { joinClassNames, useNearWindow } from '#renderer/kit';
import { type ActivityItem, itemKey } from '../projection/entries.ts';
import { SearchTargetContext } from '../search/search-target.ts';
import { HostedSearchRow } from './hosted-search-row.tsx';
import { ThinkingRow } from './thinking-row.tsx';
import { ToolRow } from './tool-row.tsx';

function Step(props: { item: ActivityItem; isActive: boolean; autoOpen: boolean }) {
  const { item, isActive, autoOpen } = props;
  const { message } = item;
  const streaming = isActive && message.status === 'streaming';
  switch (item.kind) {
    case 'thinking':
      return <ThinkingRow message={message} streaming={streaming} autoOpen={autoOpen} />;
    case 'hostedSearch':
      return (
        <HostedSearchRow
          messageId={message.id}
          round={item.round}
          streaming={streaming}
          autoOpen={autoOpen}
        />
      );
    case 'tool':
      return (
        <ToolRow message={message} delegate={item.delegate} autoOpen={autoOpen} imagesInTurn />
      );
  }
}

interface StepsProps {
  /** The id of the group. */
  id: string;
  items: readonly ActivityItem[];
  /** The agent is at work in these very steps. */
  isActive: boolean;
  /** The last one opens by itself. */
  opensLast: boolean;
}

/** The number of steps that are drawn together. */
const PART_LENGTH = 25;

/**
 * Steps below one another. There may be thousands: they are drawn when they come near the window. Parts
 * are counted from the step that the group is known by, so that they stay the same when more steps
 * come, behind them or before them.
 */
export function Steps({ id, items, isActive, opensLast }: StepsProps) {
  const origin = Math.max(
    0,
    items.findIndex((item) => itemKey(item) === id),
  );
  const parts: ReactNode[] = [];
  const first = origin % PART_LENGTH;
  for (let start = first && first - PART_LENGTH; start < items.length; start += PART_LENGTH) {
    const end = start + PART_LENGTH;
    const isEnd = end >= items.length;
    parts.push(
      <StepsPart
        key={start - origin}
        items={items.slice(Math.max(0, start), end)}
        isActive={isActive}
        opensLast={isEnd && opensLast}
        isEnd={isEnd}
      />,
    );
  }
  return parts;
}

interface StepsPartProps extends Omit<StepsProps, 'id'> {
  isEnd: boolean;
}

const StepsPart = memo(
  function StepsPart({ items, isActive, opensLast, isEnd }: StepsPartProps) {
    const place = useRef<HTMLDivElement>(null);
    const [isDrawn, setDrawn] = useState(isEnd);
    const isNear = useNearWindow(place, isDrawn);
    const target = useContext(SearchTargetContext);
    const isSearched = items.some(({ message }) => message.id === target?.messageId);
    if (!isDrawn && (isNear || isSearched)) setDrawn(true);
    return (
      <div
        ref={place}
        className={joinClassNames('steps', !isEnd && 'is-whole', !isDrawn && 'is-later')}
        style={{ '--steps': items.length } as CSSProperties}
      >
        {isDrawn &&
          items.map((item, index) => (
            <Step
              key={itemKey(item)}
              item={item}
              isActive={isActive}
              autoOpen={opensLast && index === items.length - 1}
            />
          ))}
      </div>
    );
  },
  (before, next) =>
    before.isActive === next.isActive &&
    before.opensLast === next.opensLast &&
    before.isEnd === next.isEnd &&
    before.items.length === next.items.length &&
    before.items.every((item, index) => item === next.items[index]),
);
