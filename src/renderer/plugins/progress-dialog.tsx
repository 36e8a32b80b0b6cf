/*
 * Shows an installation from its start to success or failure, drawn from the job it is given. A
 * running job has its phase, bytes and speed shown and offers to cancel; a failed one lists the
 * places tried and offers to copy the details or retry; a successful one closes by itself after a
 * short while. The job is changed through the functions of install-job, and the one state kept
 * here is whether the pointer is on the dialog.
 */
import { useEffect, useState } from 'react';
import { formatBytes, translator, useTranslator } from '#renderer/foundation';
import { Button, ChevronIcon, DownloadIcon, ProgressBar, StatusMark } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { legible, legibleName } from '#shared/legible';
import {
  canCancel,
  cancelInstallDownload,
  closeInstallDialog,
  type PluginInstallJob,
  phaseOf,
  startInstall,
} from './install-job.ts';
import { PluginDialogFrame } from './review-dialog.tsx';

/** How long the good news stays, unless the pointer rests on it. */
const INSTALLED_MS = 2000;

/**
 * Runs on a click and not during rendering, so it takes the translator and the store directly
 * instead of through hooks.
 */
async function copyDetails({ request, error = '', tried }: PluginInstallJob) {
  const { t } = translator;
  const { showToast } = useAppStore.getState();
  // Gives a line such as 'Bell v2.0.0: timed out'. Without a version, the v and the number are
  // both left out.
  const head = `${request.name}${request.version ? ` v${request.version}` : ''}: ${error}`;
  // Each attempt adds two lines, the source with its reason and the address indented below;
  // flatMap puts them all into one list for the join.
  const attempts = tried.flatMap(({ source, url, error: reason }) => [
    `- ${source || t('plugins.installMirrorUnknown')}${reason ? `: ${reason}` : ''}`,
    `  ${url}`,
  ]);
  // Writing to the clipboard can be refused by the platform. The rejection is caught, so the user
  // learns of it from a toast.
  try {
    await navigator.clipboard.writeText([head, ...attempts].join('\n'));
    showToast(t('plugins.installCopied'), { variant: 'success' });
  } catch {
    showToast(t('plugins.installCopyFailed'), { variant: 'error' });
  }
}

/**
 * Until the first progress arrives, the default stands in as the 'resolve' phase, so the dialog
 * has something to show at once.
 */
function Running({ progress = { pluginId: '', phase: 'resolve' }, speed }: PluginInstallJob) {
  const { t } = useTranslator();
  // A zero means not known: no attempts hides the mirror line, and no total hides the share of the
  // whole.
  const { attempt = 0, attempts = 0, source = '', receivedBytes = 0, totalBytes = 0 } = progress;
  const phase = phaseOf(progress);
  const received = formatBytes(receivedBytes);
  // The bar gets a value only when the total is known, which also avoids dividing by zero: 500 of
  // 2000 bytes gives 0.25. Otherwise false is spread, which adds no property.
  return (
    <div className="install-progress">
      <p role="status">
        <span>{t(`plugins.installPhase.${phase}`)}</span>
        {phase === 'download' && attempts > 0 && (
          <span>{t('plugins.installMirror', { index: attempt, total: attempts, source })}</span>
        )}
      </p>
      <ProgressBar
        label={t('plugins.installProgressLabel')}
        {...(totalBytes > 0 && { value: receivedBytes / totalBytes })}
      />
      <p className="tabular">
        <span>
          {totalBytes > 0
            ? t('plugins.installReceived', { received, total: formatBytes(totalBytes) })
            : t('plugins.installReceivedUnknown', { received })}
        </span>
        {phase === 'download' && speed > 0 && (
          <span>{t('plugins.installSpeed', { rate: formatBytes(speed) })}</span>
        )}
      </p>
    </div>
  );
}

/**
 * The summary of each attempt shows the source and the reason, and the address is folded away
 * beneath. The heading is left out when the job failed before any place was tried.
 */
