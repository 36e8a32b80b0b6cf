import { useLayoutEffect, useRef, useState } from 'react';
import { useHeldAnchor } from './disclosure-anchor.ts';
import { ScrollFollow } from './scroll-follow.ts';

/**
 * Follows the end of a list within the transcript, such as the steps of a subagent. `scrollRef`
 * belongs to the element that scrolls, with `handleScroll` and the attribute `data-scroll-owner`;
 * `contentRef` to the one in it that holds the rows. Call `scheduleFollowScroll` when these change.
 */
export function useScrollFollow() {
  const scrollRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const [showJump, setShowJump] = useState(false);
  const [follow] = useState(() => new ScrollFollow(setShowJump));
  const [actions] = useState(() => ({
    handleScroll: () => follow.handleScroll(),
    jumpToLatest: () => follow.jumpToLatest(),
    scheduleFollowScroll: () => follow.schedule(),
    releaseFollow: () => follow.release(),
  }));

  useLayoutEffect(() => {
    const { current: scroller } = scrollRef;
    const { current: content } = contentRef;
    return scroller && content ? follow.attach({ scroller, content }) : undefined;
  }, [follow]);

  const disclosureAnchorNotifier = useHeldAnchor(follow);
  return { scrollRef, contentRef, showJump, disclosureAnchorNotifier, ...actions };
}
