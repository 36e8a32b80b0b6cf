import type { TranscriptFocus } from '#renderer/store';
import { isScrollKey } from '../scrolling/follow-rules.ts';
import { type LocatedQuery, locateQueryInMessage } from './locate-query.ts';

/** How long a message is held in its place while the rows around it still change. */
const ALIGN_MS = 1500;
/** How far below the upper edge it stands, at most, in pixels. */
const TOP_DISTANCE = 160;
const HIGHLIGHT = 'transcript-search';
const USER_INPUTS = ['wheel', 'touchstart', 'touchmove', 'pointerdown', 'keydown'];

/** The search result that was gone to, and until when it may move the list. */
export interface Alignment {
  requestId: number;
  alignUntil: number;
}

export interface AlignOptions {
  target: TranscriptFocus;
  /** The message as it was written; empty when it is not loaded. */
  source: string;
  scroller: HTMLElement;
  content: HTMLElement;
  /** Kept across the runs for one search. */
  position: Alignment;
  onNavigate(isNewRequest: boolean): void;
  onPosition(scrollTop: number): void;
}

/** Marks hits in the page's text, until the returned function is called. */
function mark({ ranges, sourceElement }: LocatedQuery): () => void {
  sourceElement?.classList.add('transcript-search-source-match');
  const highlights = globalThis.CSS?.highlights;
  const highlight = ranges.length > 0 && highlights ? new Highlight(...ranges) : undefined;
  if (highlight) highlights?.set(HIGHLIGHT, highlight);
  return () => {
    sourceElement?.classList.remove('transcript-search-source-match');
    if (highlight && highlights?.get(HIGHLIGHT) === highlight) highlights.delete(HIGHLIGHT);
  };
}

/**
 * Brings the message that a search has found into view, marks the words in it, and holds it there
 * for a moment while the rest loads, unless the user scrolls. Answers how to end that; nothing when
 * the message is not drawn.
 */
export function alignSearchTarget(options: AlignOptions): (() => void) | undefined {
  const { target, source, scroller, content, position, onNavigate, onPosition } = options;
  const { messageId, query = '', requestId } = target;
  const message = content.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`);
  if (!message) return undefined;
  const row = message.closest('.message-row') ?? message;
  row.classList.add('transcript-search-target');

  const isNewRequest = position.requestId !== requestId;
  if (isNewRequest) {
    position.requestId = requestId;
    position.alignUntil = performance.now() + ALIGN_MS;
  }
  onNavigate(isNewRequest);

  let located = locateQueryInMessage(message, query, source);
  let unmark = mark(located);
  const align = () => {
    if (performance.now() >= position.alignUntil) return;
    const place = located.ranges[0] ?? located.sourceElement ?? message;
    const distance = Math.min(TOP_DISTANCE, scroller.clientHeight / 3);
    const edge = scroller.getBoundingClientRect().top + distance;
    scroller.scrollTop += place.getBoundingClientRect().top - edge;
    onPosition(scroller.scrollTop);
  };
  align();

  const sizes = new ResizeObserver(align);
  sizes.observe(content);
  const inputs = new AbortController();
  const stopAligning = () => {
    position.alignUntil = 0;
    sizes.disconnect();
    inputs.abort();
  };
  const noteInput = (event: Event) => {
    if (!(event instanceof KeyboardEvent) || isScrollKey(event.key)) stopAligning();
  };
  for (const type of USER_INPUTS) {
    scroller.addEventListener(type, noteInput, { passive: true, signal: inputs.signal });
  }
  const timer = setTimeout(stopAligning, Math.max(0, position.alignUntil - performance.now()));

  const texts = new MutationObserver(() => {
    unmark();
    located = locateQueryInMessage(message, query, source);
    unmark = mark(located);
    align();
  });
  texts.observe(message, { childList: true, subtree: true, characterData: true });

  return () => {
    clearTimeout(timer);
    sizes.disconnect();
    inputs.abort();
    texts.disconnect();
    row.classList.remove('transcript-search-target');
    unmark();
  };
}
