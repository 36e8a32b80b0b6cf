/*
 * Draws one message of the agent as Markdown, letting the text run behind what has arrived while
 * it streams. The rest of the message follows only when streaming ends, whereas an error shows at
 * any time.
 */
import { memo } from 'react';
import { CrashBoundary, joinClassNames } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { Markdown } from '../markdown/index.ts';
import { RestOfMessage } from '../message/rest-of-message.tsx';
import { AssistantErrorBlock } from '../tools/index.ts';
import { usePrefersReducedMotion, useSmoothReveal } from './smooth-reveal.ts';

export interface AssistantTurnFragmentProps {
  message: TranscriptMessage;
  /** The model is still writing it. */
  streaming: boolean;
}

/** One text of the agent, shown as one reads while it streams in, and what went wrong with it. */
export const AssistantTurnFragment = memo(function AssistantTurnFragment(
  props: AssistantTurnFragmentProps,
) {
  const { message, streaming } = props;
  // Settings that are not there yet count as wanting it; only an explicit false turns it off.
  const isWanted = useAppStore((state) => state.settings?.smoothStreaming !== false);
  // The hook stands first so that `&&` cannot skip it, which would change the order of hooks
  // between renders.
  const isSmooth = !usePrefersReducedMotion() && isWanted;
  const text = useSmoothReveal(message.content, streaming, isSmooth);
  return (
    <div
      className={joinClassNames(
        'message-bubble assistant-turn-fragment',
        streaming && 'streaming',
        streaming && isSmooth && text.length < message.content.length && 'smooth-cursor',
      )}
      data-message-id={message.id}
    >
      <CrashBoundary>{text && <Markdown source={text} isGrowing={streaming} />}</CrashBoundary>
      {!streaming && <RestOfMessage message={message} />}
      {message.error && <AssistantErrorBlock message={message} />}
    </div>
  );
});
