import './session-row.css';
import { type KeyboardEvent, memo, useState } from 'react';
import { showError } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { AlertIcon, CheckIcon, Input, joinClassNames, PinIcon } from '#renderer/kit';
import { type SessionRow, sessionRowState, useAppStore } from '#renderer/store';
import type { TextKey } from '#shared/texts';

const STATE_TEXTS: Record<string, TextKey> = {
  permission: 'permission.title',
  running: 'nav.sessionRunning',
  completed: 'nav.sessionCompleted',
  failed: 'nav.sessionFailed',
};

function useRowState(sessionId: string, selected: boolean) {
  return useAppStore((state) =>
    sessionRowState({
      selected,
      running: state.runningSessions[sessionId] === true,
      outcome: state.sessionOutcomes[sessionId],
      hasPendingPermission: Boolean(
        state.pendingPermissions[sessionId] ??
          state.pendingAsks[sessionId] ??
          state.pendingPlans[sessionId],
      ),
    }),
  );
}

interface SessionStatusProps {
  state: ReturnType<typeof useRowState>;
  isPinned: boolean;
}

function SessionStatus({ state, isPinned }: SessionStatusProps) {
  const { t } = useTranslator();
  const text = state ? STATE_TEXTS[state] : isPinned && 'project.pinnedTag';
  return (
    <span
      className={joinClassNames('thread-item-status', state)}
      {...(text ? { role: 'img', 'aria-label': t(text), title: t(text) } : { 'aria-hidden': true })}
    >
      {state === 'completed' && <CheckIcon size={10} strokeWidth={3} />}
      {state === 'failed' && <AlertIcon size={12} />}
      {!state && isPinned && <PinIcon size={12} fill="currentColor" />}
    </span>
  );
}

/** The title as a field: Enter keeps what was typed, Escape and leaving it blank keep the old one. */
function TitleField({ session, onDone }: { session: SessionRow; onDone(): void }) {
  const { t } = useTranslator();
  const [title, setTitle] = useState(session.title);
  const save = () => {
    onDone();
    if (!title.trim() || title === session.title) return;
    useAppStore.getState().renameSession(session.id, title).catch(showError);
  };
  const handleKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key === 'Enter') save();
    if (event.key === 'Escape') onDone();
  };
  return (
    <Input
      className="thread-item-title"
      aria-label={t('nav.renameTask')}
      value={title}
      autoFocus
      onFocus={(event) => event.target.select()}
      onChange={(event) => setTitle(event.target.value)}
      onKeyDown={handleKey}
      onBlur={save}
    />
  );
}

export interface SessionItemProps {
  session: SessionRow;
  selected: boolean;
  renaming: boolean;
  onRename(sessionId: string | undefined): void;
}

export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, selected, renaming, onRename } = props;
  const { t } = useTranslator();
  const state = useRowState(session.id, selected);
  const select = () => useAppStore.getState().selectSession(session.id).catch(showError);
  return (
    <li className={joinClassNames('thread-item', selected && 'active')} data-session={session.id}>
      <SessionStatus state={state} isPinned={session.pinned === true} />
      {renaming ? (
        <TitleField session={session} onDone={() => onRename(undefined)} />
      ) : (
        <button
          type="button"
          className="thread-item-main truncate"
          aria-current={selected || undefined}
          title={session.title}
          onClick={select}
          onDoubleClick={() => onRename(session.id)}
          onKeyDown={(event) => event.key === 'F2' && onRename(session.id)}
        >
          {session.title || t('chat.untitledTask')}
        </button>
      )}
    </li>
  );
});
