/*
 * Shows the steps of a turn in a section that folds, headed by the time taken and the number of
 * tools. While the turn is active, the display mode and the issues found decide whether it stands
 * open by default; once it ends, that depends on whether the reader was following the
 * conversation. `useStaysOpen` remembers this at the moment of the change and feeds the
 * disclosure, whose `open` decides whether `children` is called at all.
 */
import './process-section.css';
import { type ReactNode, useContext, useId, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { BrandLogo, ChevronIcon, joinClassNames } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { formatDurationSeconds } from '../projection/durations.ts';
import type { AssistantTurn, TurnPart } from '../projection/entries.ts';
import { FollowContext } from '../scrolling/follow-context.ts';
import { SearchTargetContext } from '../search/search-target.ts';
import {
  activitySummary,
  CollapseRail,
  type DelegationStatuses,
  DisclosureVisibilityScope,
  disclosureKey,
  normalizeThinkingDisplayMode,
  turnTimeSpan,
  useDisclosure,
} from '../tools/index.ts';
import { useNow } from '../use-now.ts';
import { LastMoment, useCalmFold } from './calm-fold.tsx';
import {
  activityItems,
  countProcessItems,
  isTurnThinking,
  turnContainsMessage,
} from './turn-parts.ts';

/** The time that a turn has taken so far, in whole seconds; nothing when it is unknown. */
function useElapsedSeconds(parts: readonly TurnPart[], isActive: boolean): number | undefined {
  const now = useNow(isActive);
  // With a start but no end, `endedAt` falls back to the start, so a finished turn of that kind
  // counts 0 seconds.
  const { startedAt, endedAt = startedAt } = turnTimeSpan(parts);
  if (startedAt === undefined || endedAt === undefined) return undefined;
  // `now` is renewed once a second and may lag behind a start that has just come: (5000 - 5400) /
  // 1000 floors to -1, which becomes 0. A span of 2999 ms gives 2.
  return Math.max(0, Math.floor(((isActive ? now : endedAt) - startedAt) / 1000));
}

/**
 * Steps fold away when a turn is done, but not while they are being read: away from the end of the
 * conversation they stay as they are.
 */
function useStaysOpen(isActive: boolean): boolean {
  const { isFollowing } = useContext(FollowContext);
  const [wasActive, setWasActive] = useState(isActive);
  const [staysOpen, setStaysOpen] = useState(false);
  if (wasActive === isActive) return staysOpen;
  // Setting state while rendering makes React render again at once, and the check above then ends
  // it because `wasActive` matches. In an effect, this would come only after a render with the old
  // value had been committed.
  setWasActive(isActive);
  // Only the change from active to done can give true; a turn that becomes active again resets it
  // to false.
  const isRead = wasActive && !isFollowing();
  setStaysOpen(isRead);
  return isRead;
}

export interface TurnProcessSectionProps {
  turn: AssistantTurn;
  processParts: TurnPart[];
  delegationStatuses: DelegationStatuses;
  isActive: boolean;
  /** Makes the steps; they are there while the section is open. */
  children(): ReactNode;
}

/** The steps that led to an answer: in a line once it is done, one by one on demand. */
export function TurnProcessSection(props: TurnProcessSectionProps) {
  const { turn, processParts, delegationStatuses, isActive, children } = props;
  const { t } = useTranslator();
  const bodyId = useId();
  const mode = normalizeThinkingDisplayMode(
    useAppStore((state) => state.settings?.thinkingDisplayMode),
  );
  const target = useContext(SearchTargetContext);
  const isFound = target !== null && turnContainsMessage(processParts, target.messageId);
  const { issues, tools } = activitySummary(activityItems(processParts), delegationStatuses);
  const staysOpen = useStaysOpen(isActive);
  const disclosure = useDisclosure(
    isActive ? mode === 'detailed' || issues > 0 : staysOpen,
    isFound ? String(target.requestId) : undefined,
    disclosureKey('turn', turn.id),
  );
  const section = useRef<HTMLElement>(null);
  const noteFold = useCalmFold(section, isActive);
  // Takes all parts of the turn, not just the steps, so the time covers the answer too.
  const seconds = useElapsedSeconds(turn.parts, isActive);
  // Must stay below the hooks, which React needs in the same order on each render. Reasoning alone
  // counts 0 outside 'detailed' mode, unless it is a placeholder.
  if (countProcessItems(processParts, mode, isActive) === 0) return null;

  const { open, toggle, collapse, titleRef, bodyRef, bodyEvents } = disclosure;
  const doing = isTurnThinking(turn) ? 'chat.thinkingFor' : 'chat.processingFor';
  return (
    <section
      ref={section}
      className={joinClassNames('process-section', open && 'open', isActive && 'active')}
    >
      <button
        ref={titleRef}
        type="button"
        className="process-header"
        aria-expanded={open}
        aria-controls={open ? bodyId : undefined}
        onClick={toggle}
      >
        <span className="in-margin">
          <BrandLogo size={18} />
        </span>
        <span className="tabular">
          {t(isActive ? doing : 'chat.processedFor', { time: formatDurationSeconds(seconds ?? 0) })}
        </span>
        {tools > 0 && (
          <span className="process-tools">{t('chat.processTools', { count: tools })}</span>
        )}
        <ChevronIcon size={13} className="process-caret" aria-hidden="true" />
      </button>
      {open && (
        <div id={bodyId} ref={bodyRef} className="process-body" {...bodyEvents}>
          <LastMoment onLeave={noteFold} />
          <CollapseRail label={t('chat.collapseProcess')} onCollapse={collapse} />
          <DisclosureVisibilityScope disclosure={disclosure}>
            {children()}
          </DisclosureVisibilityScope>
        </div>
      )}
    </section>
  );
}
