import './main-window.css';
import { useEffect, useState } from 'react';
import {
  installShortcuts,
  runMenuCommand,
  shortcutLabel,
  showError,
  toggleSidebar,
  useWindowState,
} from '#renderer/commands';
import { api, useTranslator, windowBridge } from '#renderer/foundation';
import {
  BrandLogo,
  Button,
  CloseIcon,
  CrashBoundary,
  joinClassNames,
  MaximizeIcon,
  MinimizeIcon,
  Spinner,
  TitleBarNav,
  ToastList,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { HostStatus } from '#shared/ipc';
import { Chat } from './chat.tsx';
import { followMainProcess } from './events.ts';
import { Sidebar } from './sidebar/sidebar.tsx';

/** The window has no frame of its own, save on macOS, where the system draws its buttons. */
function WindowControls() {
  const { t } = useTranslator();
  const control = (action: 'minimize' | 'toggleMaximize' | 'close') => () =>
    void api.windowControl(action).catch(() => {});
  if (windowBridge()?.platform === 'darwin') return null;
  return (
    <div className="window-chrome no-drag">
      <TooltipButton
        className="icon-btn"
        tooltip={t('window.minimize')}
        onClick={control('minimize')}
      >
        <MinimizeIcon />
      </TooltipButton>
      <TooltipButton
        className="icon-btn"
        tooltip={t('window.maximize')}
        onClick={control('toggleMaximize')}
      >
        <MaximizeIcon size={13} />
      </TooltipButton>
      <TooltipButton className="icon-btn" tooltip={t('window.close')} onClick={control('close')}>
        <CloseIcon />
      </TooltipButton>
    </div>
  );
}

function useTroubleText({ fatal, message, schema }: HostStatus): string {
  const { t } = useTranslator();
  if (!fatal) return t('status.restarting');
  if (message === 'GLIBC_UNSUPPORTED') return t('status.unsupportedGlibc');
  if (message === 'DB_SCHEMA_TOO_NEW') {
    const { found = '?', supported = '?' } = schema ?? {};
    return t('status.dbSchemaTooNew', { found, supported });
  }
  return t('status.fatal');
}

/** Says that the back ends are not there, for as long as that lasts. */
function HostBanner({ status }: { status: HostStatus }) {
  const { t } = useTranslator();
  const text = useTroubleText(status);
  return (
    <div className={joinClassNames('host-banner', status.fatal && 'fatal')} role="status">
      {!status.fatal && <Spinner size={14} />}
      <span>{text}</span>
      {status.fatal && (
        <Button size="sm" onClick={() => runMenuCommand('openLogs')}>
          {t('status.openLogs')}
        </Button>
      )}
    </div>
  );
}

function TopBar() {
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const title = useAppStore(({ sessions, activeSessionId, messages }) =>
    messages.length > 0 ? sessions.find(({ id }) => id === activeSessionId)?.title : undefined,
  );
  return (
    <header className="conversation-topbar">
      {isCollapsed && (
        <TitleBarNav
          onToggleSidebar={toggleSidebar}
          onNewTask={() => runMenuCommand('newTask')}
          sidebarToggleShortcut={shortcutLabel('toggleSidebar') ?? ''}
        />
      )}
      {title && <h1 className="truncate">{title}</h1>}
    </header>
  );
}

/** Nothing could be read at the start: what is on disk is safe, and there is a way on. */
function StartFailure() {
  const { t } = useTranslator();
  const error = useAppStore((state) => state.error);
  const damage = useWindowState((state) => state.trouble?.damage);
  const [isBusy, setBusy] = useState(false);
  const retry = async () => {
    setBusy(true);
    if (damage) await api.renewStore().catch(showError);
    await useAppStore.getState().bootstrap();
    setBusy(false);
  };
  return (
    <div className="start-screen" role="alert">
      <BrandLogo size={40} />
      <h1>{t('startup.stalledTitle')}</h1>
      <p>{damage ? t('startup.damagedBody', damage) : t('startup.stalledBody')}</p>
      {error && !damage && <pre>{error}</pre>}
      <div className="start-actions">
        <Button onClick={() => runMenuCommand('openLogs')}>{t('status.openLogs')}</Button>
        <Button variant="primary" busy={isBusy} onClick={retry}>
          {damage ? t('startup.renewStore') : t('search.retry')}
        </Button>
      </div>
    </div>
  );
}

/** The window as the store has it. */
export function ChatWindow() {
  const { t } = useTranslator();
  const ready = useAppStore((state) => state.ready);
  const hasStarted = useAppStore((state) => state.healthOk || state.sessions.length > 0);
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
  const trouble = useWindowState((state) => state.trouble);
  const toasts = useAppStore((state) => state.toasts);
  const { dismissToast } = useAppStore.getState();
  return (
    <div className="app-shell">
      {!ready && (
        <div className="start-screen" role="status" aria-label={t('app.starting')}>
          <BrandLogo size={40} />
          <p>{t('app.starting')}</p>
        </div>
      )}
      {ready && !hasStarted && <StartFailure />}
      {ready && hasStarted && (
        <>
          {!isCollapsed && <Sidebar />}
          <main className="main-pane">
            <TopBar />
            {trouble && <HostBanner status={trouble} />}
            <Chat />
          </main>
        </>
      )}
      <WindowControls />
      <ToastList toasts={toasts} onDismiss={dismissToast} />
    </div>
  );
}

/** The window at work: it hears the main process, answers its keys, and reads what it shows. */
export function MainWindow() {
  useEffect(() => {
    const end = [followMainProcess(), installShortcuts()];
    const tellReady = () => api.menuRendererReady().catch(() => {});
    void useAppStore.getState().bootstrap().finally(tellReady);
    return () => {
      for (const stop of end) stop();
    };
  }, []);
  return (
    <CrashBoundary>
      <ChatWindow />
    </CrashBoundary>
  );
}
