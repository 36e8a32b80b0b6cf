import './followed-rows.css';
import { type ComponentProps, useLayoutEffect } from 'react';
import { useTranslator } from '#renderer/foundation';
import { DownIcon, TooltipButton } from '#renderer/kit';
import type { TranscriptFocus } from '#renderer/store';
import { DisclosureAnchorContext } from './disclosure-anchor.ts';
import { useScrollFollow } from './use-scroll-follow.ts';

export interface FollowedRowsProps extends ComponentProps<'div'> {
  /** Changes with the rows: what is new is followed. */
  follows: unknown;
  /** A message among the rows that a search has led to. */
  target?: TranscriptFocus | null | undefined;
}

/** A list within the transcript or beside it, whose end stays in view until the user scrolls. */
export function FollowedRows({ follows, target, children, ...list }: FollowedRowsProps) {
  const { t } = useTranslator();
  const { scrollRef, contentRef, showJump, disclosureAnchorNotifier, ...actions } =
    useScrollFollow();
  const { handleScroll, jumpToLatest, scheduleFollowScroll, releaseFollow } = actions;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new is followed
  useLayoutEffect(scheduleFollowScroll, [follows, scheduleFollowScroll]);

  const { requestId, messageId = '' } = target ?? {};
  useLayoutEffect(() => {
    if (requestId === undefined) return;
    const row = contentRef.current?.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`);
    if (!row) return;
    releaseFollow();
    row.scrollIntoView({ block: 'center' });
  }, [requestId, messageId, contentRef, releaseFollow]);

  return (
    <div className="followed-rows">
      <div
        {...list}
        ref={scrollRef}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by keyboard too
        tabIndex={0}
        data-scroll-owner="follow"
        onScroll={handleScroll}
      >
        <div ref={contentRef}>
          <DisclosureAnchorContext value={disclosureAnchorNotifier}>
            {children}
          </DisclosureAnchorContext>
        </div>
      </div>
      {showJump && (
        <TooltipButton
          className="jump-latest-btn icon-btn"
          tooltip={t('chat.scrollToBottom')}
          onClick={jumpToLatest}
        >
          <DownIcon size={14} />
        </TooltipButton>
      )}
    </div>
  );
}
