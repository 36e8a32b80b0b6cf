/*
 * Draws the steps an agent takes between two texts, as a process group or, when one of them calls
 * a subagent, as a subagent group. The component filters the steps by the thinking mode, works out
 * whether the group is at work and shares one disclosure between both forms. States and timings of
 * subagents come from the turn if given, and are otherwise derived from the group's own steps. A
 * comparison of its own guards the memo, so that a rebuilt list with the same steps does not draw
 * again.
 */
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
import { ProcessActivityGroup } from './process-activity-group.tsx';
import { Steps } from './steps.tsx';
import { SubagentGroup } from './subagent-group.tsx';
import { SubagentTopology } from './subagent-topology.tsx';

export interface ActivityGroupProps {
  /** The group, whatever steps it has. */
  id: string;
  items: ActivityItem[];
  /** The agent is at work in this very group. */
  isActive: boolean;
  /** When the text after the group began. */
  endedAt?: string | undefined;
  /** No other group of the turn follows. */
  isLast?: boolean;
  runtimeActivity?: RunActivity | undefined;
  /** The state of all subagents of the turn. */
  turnDelegationStatuses?: DelegationStatuses | undefined;
  /**
   * Like the statuses, this is compared by identity, so a new map with equal content draws the
   * groups with subagents again.
   */
  turnDelegationTimings?: DelegationTimings | undefined;
}

/** Whether two steps draw the same. */
export function sameActivityItem(left: ActivityItem, right: ActivityItem): boolean {
  // Messages are compared as objects. A changed message must therefore be a new object, because
  // one altered in place would go unnoticed.
  if (left.message !== right.message) return false;
  // Both kinds are tested so that the fields of each are known to exist. Two steps of different
  // kinds fall through to the last line and differ, even if they share a message.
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
  // The list itself may be a new array, so its length and each step are compared instead. A prop
  // added to the group has to be added here too, or its changes will not show.
  const isSame =
    left.id === right.id &&
    left.isActive === right.isActive &&
    left.endedAt === right.endedAt &&
    left.isLast === right.isLast &&
    left.runtimeActivity === right.runtimeActivity &&
    left.items.length === right.items.length &&
    left.items.every((item, index) => {
      const other = right.items[index];
      return other !== undefined && sameActivityItem(item, other);
    });
  // States and timings concern the whole turn and change while any subagent works. Groups without
  // a subagent call ignore them and are spared those draws. Looking at the left side is enough, as
  // the steps are known to be the same by now.
  if (!isSame || !left.items.some(isSubagentCallItem)) return isSame;
  return (
    left.turnDelegationStatuses === right.turnDelegationStatuses &&
    left.turnDelegationTimings === right.turnDelegationTimings
  );
}

/** The steps that are shown. With reasoning switched off, it shows only that there is some. */
function visibleActivityItems(items: ActivityItem[], isCompact: boolean, isActive: boolean) {
  // In compact mode a thought stays only while its message streams and has no answer text yet.
  if (!isCompact) return items;
  return items.filter(
    ({ kind, message }) => kind !== 'thinking' || isThinkingPlaceholder(message, isActive),
  );
}

/** Names the search that has led to one of the steps. */
function useGroupRevealRequest(items: readonly ActivityItem[]): string | undefined {
  const target = useContext(SearchTargetContext);
  // Without a search target this is falsy, and the function gives undefined.
  const isWithin = target && items.some(({ message }) => message.id === target.messageId);
  return isWithin ? String(target.requestId) : undefined;
}

/** The agent's steps between two texts. */
export const ActivityGroup = memo(function ActivityGroup(props: ActivityGroupProps) {
  const { id, items, isActive, endedAt, isLast = false, runtimeActivity } = props;
  const { turnDelegationStatuses, turnDelegationTimings } = props;
  const texts = useTranslator();
  const mode = useAppStore((state) => state.settings?.thinkingDisplayMode);
  const isCompact = normalizeThinkingDisplayMode(mode) === 'compact';
  // Derived again only when the steps or the turn's states change. The map is also passed on to
  // the children, so it should not be new at each draw.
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
  // A group with subagents stays at work for as long as one of them runs, even after the agent
  // itself has moved on.
  const isAtWork = isActive || (hasSubagents && delegationCounts(subagents, statuses).running > 0);

  const visible = visibleActivityItems(items, isCompact, isActive);
  // Without subagents the first value is true for fewer than two visible steps, or in detailed
  // mode while the group is active. Three finished steps give false. With subagents it follows
  // whether the group is at work.
  const disclosure = useDisclosure(
    hasSubagents ? isAtWork : visible.length < 2 || (!isCompact && isActive),
    useGroupRevealRequest(items),
    disclosureKey('activity', id),
  );

  // This early return has to stay below all hooks, since their number may not change when the
  // first subagent call arrives.
  if (!hasSubagents) {
    // A thought at the end counts as open just while the agent is active. Any other last step does
    // so in detailed mode, in the last group of the turn. Steps gets all items, the group around
    // it only the visible ones.
    const opensLast = items.at(-1)?.kind === 'thinking' ? isActive : !isCompact && isLast;
    return (
      <ProcessActivityGroup items={visible} active={isActive} disclosure={disclosure}>
        <Steps id={id} items={items} isActive={isActive} opensLast={opensLast} />
      </ProcessActivityGroup>
    );
  }
  const last = visible.at(-1);
  // When the run phase already has a text, the preview is left empty so that the line does not
  // tell two things at once.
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
      <SubagentTopology
        items={subagents}
        delegationStatuses={statuses}
        delegationTimings={timings}
      />
    </SubagentGroup>
  );
}, sameActivityGroupProps);
