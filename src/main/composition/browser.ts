import { type BrowserHost, createBrowserHost } from '#main/browser';
import type { Contributions } from '#main/contributions';
import type { Backends, MainEvents, MainProcessState, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import { BROWSER_PARTITION } from '#main/network';
import { type DockedPlace, leavesKeyboard, windowKeys } from '#main/plugins';
import { createFileOpener } from '#main/workspace';
import { scratchFolder } from '#node/files';
import type { Shell } from '#platform';
import { CodedError, messageOf } from '#shared/errors';
import { legibleName } from '#shared/legible';
import { resolveLocale } from '#shared/locales';
import { isAllowedHttpUrl } from '#shared/network';
import type { Texts } from '#shared/texts';
import { textsIn } from '#shared/translations';
import { record } from '#shared/values';

export interface BrowserCompositionOptions {
  shell: Pick<Shell, 'windows' | 'sessions' | 'system' | 'dialogs'>;
  events: Pick<MainEvents, 'mainWindow' | 'browser' | 'sessions'>;
  state: Pick<
    MainProcessState,
    'keybindings' | 'pluginKeybindings' | 'updaterLocale' | 'mainWindow'
  >;
  dock: DockedPlace;
  contributions: Contributions;
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  dataDir: string;
  sendToRenderer: SendToRenderer;
  safeOpenExternal(url: string): Promise<void>;
  projectOfSession(sessionId: string): Promise<string | undefined>;
  currentWorkspacePath(): string | null;
}

/** The built-in browser, and where its pages' links lead. */
export function composeBrowser(options: BrowserCompositionOptions): BrowserHost {
  const { shell, state, dataDir, backends, sendToRenderer, safeOpenExternal } = options;
  const { dialogs, system } = shell;

  /** The browser's frame and pages have no place to say something; the window has. */
  const say = (...words: Parameters<Texts['text']>) => {
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    sendToRenderer('toast', { message: text(...words) });
  };
  function tellNotOpened(error: unknown): never {
    if (error instanceof CodedError && error.errorCode === 'OPEN_FAILED') {
      say('errors.OPEN_FAILED', { place: String(record(error.data)?.place) });
    }
    throw error;
  }
  shell.windows.onSaved((path) => say('chat.fileSaved', { path: legibleName(path) }));

  async function openLink(url: string, sessionId: string | undefined): Promise<void> {
    const settings = await backends
      .getHost()
      ?.call('settings.get')
      .catch(() => undefined);
    const isOwn = isAllowedHttpUrl(url) && settings?.linkOpenTarget !== 'external';
    if (isOwn && sessionId) await host.open(sessionId, url);
    else await safeOpenExternal(url);
  }

  const session = shell.sessions.of(BROWSER_PARTITION);
  session.setDownloadHandler((_url, isPressed) => isPressed);
  const host = createBrowserHost({
    ...options,
    windows: shell.windows,
    session,
    openExternal: safeOpenExternal,
    openFile: createFileOpener({ dialogs, system, state, dataDir, opensFolders: true }),
    windowKeys: () => windowKeys(state),
    leavesKeyboard: (key) => leavesKeyboard(key, state),
    getScratchDir: (sessionId) => scratchFolder(dataDir, sessionId),
    async getFileRoot(sessionId) {
      const project = sessionId && (await options.projectOfSession(sessionId));
      return project || options.currentWorkspacePath() || undefined;
    },
    openTab: (sessionId, url) => sendToRenderer('browserPreview', { sessionId, url }),
    onOpenUrl: (url, sessionId) =>
      void openLink(url, sessionId)
        .catch(tellNotOpened)
        .catch((error) =>
          options.logger.app('plugin', 'warn', 'browser.link.open.failed', {
            data: messageOf(error),
          }),
        ),
  });
  // Agents and plugins delete sessions, too, of which the window closes no pages.
  options.events.sessions.event(({ reason, sessionId }) => {
    if (reason === 'delete' && sessionId) host.close(sessionId);
  });
  return { ...host, openExternal: (tab) => host.openExternal(tab).catch(tellNotOpened) };
}
