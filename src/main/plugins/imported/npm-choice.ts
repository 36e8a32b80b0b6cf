import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { dialogOwner, type MainWindowState, replaceFile } from '#main/core';
import type { NpmTool } from '#main/mcp';
import type { Dialogs } from '#platform';
import { messageOf } from '#shared/errors';
import type { Texts } from '#shared/texts';
import { record } from '#shared/values';
import { prepareNpmExecutable } from './npm.ts';

export interface NpmChoiceOptions {
  dataDir: string;
  dialogs: Pick<Dialogs, 'messageBox' | 'open'>;
  state: Pick<MainWindowState, 'mainWindow'>;
  texts(): Texts;
  prepare?: typeof prepareNpmExecutable;
}

/**
 * Finds npm, and has the user choose one where none runs. The choice is remembered. What comes of it
 * fails when they leave it.
 */
export function createNpmChoice(options: NpmChoiceOptions) {
  const { dataDir, dialogs, state, texts, prepare = prepareNpmExecutable } = options;
  const file = join(dataDir, 'npm-path.json');

  async function readNpmPath(): Promise<string | undefined> {
    const text = await readFile(file, 'utf8').catch(() => '{}');
    try {
      const path = record(JSON.parse(text))?.npmPath;
      return typeof path === 'string' && isAbsolute(path) && !path.includes('\0')
        ? path
        : undefined;
    } catch {
      return undefined;
    }
  }

  const writeNpmPath = (npmPath: string) => replaceFile(file, JSON.stringify({ npmPath }), 0o600);

  return async (): Promise<NpmTool> => {
    const { text } = texts();
    const known = await readNpmPath();
    let problem: unknown;
    for (const path of known ? [known, undefined] : [undefined]) {
      try {
        return await prepare(path);
      } catch (error) {
        problem ??= error;
      }
    }
    for (let chosen = known; ; ) {
      const body = text(chosen ? 'plugins.npmInvalidBody' : 'plugins.npmMissingBody');
      const title = text(chosen ? 'plugins.npmInvalidTitle' : 'plugins.npmMissingTitle');
      const button = await dialogs.messageBox(
        {
          type: 'warning',
          title,
          message: title,
          detail: `${body}\n\n${messageOf(problem)}`,
          buttons: [text('common.cancel'), text('plugins.npmChoose')],
          defaultId: 1,
          cancelId: 0,
        },
        dialogOwner(state),
      );
      if (button !== 1) throw problem;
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
      const [path] = paths;
      if (!path) throw problem;
      chosen = path;
      let npm: NpmTool;
      try {
        npm = await prepare(path);
      } catch (error) {
        problem = error;
        continue;
      }
      try {
        await writeNpmPath(path);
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
