/*
 * Gets hold of an npm that runs, and remembers the one that the user chose. The path saved in the
 * data folder is tried first, then the search without a path, and only when both fail do dialogs
 * appear. These repeat until a choice passes the check or the user cancels, and a choice is saved
 * only after it has passed. Failures to read or save the path never keep a working npm from being
 * used.
 */
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { dialogOwner, type MainWindowState } from '#main/core';
import type { NpmTool } from '#main/mcp';
import { replaceFile } from '#node/files';
import type { Dialogs } from '#platform';
import { messageOf } from '#shared/errors';
import type { Texts } from '#shared/texts';
import { record } from '#shared/values';
import { prepareNpmExecutable } from './npm.ts';

export interface NpmChoiceOptions {
  dataDir: string;
  dialogs: Pick<Dialogs, 'messageBox' | 'open'>;
  state: Pick<MainWindowState, 'mainWindow'>;
  /**
   * Called anew for each dialog, so a change of language counts at once.
   */
  texts(): Texts;
  prepare?: typeof prepareNpmExecutable;
}

/** Finds npm, and has the user choose one where none runs. Fails when they choose none either. */
export function createNpmChoice(options: NpmChoiceOptions) {
  const { dataDir, dialogs, state, texts, prepare = prepareNpmExecutable } = options;
  const file = join(dataDir, 'npm-path.json');

  // A missing file, broken JSON and an unfit path all count as no choice. A relative path would
  // depend on the working folder, and Node.js rejects paths with a null character.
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

  /** Tells the user when the choice counts for this time only. */
  async function writeNpmPath(npmPath: string): Promise<void> {
    try {
      // Only the user's own account may read or write the file.
      await replaceFile(file, JSON.stringify({ npmPath }), 0o600);
    } catch {
      const { text } = texts();
      const title = text('plugins.npmSaveFailedTitle');
      const message = text('plugins.npmSaveFailedBody');
      const buttons = [text('common.close')];
      await dialogs.messageBox({ type: 'warning', title, message, buttons }, dialogOwner(state));
    }
  }

  /** Says what is wrong with the npm of before, or that there is none, and lets the user choose one. */
  async function pickNpm(
    former: string | undefined,
    problem: unknown,
  ): Promise<string | undefined> {
    const { text } = texts();
    const body = text(former ? 'plugins.npmInvalidBody' : 'plugins.npmMissingBody');
    const title = text(former ? 'plugins.npmInvalidTitle' : 'plugins.npmMissingTitle');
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
    // Closing the dialog counts as button 0, like Cancel.
    if (button !== 1) return undefined;
    const { paths } = await dialogs.open(
      {
        title: text('plugins.npmPickerTitle'),
        choose: 'file',
        defaultPath: former ? dirname(former) : homedir(),
        showHidden: true,
        // The Node.js that belongs to it lies beside the link.
        keepLinks: true,
      },
      dialogOwner(state),
    );
    // Undefined when the picker was closed without a file, which the caller takes as a cancel.
    return paths[0];
  }

  return async (): Promise<NpmTool> => {
    const known = await readNpmPath();
    let problem: unknown;
    // Undefined stands for the search on PATH. When that search succeeds, the saved path stays in
    // its file and is tried first again next time.
    for (const path of known ? [known, undefined] : [undefined]) {
      try {
        return await prepare(path);
      } catch (error) {
        // Keeps the first error: with a saved path, the dialog speaks of that npm, so its own
        // failure must be shown and not that of the search.
        problem ??= error;
      }
    }
    let chosen = known;
    for (;;) {
      chosen = await pickNpm(chosen, problem);
      // Cancelling fails with the latest reason why no npm could be used.
      if (!chosen) throw problem;
      try {
        const npm = await prepare(chosen);
        await writeNpmPath(chosen);
        return npm;
      } catch (error) {
        // From here on the dialog is about the file just picked: its error is shown, and the
        // picker opens in its folder.
        problem = error;
      }
    }
  };
}
