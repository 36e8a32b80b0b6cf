import {
  startTransition,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { prefersReducedMotion } from '#renderer/kit';
import type { TranscriptFocus } from '#renderer/store';
import type { CompactionMark, TranscriptMessage } from '#shared/chat';
import type { TranscriptEntry } from '../projection/entries.ts';
import { createTranscriptProjection } from '../projection/projection.ts';
import { entryMessages } from '../projection/turns.ts';
import { useSearchTargetScroll } from '../search/use-search-target-scroll.ts';
import { useHeldAnchor } from './disclosure-anchor.ts';
import { isNearTop } from './follow-rules.ts';
import {
  HISTORY_WINDOW_MIN,
  HYDRATION_INITIAL_ENTRIES,
  historyWindow,
  nextHistoryWindow,
} from './history-window.ts';
import { ScrollFollow } from './scroll-follow.ts';
import { useSettleVeil } from './settle-veil.tsx';

/**
 * All rows are drawn in pauses, if that takes no longer than this. While any reply streams in, each of
 * its words would have it begin anew.
 */
const CALM_DRAWING_MS = 300;

/** The margin of the list within which the line above the rows counts as reached. */
const NEAR_TOP_MARGIN = '120px 0px 0px 0px';

export interface TranscriptScrollerOptions {
  messages: TranscriptMessage[];
  compactions: readonly CompactionMark[];
  hasMoreBefore: boolean;
  onLoadOlder(): Promise<void>;
  isRunning: boolean;
  paneVisible: boolean;
  searchTarget: TranscriptFocus | null;
  /** Older history is on screen, around a message that was searched for. */
  readingWindow: boolean;
}

/** The id of what the user has just written: who writes wants to see what comes of it. */
function newestPromptId(messages: readonly TranscriptMessage[]): string | undefined {
  const last = messages.at(-1);
  return last?.role === 'user' && !last.sessionMessage ? last.id : undefined;
}

/** How much of the history is drawn. It grows with the reader's way up, and never under their eyes. */
function useHistoryWindow(history: TranscriptEntry[], readingWindow: boolean, isPinned: boolean) {
  const [isFirstCommit, setFirstCommit] = useState(true);
  const [known, setKnown] = useState({ length: history.length, first: history[0] });
  const [size, setSize] = useState(HISTORY_WINDOW_MIN);

  if (known.length !== history.length) {
    setKnown({ length: history.length, first: history[0] });
    const added = history.length - known.length;
    const isAddedBehind = added > 0 && known.first === history[0];
    if (isAddedBehind && !isPinned) setSize(size + added);
  }

  const initialCommit =
    isFirstCommit && !readingWindow && history.length > HYDRATION_INITIAL_ENTRIES;
  useEffect(() => {
    if (!isFirstCommit || history.length === 0) return;
    if (!initialCommit) return setFirstCommit(false);
    const drawAll = () => setFirstCommit(false);
    const frame = requestAnimationFrame(() => startTransition(drawAll));
    const timer = setTimeout(drawAll, CALM_DRAWING_MS);
    return () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
    };
  }, [isFirstCommit, initialCommit, history.length]);

  const { mounted, hiddenAbove } = historyWindow({
    historyLength: history.length,
    windowSize: readingWindow ? history.length : size,
    initialCommit,
  });
  return {
    mounted: hiddenAbove > 0 ? history.slice(-mounted) : history,
    hiddenAbove,
    /** True while only the newest rows are drawn; the others follow in a pause. */
    hydrationBounded: initialCommit,
    /** False when there is nothing more to draw. */
    grow(): boolean {
      const next = nextHistoryWindow(size, history.length);
      if (hiddenAbove === 0 || next === size) return false;
      setSize(next);
      return true;
    },
  };
}

/**
 * Decides which rows of a transcript are drawn, and where it stands: at its end while the agent
 * writes there, or wherever the user has gone.
 */
