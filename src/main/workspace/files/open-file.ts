import { randomUUID } from 'node:crypto';
import { copyFile, link, lstat, mkdir, realpath, rename, stat, symlink } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import process from 'node:process';
import { dialogOwner, openPath } from '#main/core';
import type { Dialogs, ShellWindow, SystemShell } from '#platform';
import { CodedError } from '#shared/errors';
import { legibleName } from '#shared/legible';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

/** Endings of files that systems run, or have another program run, when somebody opens them. */
const PROGRAMS = new Set(
  (
    'action app appimage appinstaller application appref-ms bash bat chm cmd com command cpl ' +
    'csh desktop diagcab dll dmg exe fileloc fish gadget hta img inetloc inf ins iso jar jnlp ' +
    'js jse ksh library-ms lnk mjs mpkg msc msi msix msp mst pif pkg pl prf ps1 ps1xml ps2 ' +
    'psc1 py pyc pyw pyz rb rdp reg run scf scpt scr sct settingcontent-ms sh shb shs ' +
    'terminal tool url vb vbe vbs vhd vhdx webloc wf workflow ws wsb wsc wsf wsh xla xlam xll ' +
    'zsh'
  ).split(' '),
);

async function isProgram(path: string): Promise<boolean> {
  const entry = await stat(path);
  const isCalledSo = PROGRAMS.has(extname(path).slice(1).toLowerCase());
  // The programs of macOS are folders.
  if (entry.isDirectory()) return isCalledSo && process.platform === 'darwin';
  return isCalledSo || (process.platform !== 'win32' && (entry.mode & 0o111) !== 0);
}

/** Whether what stands at the place of an alias is the file itself, by one way or the other. */
async function isSameFile(alias: string, target: string): Promise<boolean> {
  const entry = await lstat(alias);
  if (entry.isSymbolicLink()) return (await realpath(alias)) === target;
  return entry.isFile() && entry.size === (await stat(target)).size;
}

/**
 * Stored attachments have no ending, by which players know a film. Gives one a second name that has
 * it; where there can be no links, a copy.
 */
async function openableMp4Path(
  dataDir: string,
  target: string,
  mimeType: string | undefined,
): Promise<string> {
  const hash = basename(target).toLowerCase();
  if (!/^[\da-f]{64}$/.test(hash) || mimeType?.toLowerCase() !== 'video/mp4') return target;
  const attachments = await realpath(join(dataDir, 'attachments')).catch(() => undefined);
  if (dirname(target) !== attachments) return target;

  const folder = join(dataDir, 'openable-attachments');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  if ((await lstat(folder)).isSymbolicLink()) {
    throw new Error('attachment open directory is a symbolic link');
  }
  const alias = join(folder, `${hash}.mp4`);
  const isTaken = await lstat(alias).catch(() => undefined);
  if (isTaken) {
    if (await isSameFile(alias, target)) return alias;
    throw new Error('attachment open path is already occupied');
  }
  await symlink(target, alias, 'file')
    .catch(() => link(target, alias))
    .catch(async () => {
      const copy = join(folder, randomUUID());
      await copyFile(target, copy);
      await rename(copy, alias);
    });
  return alias;
}

export interface FileOpenerOptions {
  dialogs: Pick<Dialogs, 'messageBox'>;
  system: Pick<SystemShell, 'openPath'>;
  state: { mainWindow: ShellWindow | null; updaterLocale: string };
  dataDir: string;
  /** Folders are refused otherwise. */
  opensFolders?: boolean;
}

/** Opens files with the system's own programs. False when the user would rather not. */
export function createFileOpener(options: FileOpenerOptions) {
  const { dialogs, system, state, dataDir, opensFolders = false } = options;
  let isAsking = false;

  /** A project can come from anybody, and the agent can write links to what is in it. */
  async function mayRun(path: string): Promise<boolean> {
    if (isAsking) return false;
    isAsking = true;
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    try {
      const button = await dialogs.messageBox(
        {
          type: 'warning',
          message: text('files.runTitle', { name: legibleName(basename(path)) }),
          detail: text('files.runBody'),
          buttons: [text('common.cancel'), text('files.run')],
          defaultId: 0,
          cancelId: 0,
        },
        dialogOwner(state),
      );
      return button === 1;
    } finally {
      isAsking = false;
    }
  }

  return async (path: string, mimeType?: string): Promise<boolean> => {
    const entry = await stat(path);
    if (!entry.isFile() && !(opensFolders && entry.isDirectory())) {
      throw new CodedError('INVALID_ARGUMENT', 'not a file');
    }
    const target = await openableMp4Path(dataDir, path, mimeType);
    if (target === path && (await isProgram(path)) && !(await mayRun(path))) return false;
    await openPath(system, target);
    return true;
  };
}
