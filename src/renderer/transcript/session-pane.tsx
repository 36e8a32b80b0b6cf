/*
 * Draws one session's conversation inside a section that can be hidden without being unmounted.
 * `SessionPane` sets the visibility and catches crashes, while `Conversation` inside it reads the
 * transcript and the session's state from the store and passes both to the thread. The providers
 * around the thread give its rows the session, what is opened, and the context menu.
 */
import { memo, useState } from 'react';
import { CrashBoundary } from '#renderer/kit';
import { isSessionRunning, useAppStore } from '#renderer/store';
import { TranscriptContextMenuProvider } from './context-menu.tsx';
import { TranscriptSession } from './session.ts';
import { TranscriptThread } from './thread.tsx';
import { DisclosureStateProvider } from './tools/index.ts';
import { useTranscriptData } from './use-transcript-data.ts';

interface SessionPaneProps {
  sessionId: string;
  visible: boolean;
}

function Conversation({ sessionId, visible }: SessionPaneProps) {
  const { historical, loading, ...data } = useTranscriptData(sessionId);
  const isRunning = useAppStore((state) => isSessionRunning(state, sessionId));
  // Taken from the store as it is: a fallback array made in the selector would be a new value on
  // each read. Defaults are applied below.
  const requests = useAppStore((state) => state.pendingPermissions[sessionId]);
  const askPending = useAppStore((state) => Boolean(state.pendingAsks[sessionId]?.length));
  const planningState = useAppStore((state) => state.planningStates[sessionId]);
  // Built once, with the `sessionId` of the first render. Another session therefore needs a pane
  // of its own, or older pages would be loaded for the previous one.
  const [actions] = useState(() => {
    const { loadTranscriptPage, returnToLatestTranscript } = useAppStore.getState();
    return {
      onLoadOlder: () => loadTranscriptPage(sessionId, 'before'),
      onLoadNewer: () => loadTranscriptPage(sessionId, 'after'),
      onReturnToLatest: () => returnToLatestTranscript(sessionId),
    };
  });
  // While older history is read, requests and planning state are left out. Otherwise the first
  // request is shown and the rest are counted: three pending give a queue of 2.
  return (
    <TranscriptSession value={sessionId}>
      <DisclosureStateProvider>
        <TranscriptContextMenuProvider>
          <TranscriptThread
            sessionId={sessionId}
            paneVisible={visible}
            isRunning={isRunning}
            readingWindow={historical}
            navigationLoading={loading}
            {...data}
            {...actions}
            {...(!historical && {
              pendingPermission: requests?.[0],
              queuedPermissions: Math.max(0, (requests?.length ?? 0) - 1),
              askPending,
              planningState,
            })}
          />
        </TranscriptContextMenuProvider>
      </DisclosureStateProvider>
    </TranscriptSession>
  );
}

/**
 * The conversation of one session. While another is shown it stays as it is, with all that was
 * opened and wherever it was scrolled to. One that can't be drawn takes no other away.
 */
export const SessionPane = memo(function SessionPane({ sessionId, visible }: SessionPaneProps) {
  return (
    <section
      className="session-pane"
      data-session-pane={sessionId}
      data-visible={visible}
      aria-hidden={!visible}
      inert={!visible}
    >
      <CrashBoundary>
        <Conversation sessionId={sessionId} visible={visible} />
      </CrashBoundary>
    </section>
  );
});
