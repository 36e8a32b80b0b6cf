/*
 * Draws the dialog in which the user picks a project, pairs a phone and ends the connection.
 * `usePhoneConnection` supplies a snapshot that is polled and also updated by the result of each
 * action. The phase in it decides whether the project can be changed and which button is offered.
 * Failures of reading and of actions show inside the dialog, while those that come after closing
 * become toasts.
 */
import './phone-dialog.css';
import { type ReactNode, useState } from 'react';
import { AccountEntryButton } from '#renderer/account';
import { showErrorToast } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import {
  Button,
  Dialog,
  Field,
  joinClassNames,
  portalToOverlayRoot,
  Select,
  type Status,
  StatusMark,
  usePressGuard,
} from '#renderer/kit';
import type { PhoneConnectionStatus, PhonePhase } from '#shared/ipc';
import { usePhoneConnection } from './use-phone-connection.ts';

/**
 * The `Record` type makes a new phase a type error until it is given a mark here. With `undefined`
 * the line is drawn without one.
 */
const MARKS: Record<PhonePhase, Status | undefined> = {
  disconnected: undefined,
  pairing: 'running',
  scanned: 'running',
  connecting: 'running',
  online: 'completed',
  error: 'failed',
};

function Line({ mark, children }: { mark?: Status | undefined; children: ReactNode }) {
  return (
    <p className="phone-line">
      {mark && <StatusMark status={mark} label="" />}
      {children}
    </p>
  );
}

/** Tells what the connection does, or what keeps it from working. */
function StatusLines({ phase, error, busy, approvalRequired }: PhoneConnectionStatus) {
  // The approval line replaces the busy line, so the two don't appear together. In the phase
  // `error` the first line already has the failed mark, and the error text below goes without; an
  // error during `online`, say, gets the mark itself.
  const { t } = useTranslator();
  return (
    <div className="phone-status">
      <div role="status">
        <Line mark={MARKS[phase]}>{t(`phone.states.${phase}`)}</Line>
        {busy && !approvalRequired && <Line mark="running">{t('phone.busy')}</Line>}
        {approvalRequired && <Line mark="permission">{t('phone.approval')}</Line>}
      </div>
      {error && (
        <div role="alert" className="phone-error">
          <Line mark={phase === 'error' ? undefined : 'failed'}>{t(`phone.errors.${error}`)}</Line>
        </div>
      )}
      {error === 'account' && (
        <AccountEntryButton className="btn btn-secondary" label={t('phone.login')} />
      )}
    </div>
  );
}

export interface PhoneConnectionDialogProps {
  icon: ReactNode;
  /** Shows the session that the phone drives. */
  onOpenSession(sessionId: string): Promise<void>;
  /**
   * Called before the pairing is cancelled, without waiting for the outcome.
   */
  onClose(): void;
}

export function PhoneConnectionDialog(props: PhoneConnectionDialogProps) {
  const { icon, onOpenSession, onClose } = props;
  const { t } = useTranslator();
  // `read` also runs on a timer and serves here as the retry button. `act` ignores a call while
  // another action is running, so a double press on connect pairs only once.
  const { snapshot, hasFailed, read, act } = usePhoneConnection();
  const [chosen, setChosen] = useState('');
  const { status, projects = [] } = snapshot ?? {};
  // `pairing`, `scanned`, `connecting` and `online` count as linked, which locks the project field
  // and offers to disconnect. Before the first snapshot there is no status, and that counts as not
  // linked.
  const isLinked = !!status && status.phase !== 'disconnected' && status.phase !== 'error';
  // While linked, the project of the connection wins over the choice made here. With `/a` chosen
  // and a phone linked to `/b`, the field shows `/b`, and `/a` again after disconnecting.
  const project = (isLinked && status.projectPath) || chosen;
  // The button that ends the connection comes up where the one was that begins it.
  const guard = usePressGuard(isLinked);
  // The choice has to be in the latest snapshot: a project that has since left the list disables
  // the button, though its path is still in `chosen`.
  const canConnect = projects.some(({ path }) => path === chosen);

  // A pairing that can't be given up must not keep the user in the dialog.
  const close = () => {
    // The cancellation is sent in whatever phase the dialog is closed, not just during a pairing.
    onClose();
    api.cancelPhonePairing().catch(showErrorToast);
  };
  const openSession = (sessionId: string) => {
    // The dialog goes first and doesn't wait for the session; if that can't be shown, a toast says
    // so.
    close();
    onOpenSession(sessionId).catch(showErrorToast);
  };

  return (
    <Dialog
      id="phone-dialog"
      title={
        <>
          <span className="phone-icon">{icon}</span>
          {t('phone.title')}
        </>
      }
      className={joinClassNames('phone-dialog', status?.qrDataUrl && 'has-code')}
      portal={portalToOverlayRoot}
      initialFocus="dialog"
      // Whoever has scanned the code comes back with a press anywhere.
      ignoresPressBeside={isLinked}
      onClose={close}
    >
      <div className="phone-columns">
        <div className="phone-main">
          <p className="phone-soft">{t('phone.intro')}</p>
          {!snapshot && !hasFailed && <p role="status">{t('phone.loading')}</p>}
          {hasFailed && (
            <div role="alert" className="phone-failed">
              <Line mark="failed">{t('phone.failed')}</Line>
              <Button onClick={read}>{t('phone.retryStatus')}</Button>
            </div>
          )}
          {snapshot && (
            <Field
              label={t('phone.project')}
              {...(projects.length === 0 && { note: t('phone.noProjects') })}
            >
              <Select
                value={project}
                disabled={isLinked}
                onChange={({ target }) => setChosen(target.value)}
              >
                <option value="">{t('phone.chooseProject')}</option>
                {projects.map(({ path, name }) => (
                  <option key={path} value={path}>
                    {name}
                  </option>
                ))}
              </Select>
            </Field>
          )}
          {status && <StatusLines {...status} />}
          {status && (
            <div className="phone-actions" {...guard}>
              {isLinked ? (
                <Button onClick={() => act(api.disconnectPhone)}>{t('phone.disconnect')}</Button>
              ) : (
                <Button
                  variant="primary"
                  disabled={!canConnect}
                  onClick={() => act(() => api.pairPhone(chosen))}
                >
                  {t(status.phase === 'error' ? 'phone.retry' : 'phone.connect')}
                </Button>
              )}
              {status.sessionId && (
                <Button className="phone-open" onClick={() => openSession(status.sessionId ?? '')}>
                  {t('phone.openSession')}
                </Button>
              )}
            </div>
          )}
        </div>
        {status?.qrDataUrl && (
          <div className="phone-code">
            <img src={status.qrDataUrl} alt={t('phone.qrAlt')} />
          </div>
        )}
      </div>
      <p className="phone-limits">{t('phone.limits')}</p>
    </Dialog>
  );
}
