/*
 * Draws one session's conversation as a scrolling log, with the state of its run at the end. The
 * scroller hook takes the messages and compaction marks and hands back history entries and one
 * tail entry, which Rows turns into a single keyed list. Live activity, pending plans and turn
 * results come from the app store by session id, while the messages and permission requests come
 * in as props. The history rows are kept between draws, and live activity is passed to the tail
 * alone. The veil phase from the scroller also decides whether the minimap and the jump button may
 * show.
 */
import './thread.css';
import { type MouseEvent, memo, useMemo } from 'react';
import { focusComposer } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, CrashBoundary, DownIcon, TooltipButton, useKeptFocus } from '#renderer/kit';
import {
  type LatestTurnResult,
  mergeTranscripts,
  type PendingPermission,
  type TranscriptFocus,
  useAppStore,
} from '#renderer/store';
import {
  type CompactionMark,
  hasText,
  normalizeProposalKind,
  type PlanningState,
  type RunActivity,
  type TranscriptMessage,
} from '#shared/chat';
import { CompactionRow } from './compaction-row.tsx';
import { useCopyActions, useTranscriptContextMenu } from './context-menu.tsx';
import { conversationMenuItems, formatConversationText } from './conversation-menu.ts';
import { MessageRow } from './message/message-row.tsx';
import { TranscriptMinimap } from './minimap/minimap.tsx';
import type { TranscriptEntry } from './projection/entries.ts';
import {
  EndStatus,
  PlanningIndicator,
  RunActivityIndicator,
  WorkingIndicator,
} from './run-status.tsx';
import { DisclosureAnchorContext } from './scrolling/disclosure-anchor.ts';
import { FollowContext } from './scrolling/follow-context.ts';
import { SettleVeil } from './scrolling/settle-veil.tsx';
import { SteadyRows } from './scrolling/steady-rows.tsx';
import { useTranscriptScroller } from './scrolling/use-transcript-scroller.ts';
import { SearchTargetContext } from './search/search-target.ts';
import { ToolPermissionCard, TurnOutcomeCard } from './tools/index.ts';
import { AssistantTurnRow } from './turn/assistant-turn.tsx';
import { TurnEndLine } from './turn/turn-end.tsx';
import { activityItems } from './turn/turn-parts.ts';

/**
 * The key of a row must stay the same when its entry moves from the tail into the history, or
 * React would throw the row away and build a new one. Messages and compactions carry their id one
 * level down, while a turn has its own.
 */
export const transcriptEntryKey = (entry: TranscriptEntry) => {
  if (entry.kind === 'message') return entry.message.id;
  return entry.kind === 'compaction' ? entry.mark.id : entry.id;
};

interface TranscriptEntryRowProps {
  entry: TranscriptEntry;
  isRunning: boolean;
  /** The agent writes in this row. */
  isActive: boolean;
  /** True for the last turn. The end of the conversation then says how it has failed. */
  isLatest?: boolean;
  /**
   * Set for the tail alone, and there only while it is an active assistant turn. Giving it to the
   * other rows would draw them again at each change of activity.
   */
  runtimeActivity?: RunActivity | undefined;
}

/** Entries that say the same are the same objects, so a word more draws the last row only. */
const TranscriptEntryRow = memo(function TranscriptEntryRow(props: TranscriptEntryRowProps) {
  // isLatest is false unless passed, so the history rows, which Rows makes without it, show the
  // end of their turn themselves.
  const { entry, isRunning, isActive, isLatest = false, runtimeActivity } = props;
  switch (entry.kind) {
    case 'message': {
      // A prompt that nothing has come of says itself why.
      const end = isLatest && isRunning ? undefined : entry.message.turnEnd;
      return (
        <>
          <MessageRow message={entry.message} isRunning={isRunning} />
          {end && <TurnEndLine end={end} />}
        </>
      );
    }
    case 'compaction':
      return <CompactionRow mark={entry.mark} />;
    // What is left here is an assistant turn. A new kind of entry would land in this branch too,
    // so it needs a case of its own above.
    default:
      return (
        <AssistantTurnRow
          entry={entry}
          isActive={isActive}
          isLatest={isLatest}
          runtimeActivity={runtimeActivity}
        />
      );
  }
});

/**
 * The boundary is set around each single row and not around the list, so the key from Rows covers
 * the boundary and its row together.
 */
