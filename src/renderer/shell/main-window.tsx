import './main-window.css';
import { useEffect, useState } from 'react';
import {
  installShortcuts,
  runMenuCommand,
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
  ImagePreviewHost,
  joinClassNames,
  MaximizeIcon,
  MinimizeIcon,
  Spinner,
  ToastList,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { ConversationTopBar } from '#renderer/transcript';
import type { HostStatus } from '#shared/ipc';
import { hasStarted } from './back-ends.ts';
import { ChatSurface } from './chat-surface.tsx';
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

function useTroubleText({ fatal, message, schema }: Partial<HostStatus> = {}): string {
  const { t } = useTranslator();
  if (!fatal) return t('status.restarting');
  if (message === 'GLIBC_UNSUPPORTED') return t('status.unsupportedGlibc');
  if (message === 'DB_SCHEMA_TOO_NEW') {
    const { found = '?', supported = '?' } = schema ?? {};
    return t('status.dbSchemaTooNew', { found, supported });
  }
  return t('status.fatal');
}

/** Of several troubles the one behind the others: without host-core nothing works. */
const useTrouble = () =>
  useWindowState(
    ({ troubles }) => troubles.find(({ component }) => component === 'host') ?? troubles[0],
  );

/** Says that the back ends are not there, or can't store anything, for as long as that lasts. */
function HostBanner() {
  const { t } = useTranslator();
  const trouble = useTrouble();
  const canStore = useWindowState((state) => state.canStore);
  const text = useTroubleText(trouble);
  if (!trouble && canStore) return null;
  const isFatal = !canStore || trouble?.fatal;
  return (
    <div className={joinClassNames('host-banner', isFatal && 'fatal')} role="status">
      {!isFatal && <Spinner size={14} />}
      <span>{canStore ? text : t('status.unstored')}</span>
      {isFatal && (
        <Button size="sm" onClick={() => runMenuCommand('openLogs')}>
          {t('status.openLogs')}
        </Button>
      )}
    </div>
  );
}

/** Nothing could be read at the start: what is on disk is safe, and there is a way on. */
function StartFailure() {
  const { t } = useTranslator();
  const error = useAppStore((state) => state.error);
  const trouble = useTrouble();
  const damage = trouble?.damage;
  /** With this build, or on this system, no further attempt helps. */
  const isFinal = ['DB_SCHEMA_TOO_NEW', 'GLIBC_UNSUPPORTED'].includes(trouble?.message ?? '');
  const reason = useTroubleText(trouble);
  const body = isFinal ? reason : t('startup.stalledBody');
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
      <p>{damage ? t('startup.damagedBody', damage) : body}</p>
      {error && !damage && !isFinal && <pre>{error}</pre>}
      <div className="start-actions">
        <Button onClick={() => runMenuCommand('openLogs')}>{t('status.openLogs')}</Button>
        {!isFinal && (
          <Button variant="primary" busy={isBusy} onClick={retry}>
            {damage ? t('startup.renewStore') : t('search.retry')}
          </Button>
        )}
      </div>
    </div>
  );
}

/** The window as the store has it. */
export function ChatWindow() {
  const { t } = useTranslator();
  const ready = useAppStore((state) => state.ready);
  const isStarted = useAppStore(hasStarted);
  const isCollapsed = useWindowState((state) => state.sidebarCollapsed);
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
      {ready && !isStarted && <StartFailure />}
      {ready && isStarted && (
        <>
          {!isCollapsed && <Sidebar />}
          <main className="main-pane">
            <ConversationTopBar
              sidebarCollapsed={isCollapsed}
              workPanelOpen={false}
              onToggleSidebar={toggleSidebar}
              onNewTask={() => runMenuCommand('newTask')}
              onOpenSearch={() => runMenuCommand('openSearch')}
            />
            <HostBanner />
            <ChatSurface />
          </main>
        </>
      )}
      <WindowControls />
      <ImagePreviewHost />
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
