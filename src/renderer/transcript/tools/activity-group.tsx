import { memo, useContext, useMemo } from 'react';
import { useTranslator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import type { RunActivity } from '#shared/chat';
import type { ActivityItem } from '../projection/entries.ts';
import { sameDelegateGroup } from '../projection/reuse.ts';
import { runPhaseText } from '../projection/run-phases.ts';
import { SearchTargetContext } from '../search/search-target.ts';
import {
  activityPreview,
  isThinkingPlaceholder,
  normalizeThinkingDisplayMode,
} from './activity.ts';
import {
  type DelegationStatuses,
  type DelegationTimings,
  delegationCounts,
  delegationStatuses,
  delegationTimings,
  isSubagentCallItem,
} from './delegations.ts';
import { disclosureKey, useDisclosure } from './disclosure.tsx';
import { HostedSearchRow } from './hosted-search-row.tsx';
import { ProcessActivityGroup } from './process-activity-group.tsx';
import { SubagentGroup } from './subagent-group.tsx';
import { SubagentTopology } from './subagent-topology.tsx';
import { ThinkingRow } from './thinking-row.tsx';
import { ToolRow } from './tool-row.tsx';

export interface ActivityGroupProps {
  items: ActivityItem[];
  /** The agent is at work in this very group. */
  isActive: boolean;
  /** When the text after the group began. */
  endedAt?: string | undefined;
  /** No other group of the turn follows. */
  isLast?: boolean;
  runtimeActivity?: RunActivity | undefined;
  /** What the whole turn knows of its subagents. */
  turnDelegationStatuses?: DelegationStatuses | undefined;
  turnDelegationTimings?: DelegationTimings | undefined;
}

/** Whether two steps draw the same. */
export function sameActivityItem(left: ActivityItem, right: ActivityItem): boolean {
  if (left.message !== right.message) return false;
  if (left.kind === 'tool' && right.kind === 'tool') {
    return sameDelegateGroup(left.delegate, right.delegate);
  }
  if (left.kind === 'hostedSearch' && right.kind === 'hostedSearch') {
    return left.round === right.round;
  }
  return left.kind === right.kind;
}

export function sameActivityGroupProps(
  left: ActivityGroupProps,
  right: ActivityGroupProps,
): boolean {
  const isSame =
    left.isActive === right.isActive &&
    left.endedAt === right.endedAt &&
    left.isLast === right.isLast &&
    left.runtimeActivity === right.runtimeActivity &&
    left.items.length === right.items.length &&
    left.items.every((item, index) => {
      const other = right.items[index];
      return other !== undefined && sameActivityItem(item, other);
    });
  if (!isSame || !left.items.some(isSubagentCallItem)) return isSame;
  return (
    left.turnDelegationStatuses === right.turnDelegationStatuses &&
    left.turnDelegationTimings === right.turnDelegationTimings
  );
}

/** The steps that are shown at all: whoever wants no reasoning sees only that there is some. */
function visibleActivityItems(items: ActivityItem[], isCompact: boolean, isActive: boolean) {
  if (!isCompact) return items;
  return items.filter(
    ({ kind, message }) => kind !== 'thinking' || isThinkingPlaceholder(message, isActive),
  );
}

function keyOf(item: ActivityItem): string {
  const round = item.kind === 'hostedSearch' ? item.round.id : '';
  return [item.kind, item.message.id, round].join('-');
}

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

/** Names the search that has led to one of the steps. */
function useGroupRevealRequest(items: readonly ActivityItem[]): string | undefined {
  const target = useContext(SearchTargetContext);
  const isWithin = target && items.some(({ message }) => message.id === target.messageId);
  return isWithin ? String(target.requestId) : undefined;
}

/** What the agent did between two texts. */
export const ActivityGroup = memo(function ActivityGroup(props: ActivityGroupProps) {
  const { items, isActive, endedAt, isLast = false, runtimeActivity } = props;
  const { turnDelegationStatuses, turnDelegationTimings } = props;
  const texts = useTranslator();
  const mode = useAppStore((state) => state.settings?.thinkingDisplayMode);
  const isCompact = normalizeThinkingDisplayMode(mode) === 'compact';
  const statuses = useMemo(
    () => turnDelegationStatuses ?? delegationStatuses(items),
    [turnDelegationStatuses, items],
  );
  const timings = useMemo(
    () => turnDelegationTimings ?? delegationTimings(items),
    [turnDelegationTimings, items],
  );
  const subagents = items.filter(isSubagentCallItem);
  const hasSubagents = subagents.length > 0;
  const isAtWork = isActive || (hasSubagents && delegationCounts(subagents, statuses).running > 0);

  const visible = visibleActivityItems(items, isCompact, isActive);
  const first = items[0];
  const round = first?.kind === 'hostedSearch' ? (first.round.id ?? '') : '';
  const disclosure = useDisclosure(
    hasSubagents ? isAtWork : visible.length < 2 || (!isCompact && isActive),
    useGroupRevealRequest(items),
    disclosureKey('activity', first?.message.id ?? '', first?.kind ?? '', round),
  );

  const rows = items.map((item, index) => {
    if (!isSubagentCallItem(item)) {
      const isEnd = index === items.length - 1;
      const autoOpen = isEnd && (item.kind === 'thinking' ? isActive : !isCompact && isLast);
      return <Step key={keyOf(item)} item={item} isActive={isActive} autoOpen={autoOpen} />;
    }
    // The first of them stands for all.
    return (
      item === subagents[0] && (
        <SubagentTopology
          key={keyOf(item)}
          items={subagents}
          delegationStatuses={statuses}
          delegationTimings={timings}
        />
      )
    );
  });

  if (!hasSubagents) {
    return (
      <ProcessActivityGroup items={visible} active={isActive} disclosure={disclosure}>
        {rows}
      </ProcessActivityGroup>
    );
  }
  const last = visible.at(-1);
  const isToldElsewhere = runtimeActivity && runPhaseText(runtimeActivity, texts) !== undefined;
  return (
    <SubagentGroup
      items={items}
      subagents={subagents}
      statuses={statuses}
      timings={timings}
      active={isAtWork}
      endedAt={endedAt}
      preview={last && !isToldElsewhere ? activityPreview(last) : ''}
      phase={runtimeActivity?.phase}
      disclosure={disclosure}
    >
      {rows}
    </SubagentGroup>
  );
}, sameActivityGroupProps);