const Row = (props: TranscriptEntryRowProps) => (
  <CrashBoundary>
    <TranscriptEntryRow {...props} />
  </CrashBoundary>
);

interface RowsProps {
  /**
   * The entries before the last one. Rows compares this array by identity, so it has to stay the
   * same object for as long as nothing in it changes.
   */
  history: TranscriptEntry[];
  /**
   * The last row with all its props, or undefined when the conversation has no entries.
   */
  tail: TranscriptEntryRowProps | undefined;
}

/**
 * Truthy for a message sent while the agent was at work. Turns and compactions give false.
 */
const isSteering = (entry: TranscriptEntry) => entry.kind === 'message' && entry.message.steering;

/** What the agent was doing when its user said something more, for as long as a step of it runs. */
function interruptedWork({ history, tail }: RowsProps): TranscriptEntry | undefined {
  // This matters only while the tail is such an added message. In other cases the agent's own turn
  // is the tail, or nothing runs.
  if (!tail?.isRunning || !isSteering(tail.entry)) return undefined;
  // Several additions in a row are skipped. With a history of turn, addition and a second addition
  // as the tail, the search passes over the first addition and finds the turn.
  const entry = history.findLast((earlier) => !isSteering(earlier));
  // A compaction or an ordinary prompt found there has no steps that could still run, so no
  // earlier row counts as active.
  if (entry?.kind !== 'assistant-turn') return undefined;
  const steps = activityItems(entry.parts);
  // Hands back the very object from the history, since Rows finds the row at work by comparing
  // identities. Once no step has the status running, the row goes quiet although the run itself
  // continues.
  return steps.some(({ message }) => message.toolStatus === 'running') ? entry : undefined;
}

/**
 * Draws all rows in one list, so that the last one is not made anew when others follow it. Those
 * before it stay the same elements while the agent writes there.
 */
function Rows(props: RowsProps) {
  const { history, tail } = props;
  // The history rows take the running state from the tail, so without a tail they count as idle.
  const isRunning = tail?.isRunning ?? false;
  const atWork = interruptedWork(props);
  // The memo keeps the row elements as they are while only the tail changes. React skips an
  // element that is identical to the last one, so a long history costs nothing for each new word.
  // A change in any of the three dependencies makes all elements anew, and the memo on the row
  // then spares those with equal props.
  const earlier = useMemo(
    () =>
      history.map((entry) => (
        <Row
          key={transcriptEntryKey(entry)}
          entry={entry}
          isRunning={isRunning}
          isActive={entry === atWork}
        />
      )),
    [history, isRunning, atWork],
  );
  // The tail stands in the same array as the others and uses the same component. When it becomes
  // history, React therefore finds its key again and keeps its state, such as opened parts. Drawn
  // beside the array, it would be mounted afresh.
  return [...earlier, tail && <Row key={transcriptEntryKey(tail.entry)} {...tail} />];
}

/**
 * One shared empty list. A selector that made a new one at each call would give a different value
 * every time and cause needless draws.
 */
const NO_MARKS: readonly CompactionMark[] = [];

export interface TranscriptThreadProps {
  sessionId: string;
  messages: TranscriptMessage[];
  hasMoreBefore?: boolean;
  onLoadOlder(): Promise<void>;
  isRunning: boolean;
  pendingPermission?: PendingPermission | undefined;
  queuedPermissions?: number;
  askPending?: boolean;
  planningState?: PlanningState | undefined;
  paneVisible?: boolean;
  searchTarget?: TranscriptFocus | null;
  /** Older history is on screen, around a message that was searched for. */
  readingWindow?: boolean;
  /**
   * Newer messages exist that are not loaded. This shows the button for later messages and also
   * lets the whole conversation be copied.
   */
  hasMoreAfter?: boolean;
  onLoadNewer(): void;
  onReturnToLatest(): void;
  navigationLoading?: boolean;
}

/** How the last turn has failed, for a page that was not there. */
function storedResult(messages: readonly TranscriptMessage[]): LatestTurnResult | undefined {
  // An empty transcript gives an empty object here, so both fields can be read without a check.
  const { turnId = '', turnEnd } = messages.at(-1) ?? {};
  // Only an error counts as a result here, and finishedAt is 0 rather than a real time. The value
  // goes to the outcome card when the store has no result, while EndStatus gets the store's result
  // alone.
  return turnEnd?.status === 'error' ? { status: 'failed', turnId, finishedAt: 0 } : undefined;
}

