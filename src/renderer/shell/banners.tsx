import './banners.css';
import { type ReactNode, useState } from 'react';
import { runMenuCommand, showErrorToast, useWindowState } from '#renderer/commands';
import { api, useTranslator } from '#renderer/foundation';
import { Button, joinClassNames, Spinner } from '#renderer/kit';
import type { HostStatus } from '#shared/ipc';

/** True when no further attempt helps with this build, or on this system. */
export const isFinal = ({ message = '' }: Partial<HostStatus> = {}) =>
  ['DB_SCHEMA_TOO_NEW', 'GLIBC_UNSUPPORTED'].includes(message);

/** Explains to the user why a back end is not well. */
export function useTroubleText({ fatal, message, schema }: Partial<HostStatus> = {}): string {
  const { t } = useTranslator();
  if (!fatal) return t('status.restarting');
  if (message === 'GLIBC_UNSUPPORTED') return t('status.unsupportedGlibc');
  if (message === 'DB_SCHEMA_TOO_NEW') {
    const { found = '?', supported = '?' } = schema ?? {};
    return t('status.dbSchemaTooNew', { found, supported });
  }
  return t('status.fatal');
}

/** The trouble that causes the others: without host-core nothing works. */
export const useTrouble = () =>
  useWindowState(
    ({ troubles }) => troubles.find(({ component }) => component === 'host') ?? troubles[0],
  );

function Banner(props: { isFatal?: boolean; text: string; children?: ReactNode }) {
  const { isFatal, text, children } = props;
  return (
    <div className={joinClassNames('window-banner', isFatal ? 'fatal' : 'warn')} role="status">
      {children === undefined && <Spinner size={14} />}
      <span>{text}</span>
      {children}
    </div>
  );
}

function OpenLogs() {
  const { t } = useTranslator();
  return (
    <Button size="sm" onClick={() => runMenuCommand('openLogs')}>
      {t('status.openLogs')}
    </Button>
  );
}

/** Spares the user the pause after too many failures in a row. */
function TryAgain() {
  const { t } = useTranslator();
  const [isTrying, setTrying] = useState(false);
  const retry = async () => {
    setTrying(true);
    await api.retryStart().catch(showErrorToast);
    setTrying(false);
  };
  return (
    <Button size="sm" busy={isTrying} onClick={retry}>
      {t('errors.action.retry')}
    </Button>
  );
}

function useArchNames() {
  const { find } = useTranslator();
  const mismatch = useWindowState((state) => state.archMismatch);
  if (!mismatch) return undefined;
  const { platform, processArch, machineArch } = mismatch;
  const nameOf = (arch: string) => find(`status.archNames.${platform}.${arch}`) ?? arch;
  return { buildArch: nameOf(processArch), machineArch: nameOf(machineArch) };
}

/**
 * Shows trouble of the whole application for as long as it lasts: back ends that are away or can't
 * store anything, or an installation that was made for another machine.
 */
export function Banners() {
  const { t } = useTranslator();
  const trouble = useTrouble();
  const troubleText = useTroubleText(trouble);
  const canStore = useWindowState((state) => state.canStore);
  const archNames = useArchNames();
  const dismiss = () => useWindowState.setState({ archMismatch: undefined });
  return (
    <>
      {trouble && (
        <Banner isFatal={trouble.fatal} text={troubleText}>
          {trouble.fatal && (
            <>
              {!isFinal(trouble) && !trouble.damage && <TryAgain />}
              <OpenLogs />
            </>
          )}
        </Banner>
      )}
      {!canStore && (
        <Banner isFatal text={t('status.unstored')}>
          <OpenLogs />
        </Banner>
      )}
      {archNames && (
        <Banner text={t('status.archMismatch', archNames)}>
          <Button size="sm" onClick={dismiss}>
            {t('status.dismissArchMismatch')}
          </Button>
        </Banner>
      )}
    </>
  );
}
