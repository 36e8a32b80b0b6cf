import './session-hover-card.css';
import { type ReactNode, useEffect, useState } from 'react';
import { openSessionById, showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { HoverCard } from '#renderer/kit';
import { displayTitle, useAppStore } from '#renderer/store';
import type { SessionCollaborationSummary, SessionReference } from '#shared/host';
import { legible } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { ForwardIcon } from '../icons.ts';
import {
  clipPreview,
  collaborationResultToShow,
  collaborationStatusLabelKey,
  formatHoverCardTime,
  isLinkedSessionRunning,
} from './collaboration.ts';
import { pollSessionCollaboration } from './collaboration-poller.ts';
import { SessionRowStatus, sessionStateOf } from './session-row.tsx';
import type { SessionCardRequest } from './sidebar-context.ts';

const MAX_LINKS = 8;
const MAX_EXCHANGES = 2;
const EXCHANGE_LENGTH = 180;

const MODE_TEXTS: Record<string, TextKey> = {
  plan: 'chat.modePlan',
  goal: 'chat.modeGoal',
  auto: 'chat.permissionAuto',
  'accept-edits': 'chat.permissionAcceptEdits',
  ask: 'chat.permissionAsk',
};

/** The latest that is known, and whether it could be read just now. */
function useCollaboration({ session, target }: SessionCardRequest) {
  const [summary, setSummary] = useState<SessionCollaborationSummary>();
  const [status, setStatus] = useState<'loading' | 'ready' | 'unavailable'>('loading');
  useEffect(
    () =>
      pollSessionCollaboration({
        sessionId: session.id,
        read: api.getSessionCollaboration,
        onSummary(next) {
          setSummary(next);
          setStatus('ready');
        },
        onUnavailable: () => setStatus('unavailable'),
        isVisible: () => target.isConnected && !document.hidden && document.hasFocus(),
      }),
    [session.id, target],
  );
  return { summary, status };
}

/** The project as it is now: its branch may have changed since it was opened. */
function usePlace({ session, space, branch }: SessionCardRequest) {
  const [place, setPlace] = useState({ space, branch });
  const { projectPath } = session;
  useEffect(() => {
    if (!projectPath) return;
    let isWanted = true;
    const { refreshProject } = useAppStore.getState();
    refreshProject(projectPath).then(
      (project) => {
        if (isWanted && project) setPlace({ space: project.name, branch: project.branch });
      },
      // On failure, the card keeps what the row knows of the project.
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [projectPath]);
  return place;
}

/** A link to another session, unless that was deleted. */
function SessionLink({ peer, onOpen }: { peer: SessionReference; onOpen(): void }) {
  const { sessionId, title, available } = peer;
  const { t } = useTranslator();
  const isRunning = useAppStore((state) =>
    isLinkedSessionRunning(peer, state.runningSessions, state.pendingPermissions),
  );
  const name = title || sessionId;
  const className = 'sidebar-session-hover-card-session-link';
  if (available === false) {
    return (
      <span
        className={`${className} ${className}-unavailable`}
        data-session-link={sessionId}
        data-session-link-unavailable="true"
      >
        <span className="truncate">{name}</span>
        <span className="sr-only">{t('sessionCollaboration.referenceUnavailable')}</span>
      </span>
    );
  }
  const label = t('sessionCollaboration.openSession', { name });
  return (
    <button
      type="button"
      className={className}
      data-session-link={sessionId}
      aria-label={isRunning ? `${label} (${t('nav.sessionRunning')})` : label}
      onClick={() => {
        onOpen();
        openSessionById(sessionId).catch(showErrorToast);
      }}
    >
      <SessionRowStatus sessionId={sessionId} />
      <span className="truncate">{name}</span>
      {isRunning && <small data-session-running="true">{t('nav.sessionRunning')}</small>}
      <ForwardIcon size={14} />
    </button>
  );
}

interface PartProps {
  title: string;
  /** How the task ended that this part tells of. */
  resultStatus?: string | undefined;
  children: ReactNode;
}

function Part({ title, resultStatus, children }: PartProps) {
  return (
    <section aria-label={title} data-result-status={resultStatus}>
      <h3>{title}</h3>
      {children}
    </section>
  );
}

/** A message from another session is shown as it is written, on few lines. */
function Message({ from, text }: { from?: string; text: string }) {
  return (
    <>
      {from && <p>{from}</p>}
      <p className="hover-card-message">{legible(text)}</p>
    </>
  );
}

interface SessionHoverCardProps {
  request: SessionCardRequest;
  hide(): void;
  keepVisible(): void;
  scheduleHide(): void;
}

/** More about the session whose row one rests on. */
export function SessionHoverCard(props: SessionHoverCardProps) {
  const { request, hide } = props;
  // The session may be renamed while its card is open.
  const listed = useAppStore(({ sessions }) =>
    sessions.find(({ id }) => id === request.session.id),
  );
  const session = listed ?? request.session;
  const { space, branch } = usePlace(request);
  const { t, language } = useTranslator();
  const { summary, status } = useCollaboration(request);
  const result = summary && collaborationResultToShow(summary);
  const {
    createdBySession,
    createdSessions = [],
    currentTask,
    recentExchanges = [],
  } = summary ?? {};
  const model = summary?.modelName ?? summary?.providerName;

  const title = displayTitle(session.title);
  const nameOf = (peer: SessionReference) => peer.title || peer.sessionId;
  const special = session.mode === 'plan' || session.mode === 'goal' ? session.mode : undefined;
  const mode = t(MODE_TEXTS[special ?? session.permissionMode] ?? 'chat.modeAgent');
  // The page hears of a question before the records do.
  const isAsking = useAppStore((state) => sessionStateOf(state, session.id) === 'permission');
  const statusTexts = {
    loading: t('sessionCollaboration.loading'),
    unavailable: t('sessionCollaboration.unavailable'),
    ready: t(
      collaborationStatusLabelKey(isAsking ? 'waiting_permission' : (summary?.status ?? '')),
    ),
  };
  const tags = [
    createdBySession && t('sessionCollaboration.sessionTask'),
    statusTexts[status],
    mode,
  ];
  return (
    <HoverCard
      keepVisible={props.keepVisible}
      scheduleHide={props.scheduleHide}
      target={request.target}
      area={request.area}
      id={`session-hover-${session.id}`}
      label={t('sessionCollaboration.sessionDetails', { name: title })}
      className="sidebar-session-hover-card"
      data-session-collaboration={session.id}
    >
      <strong>{title}</strong>
      <p className="hover-card-status" data-status={status === 'ready' ? summary?.status : status}>
        <SessionRowStatus sessionId={session.id} />
        {tags.filter(Boolean).join(' · ')}
      </p>
      {createdBySession && (
        <Part title={t('sessionCollaboration.createdBy')}>
          <SessionLink peer={createdBySession} onOpen={hide} />
        </Part>
      )}
      {createdSessions.length > 0 && (
        <Part title={t('sessionCollaboration.createdSessions')}>
          {createdSessions.slice(0, MAX_LINKS).map((peer) => (
            <SessionLink key={peer.sessionId} peer={peer} onOpen={hide} />
          ))}
        </Part>
      )}
      {currentTask && (
        <Part title={t('sessionCollaboration.currentTask')}>
          <Message
            from={t('sessionCollaboration.receivedFrom', {
              name: nameOf(currentTask.senderSession),
            })}
            text={clipPreview(currentTask.text)}
          />
        </Part>
      )}
      {recentExchanges.length > 0 && (
        <Part title={t('sessionCollaboration.recentMessages')}>
          {recentExchanges
            .slice(0, MAX_EXCHANGES)
            .map(({ messageId, direction, peer, preview }) => (
              <Message
                key={messageId}
                from={t(
                  direction === 'incoming'
                    ? 'sessionCollaboration.receivedFrom'
                    : 'sessionCollaboration.sentTo',
                  { name: nameOf(peer) },
                )}
                text={clipPreview(preview, EXCHANGE_LENGTH)}
              />
            ))}
        </Part>
      )}
      {(result?.error || result?.text) && (
        <Part
          title={t(`sessionCollaboration.${result.error ? 'failure' : 'result'}`)}
          resultStatus={result.status}
        >
          <Message text={clipPreview(result.error || result.text || '')} />
        </Part>
      )}
      <hr />
      <div className="hover-card-facts">
        {model && <p>{model}</p>}
        <p>
          <span className="sr-only">{t('nav.hoverCardSpace')} </span>
          {space}
          {branch && (
            <>
              {' · '}
              <span className="sr-only">{t('nav.hoverCardBranchAria', { name: '' })}</span>
              {branch}
            </>
          )}
        </p>
        <p>
          {t('nav.hoverCardUpdatedAt', { when: formatHoverCardTime(session.updatedAt, language) })}
        </p>
      </div>
    </HoverCard>
  );
}