/** The agent's activity, while no request waits for the user. */
function RunStatus(props: { sessionId: string; planningState: PlanningState | undefined }) {
  // Both values are selected as narrowly as they are used, so other changes in the store do not
  // draw the status again.
  const { sessionId, planningState } = props;
  const activity = useAppStore((state) => state.agentStatuses[sessionId]?.activity);
  const mode = useAppStore((state) => state.sessions.find(({ id }) => id === sessionId)?.mode);
  // Reported activity goes first, then plain work, and the planning indicator is left for a
  // planning state without any activity.
  if (activity) return <RunActivityIndicator activity={activity} />;
  if (planningState !== 'planning') return <WorkingIndicator />;
  return <PlanningIndicator kind={normalizeProposalKind(mode, 'plan')} />;
}

/** The menu of a conversation as a whole, for a click on what has none of its own. */
function useConversationMenu(props: TranscriptThreadProps) {
  const { sessionId, messages, hasMoreBefore, hasMoreAfter } = props;
  const texts = useTranslator();
  const openMenu = useTranscriptContextMenu();
  const actions = useCopyActions();
  // Tool output and blank messages do not count as something to copy. When pages are still
  // unloaded the answer is yes without looking, because their texts cannot be checked from here.
  const canCopy =
    hasMoreBefore ||
    hasMoreAfter ||
    messages.some(({ role, content }) => role !== 'tool' && hasText(content));

  const copyConversation = async () => {
    const { t } = texts;
    try {
      // The messages at hand may be only a part of the conversation, so the whole session is
      // fetched at the time of the click.
      const { session } = await api.getSession(sessionId);
      // The catch below takes this as well, so a session that is gone gives the same toast as a
      // failed request or a failed copy.
      if (!session) throw new Error('Session unavailable');
      const speakers = { user: t('chat.speakerYou'), assistant: t('chat.speakerAssistant') };
      // The stored transcript is joined with the messages on screen, so the copy draws on both.
      const whole = mergeTranscripts(session.messages, messages);
      await actions.copyText(formatConversationText(whole, speakers));
    } catch {
      useAppStore.getState().showToast(t('chat.copyFailed'), { variant: 'error' });
    }
  };
  return (
    event: MouseEvent,
    content: HTMLElement | null,
    ways: { onScrollToTop(): void; onReturnToLatest(): void },
  ) =>
    openMenu(event, {
      label: texts.t('chat.conversationMenu'),
      items: conversationMenuItems(texts, {
        ...ways,
        content,
        canCopy,
        actions,
        // The promise can be dropped, as the function handles its failures itself.
        onCopyConversation: () => void copyConversation(),
      }),
    });
}

