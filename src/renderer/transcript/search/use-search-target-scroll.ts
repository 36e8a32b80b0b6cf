import { type RefObject, useLayoutEffect, useState } from 'react';
import type { TranscriptFocus } from '#renderer/store';
import { type Alignment, alignSearchTarget } from './align-search-target.ts';

export interface SearchTargetScrollOptions {
  target: TranscriptFocus | null;
  /** The message as it was written; empty when it is not loaded. */
  source: string;
  visible: boolean;
  scrollRef: RefObject<HTMLElement | null>;
  contentRef: RefObject<HTMLElement | null>;
  /** Changes whenever other rows are drawn. */
  contentVersion: unknown;
  /** The list is led somewhere, and must not go on to its end. These two must not change. */
  onNavigate(isNewRequest: boolean): void;
  onPosition(scrollTop: number): void;
}

/** Shows what a search has led to, as soon as its message is drawn. */
export function useSearchTargetScroll(options: SearchTargetScrollOptions): void {
  const { target, source, visible, scrollRef, contentRef, contentVersion } = options;
  const { onNavigate, onPosition } = options;
  const [position] = useState<Alignment>({ requestId: 0, alignUntil: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the message may be among the new rows
  useLayoutEffect(() => {
    const { current: scroller } = scrollRef;
    const { current: content } = contentRef;
    if (!target || !visible || !scroller || !content) return;
    return alignSearchTarget({
      target,
      source,
      scroller,
      content,
      position,
      onNavigate,
      onPosition,
    });
  }, [target, source, visible, contentVersion, onNavigate, onPosition]);
}
