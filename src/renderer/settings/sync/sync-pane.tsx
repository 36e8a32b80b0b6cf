/*
 * Puts the cards of the pane together around one sync object from useSync. The connection card is
 * there from the start, and the others appear once the state says the vault is configured. Cards
 * that need consent hand a question to ask, which is the setter of the pane's own state; a single
 * dialog shows it and runs onAgree. Failures appear in one box above the cards.
 */
import './sync-pane.css';
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  DialogActions,
  Disclosure,
  SettingsCard,
  SettingsRow,
  Spinner,
  StatusMark,
} from '#renderer/kit';
import { legible } from '#shared/legible';
import { useInView } from '../use-in-view.ts';
import { ApprovalsCard, LeftOutCard, MappingsCard, PreviewCard } from './arrival-cards.tsx';
import { CategoriesCard } from './categories-card.tsx';
import { ConnectionCard } from './connection-card.tsx';
import { HistoryCard } from './history-card.tsx';
import { StatusCard } from './status-card.tsx';
import { type SyncCardProps, type SyncQuestion, useSync } from './use-sync.ts';
import { adviceFor } from './wording.ts';

/** Says what can be done about a failure. What was really said stands behind it. */
function ConfigSyncErrorBox({ message, isAnswer }: { message: string; isAnswer: boolean }) {
  const { t } = useTranslator();
  // True for an error held by the view itself, such as that of a run the user started, and false
  // for the lastError that merely came with the state.
  const shown = useInView<HTMLDivElement>(isAnswer);
  // The pane uses the message as the key of this box, so a different message mounts a new one with
  // its details closed again.
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="sync-problem" role="alert" ref={shown}>
      <span className="settings-row-mark">
        <StatusMark status="failed" label={t('chat.toolFailed')} />
      </span>
      <strong>{t('settings.configSync.errorTitle')}</strong>
      <p>{t(adviceFor(message))}</p>
      <Disclosure summary={t('settings.configSync.errorDetails')} open={isOpen} onToggle={setOpen}>
        <pre>{legible(message)}</pre>
      </Disclosure>
    </div>
  );
}

/**
 * Cancelling and closing do the same: the question goes away and onAgree never runs.
 */
function QuestionDialog({ question, onClose }: { question: SyncQuestion; onClose(): void }) {
  const { t } = useTranslator();
  const agree = () => {
    // Closes first, so the dialog is not left open while the action runs. The question is still at
    // hand afterwards, because this render holds on to it even when the pane's state is cleared.
    onClose();
    question.onAgree();
  };
  return (
    <Dialog title={t(question.titleKey)} initialFocus="dialog" onClose={onClose}>
      <p>{t(question.textKey)}</p>
      <DialogActions>
        <Button variant="ghost" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button variant="primary" onClick={agree}>
          {t(question.actionKey)}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * Shown only for a configured vault, locked or not. It stays disabled during any action, so it
 * cannot start in the middle of a run.
 */
function DisconnectCard({ sync, ask }: SyncCardProps) {
  const { t } = useTranslator();
  return (
    <SettingsCard>
      <SettingsRow
        titleKey="settings.configSync.disconnectTitle"
        description={t('settings.configSync.disconnectDescription')}
      >
        <Button
          size="sm"
          busy={sync.busy === 'disconnect'}
          disabled={sync.busy !== undefined}
          onClick={() =>
            ask({
              titleKey: 'settings.configSync.disconnectTitle',
              textKey: 'settings.configSync.disconnectConfirm',
              actionKey: 'settings.configSync.disconnect',
              // The promise is dropped on purpose with void; the outcome is seen in the state,
              // where an unconfigured vault removes this card along with the others.
              onAgree: () => void sync.disconnect(),
            })
          }
        >
          {t('settings.configSync.disconnect')}
        </Button>
      </SettingsRow>
    </SettingsCard>
  );
}

/** Keeps this device equal with the user's others, through a folder on a WebDAV server. */
export function ConfigSyncPane() {
  const { t } = useTranslator();
  const sync = useSync();
  // Undefined means that no dialog is open. There is room for one question, so a second one would
  // replace the first.
  const [question, setQuestion] = useState<SyncQuestion>();
  const { state, isLoading, error } = sync;
  // The view's own error comes before the one reported with the state, so only one of the two is
  // shown at a time.
  const problem = error ?? state?.lastError;
  // The setter can be passed as ask because a question is an object. React would call a bare
  // function as an updater instead of storing it.
  const cards = { sync, ask: setQuestion };
  // While loading, the connection form is already visible, but its test and save buttons stay
  // disabled. Lists missing from the state are passed on as empty ones.
  return (
    <div aria-busy={isLoading}>
      {isLoading && (
        <p className="settings-recovery" role="status">
          <Spinner />
          {t('common.loading')}
        </p>
      )}
      {problem && (
        <ConfigSyncErrorBox key={problem} message={problem} isAnswer={error !== undefined} />
      )}
      <ConnectionCard {...cards} />
      {state?.configured && (
        <>
          <StatusCard sync={sync} state={state} />
          <CategoriesCard sync={sync} />
          <ApprovalsCard sync={sync} approvals={state.pendingApprovals ?? []} />
          {state.preview && <PreviewCard preview={state.preview} />}
          <LeftOutCard leftOut={state.leftOut ?? []} />
          <MappingsCard mappings={state.mappings ?? []} />
          <HistoryCard {...cards} isLocked={state.locked} />
          <DisconnectCard {...cards} />
        </>
      )}
      {question && <QuestionDialog question={question} onClose={() => setQuestion(undefined)} />}
    </div>
  );
}
