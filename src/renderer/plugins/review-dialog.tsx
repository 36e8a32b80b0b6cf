/*
 * Supplies the common frame of the plugin dialogs and the two reviews that ask before a plugin is
 * let in. InstallReview handles a version from the market: accepting closes it and starts the
 * installation. AccessReview handles a local folder or package: accepting runs confirmReview as a
 * task while the dialog stays, and cancelling leads back to the new plugin dialog. Both show the
 * permissions by risk and put a press guard around the accepting button.
 */
import './dialogs.css';
import { type ReactNode, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  type DialogProps,
  type Icon,
  SettingsToggle,
  ShieldIcon,
  usePressGuard,
} from '#renderer/kit';
import { legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { cutText } from '#shared/values';
import { confirmReview, openNewPlugin } from './actions.ts';
import { startInstall } from './install-job.ts';
import { closeDialog, type PendingInstall, type PluginDialog } from './page-state.ts';
import { PermissionRiskGroups } from './permissions.tsx';

/**
 * The picked properties go to Dialog unchanged; the frame makes the title, the description and the
 * footer itself.
 */
export interface PluginDialogFrameProps
  extends Pick<
    DialogProps,
    'busy' | 'staysOpen' | 'ignoresPressBeside' | 'closeLabel' | 'onClose' | 'children'
  > {
  /** A text with the plugin's `name` in it. */
  titleKey: TextKey;
  /**
   * The name as the plugin gives it. The frame makes it legible and shortens it, so callers pass
   * it raw.
   */
  name: string;
  /**
   * Without one, the line about the version is left out.
   */
  version?: string | undefined;
  icon: ReactNode;
  buttons: ReactNode;
  className?: string;
}

/** A longer one would push out of sight what is asked. */
const MAX_NAME = 80;

/** A dialog about one plugin, whose author may have given it any name. */
export function PluginDialogFrame(props: PluginDialogFrameProps) {
  const { titleKey, name: given, version, icon, buttons, className = '', ...dialog } = props;
  // Made legible before it is measured, so the limit applies to the text that is really shown. A
  // name of 80 is kept whole; one of 81 is cut and gets an ellipsis.
  const legible = legibleName(given);
  const name = legible.length > MAX_NAME ? `${cutText(legible, MAX_NAME)}…` : legible;
  const { t, pieces } = useTranslator();
  // The title is built from pieces so that the name alone can be set apart. The bdi element
  // isolates its writing direction; a name in a right-to-left script could otherwise reorder the
  // words of the question around it.
  return (
    <Dialog
      {...dialog}
      className={`plugin-dialog ${className}`}
      initialFocus="dialog"
      title={
        <>
          <span className="plugin-dialog-icon">{icon}</span>
          {pieces(titleKey, { name }).map(({ text, value }) =>
            value ? (
              <bdi key={text}>
                <b>{text}</b>
              </bdi>
            ) : (
              text
            ),
          )}
        </>
      }
      description={version && t('plugins.installingVersion', { version: legibleName(version) })}
    >
      {dialog.children}
      <footer className="dialog-actions plugins-modal-actions">{buttons}</footer>
    </Dialog>
  );
}

/**
 * Gives the marks in the title one size. Within PluginDialogFrame the property of the same name
 * hides this function.
 */
const icon = (Mark: Icon) => <Mark size={17} />;

/** Asks before a version of the market is installed. */
export function InstallReview({ pendingInstall }: { pendingInstall: PendingInstall }) {
  const { t } = useTranslator();
  const { id, name, version, permissions, newPermissions } = pendingInstall;
  // On to begin with. The user's setting of the switch at the time of accepting is what goes into
  // the request.
  const [autoUpdate, setAutoUpdate] = useState(true);
  // The guard is given the install under review, and its properties go on the span around the
  // accepting button. Cancel stands outside it and can be pressed without it.
  const guard = usePressGuard(pendingInstall);
  // The review is closed first, so it is not open together with the progress of the installation.
  // The granted permissions are a copy of the very list on display, so what was shown is what is
  // granted. An absent or empty version is left out of the request altogether.
  const confirmInstall = () => {
    closeDialog();
    const grantedPermissions = [...permissions];
    void startInstall({ id, name, ...(version && { version }), autoUpdate, grantedPermissions });
  };
  return (
    <PluginDialogFrame
      titleKey="plugins.permissionReviewTitle"
      name={name}
      version={version}
      icon={icon(ShieldIcon)}
      className="is-review"
      onClose={closeDialog}
      buttons={
        <>
          <Button variant="ghost" onClick={closeDialog}>
            {t('plugins.cancel')}
          </Button>
          <span {...guard}>
            <Button variant="primary" onClick={confirmInstall}>
              {t('plugins.acceptInstall')}
            </Button>
          </span>
        </>
      }
    >
      <p className="plugin-dialog-lede">{t('plugins.permissionReviewBody')}</p>
      <PermissionRiskGroups permissions={permissions} added={newPermissions} />
      <div className="plugin-dialog-switch">
        {t('plugins.enableAutoUpdateOnInstall')}
        <SettingsToggle
          checked={autoUpdate}
          label={t('plugins.enableAutoUpdateOnInstall')}
          onChange={() => setAutoUpdate(!autoUpdate)}
        />
      </div>
    </PluginDialogFrame>
  );
}

/**
 * The texts by kind of review. Loading and reloading differ in the title alone. The const
 * assertion keeps the keys as literal types, so a misspelt one is caught where it is used as a
 * text key; a new kind of review needs an entry here.
 */
const QUESTIONS = {
  load: {
    title: 'plugins.devReviewTitle',
    body: 'plugins.devReviewBody',
    accept: 'plugins.devReviewAccept',
    busy: 'plugins.devReviewLoading',
  },
  reload: {
    title: 'plugins.devReviewNewTitle',
    body: 'plugins.devReviewBody',
    accept: 'plugins.devReviewAccept',
    busy: 'plugins.devReviewLoading',
  },
  install: {
    title: 'plugins.permissionReviewTitle',
    body: 'plugins.permissionReviewBody',
    accept: 'plugins.acceptInstall',
    busy: 'plugins.installing',
  },
} as const;

/** Asks before a plugin runs that comes from a folder or a package of this machine. */
export function AccessReview(props: Extract<PluginDialog, { kind: 'access' }>) {
  const { review, newFolder } = props;
  const { t } = useTranslator();
  // Covers the run of confirmReview: meanwhile Cancel is disabled and the accepting button shows
  // the busy text for this kind.
  const { isBusy, run } = useTask();
  const guard = usePressGuard(review);
  const texts = QUESTIONS[review.kind];
  // Serves both the button and the closing of the dialog, so either way leads back to the new
  // plugin dialog, with the folder handed back to it. The review is closed first, because closing
  // it afterwards could take away the dialog that was just opened.
  const cancel = () => {
    closeDialog();
    openNewPlugin(newFolder).catch(showErrorToast);
  };
  // Unlike InstallReview, accepting does not close the dialog here but hands the review to
  // confirmReview. The files and hosts the plugin asks for are listed along with its permissions,
  // and those added are passed separately.
  return (
    <PluginDialogFrame
      titleKey={texts.title}
      name={review.name}
      version={review.version}
      icon={icon(ShieldIcon)}
      className="is-review"
      busy={isBusy}
      staysOpen
      onClose={cancel}
      buttons={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={cancel}>
            {t('plugins.cancel')}
          </Button>
          <span {...guard}>
            <Button
              variant="primary"
              busy={isBusy}
              onClick={() => run(() => confirmReview(review, newFolder))}
            >
              {t(isBusy ? texts.busy : texts.accept)}
            </Button>
          </span>
        </>
      }
    >
      <p className="plugin-dialog-lede">{t(texts.body)}</p>
      <PermissionRiskGroups
        permissions={review.permissions}
        fs={review.fs}
        hosts={review.hosts}
        added={review.addedPermissions}
      />
    </PluginDialogFrame>
  );
}
