import process from 'node:process';
import type { Ends, MainWindowState, ShutdownState } from '#main/core';
import type { Logger } from '#main/log';
import type { Application } from '#platform';
import { messageOf } from '#shared/errors';

export interface ShutdownOptions {
  application: Pick<Application, 'quit' | 'onQuitRequested' | 'onSessionEnd'>;
  state: ShutdownState & Pick<MainWindowState, 'mainWindow'>;
  /** A process without the lock started nothing, so it has nothing to end. */
  hasSingleInstanceLock: boolean;
  env: NodeJS.ProcessEnv;
  logger: Pick<Logger, 'app'>;
  confirmQuitDialog(): Promise<boolean>;
  /** Brings an open question in front of the user. */
  showQuestions(): void;
  restoreMainWindow(): void;
  ends: Pick<Ends, 'run'>;
}

const AUTOMATIONS = [
  'TESSARY_TERMINAL_ROAD',
  'WEXA_DESKTOP_BOOT_PROBE',
  'WEXA_DESKTOP_SUPERVISION_PROBE',
  'WEXA_DESKTOP_PLAN_UI_PROBE',
  'WEXA_DESKTOP_CAPTURE',
];

/** The end of the last window is the end of the application, except where it lives on in the tray. */
export function quitWithLastWindow(
  application: Pick<Application, 'quit' | 'onAllWindowsClosed'>,
  state: Pick<ShutdownState, 'closeBehavior' | 'tray'> &
    Pick<MainWindowState, 'windowCreationPromise'>,
  platform: string = process.platform,
): void {
  application.onAllWindowsClosed(async () => {
    // A window that replaces the closed one is opened in the same moment, so wait for it.
    await Promise.resolve();
    const staysInTray = state.closeBehavior === 'tray' && state.tray !== null;
    const staysOpen = state.windowCreationPromise !== null;
    if (platform !== 'darwin' && !staysInTray && !staysOpen) application.quit();
  });
}

/**
 * Turns every wish to quit into one question, one orderly end, and one quit that passes. Answers how
 * to quit without the question.
 */
export function registerShutdownHandlers(options: ShutdownOptions): () => void {
  const { application, state, env, logger } = options;

  /** The user has nothing left to go on with, nor to quit with. */
  const isStranded = () => !state.mainWindow && !state.tray;

  async function ask(): Promise<void> {
    // A second request while the question is open must not count as its answer.
    if (state.quitQuestionOpen) return options.showQuestions();
    state.quitQuestionOpen = true;
    try {
      state.quitConfirmed = await options.confirmQuitDialog();
    } catch (error) {
      // A question that can't be put keeps nobody.
      logger.app('lifecycle', 'error', 'quit question failed', { data: messageOf(error) });
      state.quitConfirmed = true;
    } finally {
      state.quitQuestionOpen = false;
    }
    if (state.quitConfirmed) application.quit();
    else if (isStranded()) options.restoreMainWindow();
  }

  async function shutDown(): Promise<void> {
    await options.ends.run();
    state.shutdownComplete = true;
    application.quit();
  }

  application.onQuitRequested((request) => {
    if (!options.hasSingleInstanceLock || state.shutdownComplete) return;
    request.refuse();
    if (state.shutdownPromise) return;
    const needsNoQuestion = state.quitConfirmed || AUTOMATIONS.some((probe) => env[probe] === '1');
    if (!needsNoQuestion) {
      void ask();
      return;
    }
    state.quitting = true;
    logger.app('lifecycle', 'info', 'app shutdown');
    state.shutdownPromise = shutDown();
  });

  function quitNow(): void {
    state.isCutOff ||= !state.quitting;
    state.quitConfirmed = true;
    application.quit();
  }
  application.onSessionEnd(quitNow);
  return quitNow;
}
