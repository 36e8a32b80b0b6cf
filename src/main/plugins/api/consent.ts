import { dirname } from 'node:path';
import type { AppearanceState, MainWindowState } from '#main/core';
import type { Dialogs, MessageBoxOptions } from '#platform';
import { legible, legibleName } from '#shared/legible';
import { resolveLocale } from '#shared/locales';
import type { PluginFsMode } from '#shared/plugins';
import type { Texts } from '#shared/texts';
import { textsIn } from '#shared/translations';
import type { HostCall } from './handler.ts';

/** Whose call waits for the answer. */
type Asker = Pick<HostCall, 'run' | 'signal'>;

export interface FileQuestion {
  mode: PluginFsMode;
  /** Absolute, and free of links. */
  path: string;
  /** The manifest does not cover the file, or the plugin deletes as only a loop gone wrong would. */
  reason: 'scope' | 'rate';
}

/** "remembered" is a "session" from before: nobody was asked. */
export type FileAnswer = 'deny' | 'once' | 'session' | 'remembered';

export interface DesktopQuestion {
  /** The name of the operation, and what it does. */
  operation: string;
  description: string;
  args: readonly unknown[];
}

/** Asks the user what no manifest can allow. */
export interface PluginConsent {
  confirmFile(asker: Asker, question: FileQuestion): Promise<FileAnswer>;
  confirmDesktopControl(asker: Asker, question: DesktopQuestion): Promise<boolean>;
}

export interface ConsentOptions {
  dialogs: Pick<Dialogs, 'messageBox'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<AppearanceState, 'updaterLocale'>;
  now?: () => number;
}

/** Deletions in a minute, after which the user is asked. */
export const MAX_DELETIONS = 50;

/** After so many refusals in a row, a plugin is refused without a question for a while. */
const MOST_REFUSALS = 3;
const SILENCE_MS = 10 * 60_000;

/** Nobody reads more, and what is not shown could be what matters. */
const LONGEST_ARGUMENTS = 20_000;

function argumentsText(args: readonly unknown[]): string {
  if (args.length === 0) return '';
  try {
    return legible(JSON.stringify(args));
  } catch {
    return legible(String(args));
  }
}

/**
 * One question at a time, whoever asks. "Allow until quit" counts for one way of access to the files
 * of one folder, also for later runs of the plugin.
 */
export function createConsent({ dialogs, state, now = Date.now }: ConsentOptions): PluginConsent {
  const allowed = new Set<string>();
  const refusals = new Map<string, { count: number; last: number }>();
  let line: Promise<unknown> = Promise.resolve();

  function isSilenced(pluginId: string): boolean {
    const { count = 0, last = 0 } = refusals.get(pluginId) ?? {};
    return count >= MOST_REFUSALS && now() - last < SILENCE_MS;
  }

  /** Answers the number of the button. The first one refuses, as closing the question does. */
  async function ask(
    { run: { id }, signal }: Asker,
    write: (text: Texts['text']) => Pick<MessageBoxOptions, 'message' | 'detail' | 'buttons'>,
  ): Promise<number> {
    if (signal.aborted || isSilenced(id)) return 0;
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    const window = state.mainWindow;
    const button = await dialogs.messageBox(
      { type: 'warning', defaultId: 0, cancelId: 0, ...write(text) },
      window && !window.isDestroyed ? window : undefined,
    );
    if (button > 0) refusals.delete(id);
    else {
      const before = refusals.get(id)?.count ?? 0;
      refusals.set(id, { count: before >= MOST_REFUSALS ? 1 : before + 1, last: now() });
    }
    return button;
  }

  function inTurn<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    const answer = line.then(question);
    line = answer.catch(() => {});
    return answer;
  }

  return {
    confirmFile(asker, { mode, path, reason }) {
      const { id, manifest } = asker.run;
      const isRate = reason === 'rate';
      const key = JSON.stringify([id, mode, dirname(path)]);
      const isRemembered = () => !isRate && allowed.has(key);
      if (isRemembered()) return Promise.resolve('remembered');

      return inTurn(async () => {
        // The question before may have been about the same folder.
        if (isRemembered()) return 'remembered';
        const button = await ask(asker, (text) => {
          const shown = { path: legibleName(path), limit: MAX_DELETIONS };
          const [deny, once] = [text('pluginFsConsent.deny'), text('pluginFsConsent.allowOnce')];
          return {
            message: text(`pluginFsConsent.${isRate ? 'rate' : mode}`, {
              name: legibleName(manifest.name),
            }),
            detail: text(`pluginFsConsent.${isRate ? 'rateDetail' : 'detail'}`, shown),
            buttons: isRate ? [deny, once] : [deny, once, text('pluginFsConsent.allowSession')],
          };
        });
        if (button === 2) allowed.add(key);
        return (['deny', 'once', 'session'] as const)[button] ?? 'deny';
      });
    },

    async confirmDesktopControl(asker, { operation, description, args }) {
      const shownArguments = argumentsText(args);
      if (shownArguments.length > LONGEST_ARGUMENTS) return false;
      const button = await inTurn(() =>
        ask(asker, (text) => ({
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
