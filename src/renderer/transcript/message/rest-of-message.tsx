import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, useNearWindow } from '#renderer/kit';
import { isCutMessage, useAppStore } from '#renderer/store';
import type { TranscriptMessage } from '#shared/chat';
import { FollowContext } from '../scrolling/follow-context.ts';
import { useRevealRequest } from '../search/search-target.ts';
import { TranscriptSession } from '../session.ts';

/**
 * Behind a text of which only the beginning was read with its conversation: the way to the rest. At
 * the end of the conversation it comes by itself, as nothing moves under the reader's eyes there,
 * and where a search has led to the message, as the words may be in it.
 */
export function RestOfMessage({ message }: { message: TranscriptMessage }) {
  const { t } = useTranslator();
  const sessionId = useContext(TranscriptSession) ?? '';
  const { isFollowing } = useContext(FollowContext);
  const place = useRef<HTMLDivElement>(null);
  const [isBusy, setBusy] = useState(false);
  const [isRead, setRead] = useState(false);
  const isCut = isCutMessage(message) && !isRead;
  const isNear = useNearWindow(place, !isCut);

  const read = async (isWanted: () => boolean) => {
    setBusy(true);
    try {
      await useAppStore.getState().readWholeMessage(sessionId, message.id, isWanted);
      setRead(isWanted());
    } catch (error) {
      showErrorToast(error);
    }
    setBusy(false);
  };
  const readAtEnd = useEffectEvent(() => {
    if (isFollowing()) void read(isFollowing);
  });
  useEffect(() => {
    if (isNear) readAtEnd();
  }, [isNear]);

  const search = useRevealRequest(message.id);
  const readFound = useEffectEvent(() => {
    if (isCut) void read(() => true);
  });
  useEffect(() => {
    if (search) readFound();
  }, [search]);

  return (
    isCut && (
      <div ref={place}>
        <Button size="sm" variant="ghost" busy={isBusy} onClick={() => read(() => true)}>
          {t('chat.subagentTaskExpand')}
        </Button>
      </div>
    )
  );
}
