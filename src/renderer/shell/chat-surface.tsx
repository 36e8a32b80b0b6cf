/*
 * Lays out the chat page: a home view while the active session is empty, otherwise the panes of
 * the retained sessions above the composer. The first retained id is the pane on screen, which can
 * lag behind the active session during a switch. Both the emptiness check and the switching mark
 * compare against it. The error notice sits in either layout.
 */
import './chat-surface.css';
import { Suspense } from 'react';
import { HomeAccountGuidance } from '#renderer/account';
import { ComposerDock, HomeView } from '#renderer/composer';
import { joinClassNames } from '#renderer/kit';
import { type AppState, draftKey, useAppStore } from '#renderer/store';
import { ChatWidthHandles, SessionPane } from '#renderer/transcript';
import { hasVisibleContent } from '#shared/chat';
import { ChatError } from './chat-error.tsx';
import { ExtensionStatusLine } from './extension-prompts.tsx';

/** Whether the active session has nothing to read or to answer. */
function isEmptyChat({
  activeSessionId: id = '',
  messages,
  retainedSessionIds,
  pendingPermissions,
  pendingAsks,
}: AppState): boolean {
  // Another session's pane may still be on screen: with b active and a shown first, the chat is
  // not empty even if b has no messages. Otherwise the home view would flash up in the middle of a
  // switch.
  const [shown] = retainedSessionIds;
  return (
    !pendingPermissions[id]?.length &&
    !pendingAsks[id]?.length &&
    !messages.some(hasVisibleContent) &&
    (shown === undefined || shown === id)
  );
}

/**
 * The conversations shown last, of which one is visible, or the place where one begins. It stays as
 * it is while another page lies over it.
 */
export function ChatSurface({ visible = true }: { visible?: boolean }) {
  const sessionId = useAppStore((state) => state.activeSessionId);
  const retainedIds = useAppStore((state) => state.retainedSessionIds);
  const [shownId] = retainedIds;
  // Selecting the session that is already shown is no switch, so the surface is not marked busy
  // for it.
  const isSwitching = useAppStore(
    ({ selectingSessionId }) => selectingSessionId !== undefined && selectingSessionId !== shownId,
  );
  const isEmpty = useAppStore(isEmptyChat);
  return (
    <div
      className={joinClassNames('chat-surface', isSwitching && 'session-switching')}
      aria-busy={isSwitching}
    >
      {isSwitching && <div className="chat-switching" aria-hidden="true" />}
      <ChatWidthHandles />
      {isEmpty && (
        <HomeView
          key={draftKey(sessionId)}
          guidance={
            <Suspense>
              <HomeAccountGuidance />
            </Suspense>
          }
        >
          <ChatError />
        </HomeView>
      )}
      {!isEmpty && (
        <>
          <div className="session-panes">
            <Suspense>
              {retainedIds.map((id) => (
                <SessionPane key={id} sessionId={id} visible={visible && id === shownId} />
              ))}
            </Suspense>
          </div>
          <ComposerDock>
            <ExtensionStatusLine />
            <ChatError />
          </ComposerDock>
        </>
      )}
    </div>
  );
}