function Failed({ request, error, tried }: PluginInstallJob) {
  const { t } = useTranslator();
  return (
    <div className="install-failure">
      <div role="alert">
        <b>{t('plugins.installFailed', { name: legibleName(request.name) })}</b>
        {error && <p>{legible(error)}</p>}
      </div>
      {tried.length > 0 && <h3>{t('plugins.installTriedTitle', { count: tried.length })}</h3>}
      {tried.map(({ source, url, error: reason }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: one place may be asked twice
        <details key={index}>
          <summary>
            <span>{source ? legibleName(source) : t('plugins.installMirrorUnknown')}</span>
            {reason && <span>{legible(reason)}</span>}
            <ChevronIcon size={13} />
          </summary>
          <code>{legibleName(url)}</code>
        </details>
      ))}
    </div>
  );
}

/** How an installation goes, and what can be done about it. */
export function InstallProgressDialog({ job }: { job: PluginInstallJob }) {
  const { t } = useTranslator();
  const { request, status, isCancelling } = job;
  const [isHovered, setHovered] = useState(false);
  // True once the installation has succeeded and the pointer is off the dialog. Failures never set
  // it, so they stay until the user acts.
  const isOver = status === 'success' && !isHovered;
  // Moving the pointer onto the dialog clears the timer, and leaving starts the full two seconds
  // again, not the rest of them. The cleanup also stops the timer on unmount, so it cannot close a
  // dialog of a later installation.
  useEffect(() => {
    if (!isOver) return;
    const timer = setTimeout(closeInstallDialog, INSTALLED_MS);
    return () => clearTimeout(timer);
  }, [isOver]);

  // All three marks are built and the status picks one; a new status has to be added here as well.
  const icon = {
    running: <DownloadIcon size={17} />,
    success: <StatusMark status="completed" label={t('plugins.installedLabel')} />,
    failed: <StatusMark status="failed" label={t('chat.toolFailed')} />,
  }[status];
  // The button is disabled whenever canCancel says no. Its text depends on isCancelling instead,
  // so a phase that cannot be cancelled does not read as if cancelling were under way.
  const cancel = (
    <Button disabled={!canCancel(job)} onClick={() => cancelInstallDownload(job)}>
      {t(isCancelling ? 'plugins.installCancelling' : 'plugins.installCancel')}
    </Button>
  );
  // The frame is busy while the job can be cancelled or is being cancelled. A retry passes on the
  // same request, so the version, the granted permissions and the choice about updates stay as the
  // user confirmed them.
  const dialog = (
    <PluginDialogFrame
      titleKey="plugins.installDialogTitle"
      name={request.name}
      version={request.version}
      icon={icon}
      busy={canCancel(job) || isCancelling}
      ignoresPressBeside
      onClose={closeInstallDialog}
      buttons={
        status === 'running' ? (
          cancel
        ) : (
          <>
            <Button
              variant={status === 'failed' ? 'ghost' : 'secondary'}
              onClick={closeInstallDialog}
            >
              {t('plugins.installClose')}
            </Button>
            {status === 'failed' && (
              <>
                <Button onClick={() => copyDetails(job)}>{t('plugins.installCopyDetails')}</Button>
                <Button variant="primary" onClick={() => startInstall(request)}>
                  {t('plugins.installRetry')}
                </Button>
              </>
            )}
          </>
        )
      }
    >
      {status === 'running' && <Running {...job} />}
      {status === 'failed' && <Failed {...job} />}
      {status === 'success' && (
        <p role="status">{t('plugins.installSuccess', { name: legibleName(request.name) })}</p>
      )}
    </PluginDialogFrame>
  );
  // React sends events up the component tree, even from a dialog placed elsewhere in the DOM. The
  // handler therefore asks whether the target lies within a dialog element, and any target outside
  // one counts as having left it.
  return (
    // The dialog is no element within this one, but its events pass through here.
    <div onPointerOver={({ target }) => setHovered((target as Element).closest('dialog') !== null)}>
      {dialog}
    </div>
  );
}
