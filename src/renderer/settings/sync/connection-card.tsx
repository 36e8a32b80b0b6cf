/*
 * Draws the form for the vault's address, mode and passwords, with the buttons that test, sync and
 * save. It keeps no state of its own: values come from the sync object, and each change goes back
 * through its edit or type function. What may be pressed follows from three facts: whether
 * something is under way, whether the vault is configured, and whether it is locked. Saving in
 * append-only mode first goes through ask, so the parent has to show the question and call
 * onAgree.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Field,
  Input,
  ProgressBar,
  SettingsCard,
  SettingsMenuSelect,
  StatusMark,
  WarningIcon,
} from '#renderer/kit';
import type { ConfigSyncProgress } from '#shared/host';
import type { TextKey } from '#shared/texts';
import { optionsOf } from '../rows.tsx';
import { useInView } from '../use-in-view.ts';
import type { SyncPlace } from './draft.ts';
import { SyncPassword } from './sync-password.tsx';
import type { SyncAnswer } from './sync-view.ts';
import type { Sync, SyncCardProps } from './use-sync.ts';
import { syncProgressView } from './wording.ts';

/** A vault can't be made with a shorter password. */
const MIN_PASSWORD = 8;

/**
 * The property names are the values of remoteMode and go back to sync.edit as they are, while the
 * texts are what the menu shows. The append-only text is also the title of the question asked
 * before saving.
 */
const MODES = {
  strict: 'settings.configSync.remoteModeStrict',
  appendOnly: 'settings.configSync.remoteModeAppendOnly',
} as const;

/**
 * A row with no hint gives Field no hint property at all, instead of one that is undefined. The
 * untranslated label key stays in data-setting, so the row can be found whatever the language.
 */
function Row(props: { labelKey: TextKey; hint?: TextKey | undefined; children: ReactNode }) {
  const { labelKey, hint, children } = props;
  const { t } = useTranslator();
  return (
    <div className="sync-field" data-setting={labelKey}>
      <Field label={t(labelKey)} {...(hint && { hint: t(hint) })}>
        {children}
      </Field>
    </div>
  );
}

function Progress({ progress }: { progress: ConfigSyncProgress }) {
  const { t } = useTranslator();
  // An undefined share means that the portion done is not known. The bar then gets neither value
  // nor valueText, while the figures are still listed as text.
  const { share, figures } = syncProgressView(progress);
  // Each figure brings its text key along with the values for that text. The last one is also read
  // out as the value of the bar, so the order of the figures matters.
  const texts = figures.map(({ textKey, ...values }) => t(textKey, values));
  return (
    <div className="sync-progress">
      <p>
        <span role="status">
          {t('settings.configSync.progressTitle')}{' '}
          <span>{t(`settings.configSync.progress.phase.${progress.phase}`)}</span>
        </span>
        <span className="tabular">{texts.join(' · ')}</span>
      </p>
      <ProgressBar
        label={t('settings.configSync.progressTitle')}
        {...(share !== undefined && { value: share, valueText: texts.at(-1) })}
      />
    </div>
  );
}

/**
 * The paragraph is there even without an answer. A status region is announced reliably when its
 * content changes, less so when it appears together with its text.
 */
function Answer({ answer }: { answer: SyncAnswer | undefined }) {
  const { t } = useTranslator();
  const shown = useInView<HTMLParagraphElement>(answer);
  return (
    <p className="sync-answer" role="status" ref={shown}>
      {answer && (
        <>
          <span className="settings-row-mark" aria-hidden="true">
            <StatusMark status={answer.isGood ? 'completed' : 'failed'} label="" />
          </span>
          {t(answer.textKey)}
        </>
      )}
    </p>
  );
}

/**
 * Shows the progress of a run or, when there is none, the last answer, above the buttons. Sync now
 * exists only for an open vault and also rests while syncing is paused; testing and saving do not
 * look at the pause.
 */