export function useTranscriptScroller(options: TranscriptScrollerOptions) {
  const { messages, compactions, hasMoreBefore, onLoadOlder } = options;
  const { isRunning, paneVisible, searchTarget, readingWindow } = options;
  const scrollRef = useRef<HTMLDivElement>(null);
  const wrapRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const historyBoundaryRef = useRef<HTMLDivElement>(null);
  const [showJump, setShowJump] = useState(false);
  const [loadingOlder, setLoadingOlder] = useState(false);
  const [follow] = useState(() => new ScrollFollow(setShowJump));

  const [actions] = useState(() => ({
    jumpToLatest: () => follow.jumpToLatest(),
    isFollowing: () => follow.isPinned,
    releaseFollow: () => follow.release(),
    noteScrolled: (scrollTop: number) => follow.noteScrolled(scrollTop),
    keepRowsInPlace: (distance: number) => follow.shiftBy(distance),
    scrollToTop() {
      follow.release();
      scrollRef.current?.scrollTo({ top: 0 });
    },
  }));

  const [project] = useState(createTranscriptProjection);
  const { entries, history, visible } = project(messages, compactions);
  const drawn = useHistoryWindow(history, readingWindow, follow.isPinned);
  const hasEarlierHistory = drawn.hiddenAbove > 0 || hasMoreBefore;
  const [isVeiled] = useState(drawn.hydrationBounded);
  const veilPhase = useSettleVeil(scrollRef, {
    isNeeded: isVeiled,
    isReady: !drawn.hydrationBounded && paneVisible,
  });

  const showEarlier = async () => {
    if (!paneVisible || loadingOlder || drawn.hydrationBounded) return;
    if (drawn.grow() || !hasMoreBefore) return;
    setLoadingOlder(true);
    await onLoadOlder().catch(() => {});
    setLoadingOlder(false);
  };
  const showEarlierAtTop = useEffectEvent(() => {
    const scroller = scrollRef.current;
    const isFollowing = follow.isPinned && !follow.isUserScrolling;
    if (scroller && isNearTop(scroller, isFollowing)) void showEarlier();
  });

  useLayoutEffect(() => {
    const { current: scroller } = scrollRef;
    const { current: content } = contentRef;
    const { current: area } = wrapRef;
    if (!scroller || !content || !area) return;
    const detach = follow.attach({ scroller, content, area });
    const handleScroll = () => {
      follow.handleScroll();
      if (!follow.isPinned) showEarlierAtTop();
    };
    scroller.addEventListener('scroll', handleScroll, { passive: true });
    return () => {
      detach();
      scroller.removeEventListener('scroll', handleScroll);
    };
  }, [follow]);
  useLayoutEffect(() => follow.setVisible(paneVisible), [follow, paneVisible]);
  useLayoutEffect(() => follow.setFollowsEnd(!readingWindow), [follow, readingWindow]);

  const promptId = newestPromptId(messages);
  const goToEnd = useEffectEvent(() => {
    if (paneVisible && !readingWindow) follow.pin();
  });
  useLayoutEffect(() => {
    if (isRunning || promptId) goToEnd();
  }, [isRunning, promptId]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: more may be wanted after each change
  useEffect(() => {
    const { current: boundary } = historyBoundaryRef;
    if (!boundary || !hasEarlierHistory || !paneVisible) return;
    const nearTop = new IntersectionObserver(() => showEarlierAtTop(), {
      root: scrollRef.current,
      rootMargin: NEAR_TOP_MARGIN,
    });
    nearTop.observe(boundary);
    return () => nearTop.disconnect();
  }, [hasEarlierHistory, paneVisible, loadingOlder, drawn.hiddenAbove, messages.length]);

  useSearchTargetScroll({
    target: searchTarget,
    source: messages.find(({ id }) => id === searchTarget?.messageId)?.content ?? '',
    visible: paneVisible,
    scrollRef,
    contentRef,
    contentVersion: drawn.mounted,
    onNavigate: actions.releaseFollow,
    onPosition: actions.noteScrolled,
  });

  const disclosureAnchorNotifier = useHeldAnchor(follow);
  return {
    ...actions,
    following: actions,
    scrollRef,
    wrapRef,
    contentRef,
    historyBoundaryRef,
    loadingOlder,
    showJump,
    historyEntries: drawn.mounted,
    tailEntry: entries.at(-1),
    /**
     * The messages of the outline: all that are loaded, or all that are drawn of a long history.
     */
    minimapMessages:
      drawn.hiddenAbove > 0 ? entryMessages([...drawn.mounted, ...entries.slice(-1)]) : visible,
    hasEarlierHistory,
    hydrationBounded: drawn.hydrationBounded,
    veilPhase,
    disclosureAnchorNotifier,
    /** Called by the outline: shows earlier messages, or goes to where they would begin. */
    revealEarlierHistory() {
      const scroller = scrollRef.current;
      if (!scroller) return;
      if (isNearTop(scroller)) return void showEarlier();
      follow.release();
      scroller.scrollTo({ top: 0, behavior: prefersReducedMotion() ? 'auto' : 'smooth' });
    },
  };
}
