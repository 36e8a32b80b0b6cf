/*
 * Shows a group of subagents as one StepRow: a heading, a line of facts and the rows passed in as
 * children. The counts from delegationCounts give both the facts and, once the group is no longer
 * active, the heading, while useElapsed supplies the time from the first source that knows it.
 * Whether the row is open is held by the disclosure that the caller passes in, and the preview
 * shows only while the group is active and closed.
 */
import './subagent-group.css';
import { type ReactNode, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { AgentIcon, joinClassNames } from '#renderer/kit';
import { legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { formatDurationSeconds } from '../projection/durations.ts';
import type { ActivityItem, ToolItem } from '../projection/entries.ts';
import { useNow } from '../use-now.ts';
import { turnTimeSpan } from './activity.ts';
import {
  type DelegationStatuses,
  type DelegationTimings,
  delegationCounts,
  delegationSpan,
} from './delegations.ts';
import type { DisclosureState } from './disclosure.tsx';
import { StepRow } from './step-row.tsx';

interface SubagentGroupProps {
  items: ActivityItem[];
  subagents: readonly ToolItem[];
  statuses: DelegationStatuses;
  timings: DelegationTimings;
  active: boolean;
  endedAt: string | undefined;
  /** The subject of the latest step; shown while the group is closed. */
  preview: string;
  phase: string | undefined;
  disclosure: DisclosureState;
  /** The rows of the steps. */
  children: ReactNode;
}

/**
 * Issues outrank warnings: with 1 issue and 3 warnings the heading speaks of issues only.
 */
function labelOf({ issues, warnings }: ReturnType<typeof delegationCounts>): TextKey {
  if (issues > 0) return 'chat.subagentsFinishedWithIssues';
  return warnings > 0 ? 'chat.subagentsFinishedWithWarnings' : 'chat.subagentsFinished';
}

/** How long the subagents have been at work, in seconds. */
function useElapsed(props: SubagentGroupProps): number {
  const { items, subagents, timings, active, endedAt } = props;
  const now = useNow(active);
  /** The time when the group was last at work: its end, unless another is told. */
  const lastActiveAt = useRef<number>(undefined);
  // Written on every active render, so that the last tick remains when active turns false. Without
  // it, a group with no recorded end would fall back to the times of its items.
  if (active) lastActiveAt.current = now;
  const span = delegationSpan(subagents, timings);
  const known = turnTimeSpan([{ kind: 'activity', items }]);
  // The delegations' own start comes first, then that of the items. With neither, the start is
  // now, which makes the result 0 instead of NaN.
  const startedAt = span.startedAt ?? known.startedAt ?? now;
  const end =
    span.completedAt ?? (Date.parse(endedAt ?? '') || lastActiveAt.current || known.endedAt);
  // While active, the clock counts even if the span already has an end. A start of 10,000 and a
  // now of 72,500 give 62.5 seconds; an end before the start gives 0.
  return Math.max(0, (active ? now : (end ?? startedAt)) - startedAt) / 1000;
}

/** The work of subagents: how many there are, how far they have come, and each of them below. */
export function SubagentGroup(props: SubagentGroupProps) {
  const { subagents, statuses, active, preview, phase, disclosure, children } = props;
  const { t } = useTranslator();
  const counts = delegationCounts(subagents, statuses);
  const { total, finished } = counts;
  const elapsed = useElapsed(props);
  const facts = [
    t('chat.subagentCount', { count: total }),
    t('chat.subagentFinishedCount', { finished, total }),
    formatDurationSeconds(elapsed),
  ];
  return (
    <StepRow
      className={joinClassNames(
        'tool-activity-group has-subagents',
        active && 'active',
        phase && `phase-${phase}`,
      )}
      data-lit={active || undefined}
      icon={<AgentIcon size={15} />}
      name={t(active ? 'chat.subagentsWorking' : labelOf(counts), { count: total })}
      isRunning={active}
      summary={
        <>
          <span className="tool-row-detail tabular truncate">{facts.join(' · ')}</span>
          {active && !disclosure.open && preview && (
            <bdi className="subagent-preview truncate" aria-hidden="true">
              {legibleName(preview)}
            </bdi>
          )}
        </>
      }
      disclosure={disclosure}
      collapseLabel={t('chat.collapseActivityGroup')}
    >
      {children}
    </StepRow>
  );
}