function Actions({ sync, ask }: SyncCardProps) {
  const { t } = useTranslator();
  const { state, busy, place, passwords, remoteMode, progress } = sync;
  const isConfigured = state?.configured === true;
  const isOpen = isConfigured && !state.locked;
  // Testing and saving both need a loaded state and an address. Without the check for state, a
  // failed load would leave the buttons usable although nothing is known about this device.
  const canConnect = !busy && !sync.isLoading && state !== undefined && place.endpoint !== '';
  // An empty password will do only when the vault is already open. With 8 as the minimum, "correct
  // horse" (13 characters) passes, while one of 5 characters blocks saving even for an open vault,
  // because it is neither long enough nor empty.
  const hasPassword =
    passwords.backupPassword.length >= MIN_PASSWORD || (isOpen && !passwords.backupPassword);
  const saveKey = isConfigured ? 'settings.configSync.save' : 'settings.configSync.enable';
  // Strict mode saves at once. Append-only mode asks on every save, not just on the first, because
  // the check looks at the chosen mode and not at what has changed.
  const save = () => {
    if (remoteMode === 'strict') return void sync.configure();
    ask({
      titleKey: MODES.appendOnly,
      textKey: 'settings.configSync.appendOnlyConfirm',
      actionKey: saveKey,
      // Runs only after the user agrees. The dialog closes without waiting for the result, which
      // shows up later through the sync object.
      onAgree: () => void sync.configure(),
    });
  };
  return (
    <div className="sync-actions" data-setting="settings.configSync.syncNow">
      {progress ? <Progress progress={progress} /> : <Answer answer={sync.answer} />}
      <div className="sync-buttons">
        <Button busy={busy === 'test'} disabled={!canConnect} onClick={() => void sync.test()}>
          {t('settings.configSync.test')}
        </Button>
        {isOpen && (
          <Button
            busy={busy === 'sync'}
            disabled={busy !== undefined || state.paused}
            onClick={() => void sync.syncNow()}
          >
            {t('settings.configSync.syncNow')}
          </Button>
        )}
        <Button
          variant="primary"
          busy={busy === 'configure'}
          disabled={!canConnect || !hasPassword}
          onClick={save}
        >
          {t(saveKey)}
        </Button>
      </div>
    </div>
  );
}

/**
 * The props that the plain text inputs share. They are spread first, so an input can add its own
 * autoComplete or placeholder after them.
 */
const textField = ({ place, busy, edit }: Sync, name: keyof SyncPlace) => ({
  value: place[name],
  disabled: busy !== undefined,
  // An edit hands over the whole place, so the other three texts are copied in. Without the
  // spread, typing a username would drop the address, the directory and the device label.
  onChange: ({ target }: { target: HTMLInputElement }) =>
    edit({ place: { ...place, [name]: target.value } }),
});

/** Asks where the vault lies and what opens it, and offers what can be done with it. */
export function ConnectionCard({ sync, ask }: SyncCardProps) {
  const { t } = useTranslator();
  const { state, busy, remoteMode } = sync;
  const isConfigured = state?.configured === true;
  // The label of the vault password follows isConfigured, its hint follows isOpen. A configured
  // but locked vault therefore asks for the password to unlock, yet does not call it optional.
  const isOpen = isConfigured && !state.locked;
  return (
    <SettingsCard
      titleKey="settings.configSync.connectionTitle"
      description={t('settings.configSync.connectionDescription')}
    >
      <Row labelKey="settings.configSync.endpoint">
        <Input
          {...textField(sync, 'endpoint')}
          autoComplete="url"
          inputMode="url"
          placeholder={t('settings.configSync.endpointPlaceholder')}
        />
      </Row>
      <Row labelKey="settings.configSync.remoteMode" hint="settings.configSync.remoteModeHint">
        <SettingsMenuSelect
          label={t('settings.configSync.remoteMode')}
          value={remoteMode}
          options={optionsOf(MODES, t)}
          fullWidth
          disabled={busy !== undefined}
          onChange={(mode) => sync.edit({ remoteMode: mode })}
        />
      </Row>
      {remoteMode === 'appendOnly' && (
        <p className="sync-warning" role="alert">
          <span className="settings-row-mark">
            <WarningIcon />
          </span>
          {t('settings.configSync.appendOnlyWarning')}
        </p>
      )}
      <Row labelKey="settings.configSync.username">
        <Input {...textField(sync, 'username')} autoComplete="username" />
      </Row>
      <Row
        labelKey="settings.configSync.appPassword"
        hint={isConfigured ? 'settings.configSync.appPasswordSavedHint' : undefined}
      >
        <SyncPassword sync={sync} name="appPassword" autoComplete="current-password" />
      </Row>
      <Row labelKey="settings.configSync.directory">
        <Input {...textField(sync, 'directory')} autoComplete="off" />
      </Row>
      <Row labelKey="settings.configSync.deviceLabel">
        <Input
          {...textField(sync, 'deviceLabel')}
          autoComplete="off"
          placeholder={t('settings.configSync.defaultDevice')}
        />
      </Row>
      <Row
        labelKey={
          isConfigured
            ? 'settings.configSync.backupPasswordUnlock'
            : 'settings.configSync.backupPassword'
        }
        hint={
          isOpen
            ? 'settings.configSync.backupPasswordOptional'
            : 'settings.configSync.backupPasswordHint'
        }
      >
        <SyncPassword sync={sync} name="backupPassword" autoComplete="new-password" />
      </Row>
      <Actions sync={sync} ask={ask} />
    </SettingsCard>
  );
}