/** The conversation of one session as rows, and what is going on in it at the end. */
export const TranscriptThread = memo(function TranscriptThread(props: TranscriptThreadProps) {
  const { sessionId, messages, hasMoreBefore = false, hasMoreAfter = false } = props;
  const { pendingPermission, queuedPermissions = 0, askPending = false, planningState } = props;
  const { paneVisible = true, searchTarget = null, readingWindow = false } = props;
  const { navigationLoading = false, onLoadOlder, onLoadNewer, onReturnToLatest } = props;
  const { t } = useTranslator();
  // While older history is being read the run counts as stopped for the scroller, the status and
  // the tail's activity. The rows still get the true state through props.isRunning.
  const isRunning = props.isRunning && !readingWindow;
  const approvalPending = useAppStore((state) => Boolean(state.pendingPlans[sessionId]));
  const compactions = useAppStore((state) => state.sessionCompactions[sessionId] ?? NO_MARKS);
  const runtimeActivity = useAppStore((state) => state.agentStatuses[sessionId]?.activity);
  const turnResult = useAppStore((state) => state.latestTurnResults[sessionId]);

  const scroller = useTranscriptScroller({
    messages,
    compactions,
    hasMoreBefore,
    onLoadOlder,
    isRunning,
    paneVisible,
    searchTarget,
    readingWindow,
  });
  // The scroller splits the entries into history and tail, so the rows and the scroll position
  // rest on the same list.
  const { historyEntries, tailEntry, loadingOlder, hydrationBounded, veilPhase } = scroller;
  const isCovered = veilPhase === 'covering';
  // A prompt as the tail is never active. The agent is then either about to begin its turn or
  // still busy in an earlier one, which Rows finds by itself.
  const isTailActive = isRunning && tailEntry?.kind === 'assistant-turn';
  // A permission, a question or a plan waiting for approval each mean that the user has to act.
  // The run status is then left out, though its container stays.
  const isAsked = Boolean(pendingPermission) || askPending || approvalPending;

  const showLatest = () => {
    // The order matters. The parent is first told to go back to the newest messages, and the jump
    // waits for the next frame, so that it does not measure the old rows.
    onReturnToLatest();
    requestAnimationFrame(scroller.jumpToLatest);
  };
  const openMenu = useConversationMenu(props);
  useKeptFocus(scroller.scrollRef, {
    rows: '.message-row',
    byKeys: true,
    otherwise: focusComposer,
  });
  // With a single entry the history is empty and the tail is the first row. Its key tells
  // SteadyRows which row the list begins with, and an empty list gives an empty key.
  const first = historyEntries[0] ?? tailEntry;

  return (
    <div ref={scroller.wrapRef} className="thread-area" data-transcript-settling={isCovered}>
      {paneVisible && !isCovered && (
        <TranscriptMinimap
          scrollRef={scroller.scrollRef}
          messages={scroller.minimapMessages}
          hasEarlier={scroller.hasEarlierHistory}
          loadingEarlier={loadingOlder}
          onRevealEarlier={scroller.revealEarlierHistory}
          onJump={scroller.releaseFollow}
        />
      )}
      <div
        ref={scroller.scrollRef}
        className="thread-scroll"
        data-scroll-owner="transcript"
        role="log"
        aria-live="off"
        aria-label={t('nav.conversation')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls can be scrolled by keys
        tabIndex={0}
        onContextMenu={(event) =>
          openMenu(event, scroller.contentRef.current, {
            onScrollToTop: scroller.scrollToTop,
            onReturnToLatest: showLatest,
          })
        }
      >
        <SearchTargetContext value={searchTarget}>
          <DisclosureAnchorContext value={scroller.disclosureAnchorNotifier}>
            <FollowContext value={scroller.following}>
              <div ref={scroller.contentRef} className="thread" data-asked={isAsked}>
                <div
                  ref={scroller.historyBoundaryRef}
                  className="thread-boundary"
                  role="status"
                  aria-live="polite"
                  aria-hidden={!loadingOlder}
                >
                  {loadingOlder && t('chat.loadingEarlierMessages')}
                </div>
                {hydrationBounded && <div className="thread-spacer" aria-hidden="true" />}
                <SteadyRows
                  firstKey={first ? transcriptEntryKey(first) : ''}
                  onShift={scroller.keepRowsInPlace}
                >
                  <Rows
                    history={historyEntries}
                    tail={
                      tailEntry && {
                        entry: tailEntry,
                        isRunning: props.isRunning,
                        isActive: isTailActive,
                        isLatest: !readingWindow,
                        runtimeActivity: isTailActive ? runtimeActivity : undefined,
                      }
                    }
                  />
                </SteadyRows>
                {hasMoreAfter && (
                  <Button
                    variant="ghost"
                    size="sm"
                    className="thread-page"
                    disabled={navigationLoading}
                    onClick={onLoadNewer}
                  >
                    {t('chat.loadLaterMessages')}
                  </Button>
                )}
                {!readingWindow && (
                  <TurnOutcomeCard
                    messages={messages}
                    result={turnResult ?? storedResult(messages)}
                  />
                )}
                {pendingPermission && (
                  <ToolPermissionCard
                    key={pendingPermission.requestId}
                    permission={pendingPermission}
                    queued={queuedPermissions}
                  />
                )}
                {isRunning && (
                  <div className="thread-status">
                    {!isAsked && <RunStatus sessionId={sessionId} planningState={planningState} />}
                  </div>
                )}
              </div>
            </FollowContext>
          </DisclosureAnchorContext>
        </SearchTargetContext>
      </div>
      <SettleVeil phase={veilPhase} />
      {paneVisible && <EndStatus result={turnResult} />}
      {navigationLoading && (
        <p className="thread-loading" role="status">
          {t('chat.loadingSession')}
        </p>
      )}
      {(scroller.showJump || readingWindow) && !isCovered && (
        <TooltipButton
          className="icon-btn jump-latest-btn"
          tooltip={t('chat.scrollToBottom')}
          onClick={showLatest}
        >
          <DownIcon />
        </TooltipButton>
      )}
    </div>
  );
});
