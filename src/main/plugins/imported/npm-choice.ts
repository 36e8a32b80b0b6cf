import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { dialogOwner, type MainWindowState, replaceFile } from '#main/core';
import { findNpm, type Npm } from '#main/mcp';
import type { Dialogs } from '#platform';
import type { Texts } from '#shared/texts';
import { record } from '#shared/values';

export interface NpmChoiceOptions {
  dataDir: string;
  dialogs: Pick<Dialogs, 'messageBox' | 'open'>;
  state: Pick<MainWindowState, 'mainWindow'>;
  texts(): Texts;
  /** Without a path, looks where it usually is. */
  find?: typeof findNpm;
}

/** Finds npm, and has the user choose one where there is none. The choice is remembered. */
export function createNpmChoice(options: NpmChoiceOptions) {
  const { dataDir, dialogs, state, texts, find = findNpm } = options;
  const file = join(dataDir, 'npm-path.json');

  async function remembered(): Promise<string | undefined> {
    const text = await readFile(file, 'utf8').catch(() => '{}');
    try {
      const path = record(JSON.parse(text))?.npmPath;
      return typeof path === 'string' && isAbsolute(path) ? path : undefined;
    } catch {
      return undefined;
    }
  }

  return async (): Promise<Npm | undefined> => {
    const { text } = texts();
    const known = await remembered();
    const found = (known && (await find(known))) || (await find());
    if (found) return found;
    for (let chosen = known; ; ) {
      const title = text(chosen ? 'plugins.npmInvalidTitle' : 'plugins.npmMissingTitle');
      const button = await dialogs.messageBox(
        {
          type: 'warning',
          title,
          message: title,
          detail: text(chosen ? 'plugins.npmInvalidBody' : 'plugins.npmMissingBody'),
          buttons: [text('common.cancel'), text('plugins.npmChoose')],
          defaultId: 1,
          cancelId: 0,
        },
        dialogOwner(state),
      );
      if (button !== 1) return undefined;
      const { paths } = await dialogs.open(
        {
          title: text('plugins.npmPickerTitle'),
          choose: 'file',
          defaultPath: chosen ? dirname(chosen) : homedir(),
          showHidden: true,
          // The Node.js that belongs to it lies beside the link.
          keepLinks: true,
        },
        dialogOwner(state),
      );
      [chosen] = paths;
      if (!chosen) return undefined;
      const npm = await find(chosen);
      if (!npm) continue;
      try {
        await replaceFile(file, JSON.stringify({ npmPath: chosen }), 0o600);
      } catch {
        const message = text('plugins.npmSaveFailedBody');
        const buttons = [text('common.close')];
        await dialogs.messageBox(
          { type: 'warning', title: text('plugins.npmSaveFailedTitle'), message, buttons },
          dialogOwner(state),
        );
      }
      return npm;
    }
  };
}
