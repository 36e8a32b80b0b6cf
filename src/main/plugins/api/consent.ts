import { dirname } from 'node:path';
import {
  type ApplicationAppearanceState,
  createInOrder,
  dialogOwner,
  type MainWindowState,
} from '#main/core';
import type { Dialogs, MessageBoxOptions, ShellWindow } from '#platform';
import { legible, legibleName } from '#shared/legible';
import { resolveLocale } from '#shared/locales';
import type { PluginFsMode } from '#shared/plugins';
import type { Texts } from '#shared/texts';
import { textsIn } from '#shared/translations';
import type { HostCall } from './handler.ts';

/** The call that waits for the answer. */
type Asker = Pick<HostCall, 'run' | 'signal'>;

export interface FsConsentRequest {
  mode: PluginFsMode;
  /** Absolute, and free of links. */
  path: string;
  /** The manifest does not cover the file, or the plugin deletes as only a loop gone wrong would. */
  reason: 'scope' | 'rate';
}

/** "remembered" is a "session" from before: nobody was asked. */
export type FileAnswer = 'deny' | 'once' | 'session' | 'remembered';

export interface DesktopConsentRequest {
  /** The name of the operation, and what it does. */
  operation: string;
  description: string;
  args: readonly unknown[];
}

/** Asks the user what no manifest can allow. */
export interface PluginConsent {
  confirmFsAccess(asker: Asker, question: FsConsentRequest): Promise<FileAnswer>;
  /** Lets the user choose a folder for the plugin; nothing when they would rather not. */
  pickDirectory(asker: Asker): Promise<string | undefined>;
  confirmDesktopControl(asker: Asker, question: DesktopConsentRequest): Promise<boolean>;
}

export interface ConsentOptions {
  dialogs: Pick<Dialogs, 'messageBox' | 'open'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
  now?: () => number;
}

/** Deletions in a minute, after which the user is asked. */
export const MAX_DELETES_PER_WINDOW = 50;

/** After so many refusals in a row, a plugin is refused without a question for a while. */
const MAX_REFUSALS = 3;
const SILENCE_MS = 10 * 60_000;

/**
 * Longest arguments in a question. Longer ones are refused: the hidden part could be what matters.
 */
const MAX_ARGUMENTS_LENGTH = 20_000;

const argumentsText = (args: readonly unknown[]) =>
  args.length === 0 ? '' : legible(JSON.stringify(args));

/**
 * One question at a time, whoever asks. "Allow until quit" counts for one way of access to the files
 * of one folder, also for later runs of the plugin.
 */
export function createConsent({ dialogs, state, now = Date.now }: ConsentOptions): PluginConsent {
  const allowed = new Set<string>();
  const refusals = new Map<string, { count: number; last: number }>();
  const inOrder = createInOrder<'question'>();

  function isSilenced(pluginId: string): boolean {
    const { count = 0, last = 0 } = refusals.get(pluginId) ?? {};
    return count >= MAX_REFUSALS && now() - last < SILENCE_MS;
  }

  function countAnswer(pluginId: string, isRefused: boolean): void {
    if (!isRefused) return void refusals.delete(pluginId);
    const before = refusals.get(pluginId)?.count ?? 0;
    refusals.set(pluginId, { count: before >= MAX_REFUSALS ? 1 : before + 1, last: now() });
  }

  /** Shows a dialog. Answers nothing when the user refuses, or is not to be asked again. */
  async function ask<Answer>(
    { run: { id }, signal }: Asker,
    show: (text: Texts['text'], owner?: ShellWindow) => Promise<Answer | undefined>,
  ): Promise<Answer | undefined> {
    if (signal.aborted || isSilenced(id)) return undefined;
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    const answer = await show(text, dialogOwner(state));
    countAnswer(id, answer === undefined);
    return answer;
  }

  /**
   * Asks by buttons, the first of which refuses, as closing the question does. Answers the number of
   * another one.
   */
  const askToAllow = (
    asker: Asker,
    write: (text: Texts['text']) => Pick<MessageBoxOptions, 'message' | 'detail' | 'buttons'>,
  ) =>
    ask(asker, async (text, owner) => {
      const options = { type: 'warning', defaultId: 0, cancelId: 0, ...write(text) } as const;
      const button = await dialogs.messageBox(options, owner);
      return button > 0 ? button : undefined;
    });

  const inTurn = <Answer>(question: () => Promise<Answer>) => inOrder('question', question);

  return {
    confirmFsAccess(asker, { mode, path, reason }) {
      const { id, manifest } = asker.run;
      const isRate = reason === 'rate';
      const key = JSON.stringify([id, mode, dirname(path)]);
      const isRemembered = () => !isRate && allowed.has(key);
      if (isRemembered()) return Promise.resolve('remembered');

      return inTurn(async () => {
        // The question before may have been about the same folder.
        if (isRemembered()) return 'remembered';
        const button = await askToAllow(asker, (text) => {
          const shown = { path: legibleName(path), limit: MAX_DELETES_PER_WINDOW };
          const [deny, once] = [text('pluginFsConsent.deny'), text('pluginFsConsent.allowOnce')];
          return {
            message: text(`pluginFsConsent.${isRate ? 'rate' : mode}`, {
              name: legibleName(manifest.name),
            }),
            detail: isRate
              ? text('pluginFsConsent.rateDetail', shown)
              : `${text('pluginFsConsent.detail', shown)}\n\n${text('pluginFsConsent.wholeFolder')}`,
            buttons: isRate ? [deny, once] : [deny, once, text('pluginFsConsent.allowSession')],
          };
        });
        if (button === 2) allowed.add(key);
        return (['deny', 'once', 'session'] as const)[button ?? 0] ?? 'deny';
      });
    },

    pickDirectory: (asker) =>
      inTurn(() =>
        ask(asker, async (text, owner) => {
          const name = legibleName(asker.run.manifest.name);
          const title = text('pluginFsConsent.chooseFolder', { name });
          const { paths } = await dialogs.open(
            { title, choose: 'folder', createFolder: true },
            owner,
          );
          return paths[0];
        }),
      ),

    async confirmDesktopControl(asker, { operation, description, args }) {
      const shownArguments = argumentsText(args);
      if (shownArguments.length > MAX_ARGUMENTS_LENGTH) return false;
      const button = await inTurn(() =>
        askToAllow(asker, (text) => ({
          message: text('pluginDesktopConsent.message', {
            name: legibleName(asker.run.manifest.name),
            operation,
          }),
          // The arguments can be long, so they come last.
          detail: [
            `${operation}: ${description}`,
            text('pluginDesktopConsent.detail'),
            ...(shownArguments
              ? [text('pluginDesktopConsent.arguments', { args: shownArguments })]
              : []),
          ].join('\n\n'),
          buttons: [text('pluginDesktopConsent.deny'), text('pluginDesktopConsent.allowOnce')],
        })),
      );
      return button === 1;
    },
  };
}
