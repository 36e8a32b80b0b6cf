import { link, lstat, mkdtemp, rm, stat } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import type { SystemShell } from '#platform';
import { APP_ID, APP_NAME } from '#shared/app';
import { record } from '#shared/values';

export interface PortableShortcutOptions {
  platform: NodeJS.Platform;
  isPackaged: boolean;
  /** The portable build's own file; nothing in every other build. */
  executable: string | undefined;
  getDesktopPath(): string;
  writeShortcut: SystemShell['writeShortcut'];
  /** Told once when it did not work. */
  warn(): void;
}

const isMissing = (error: unknown) => record(error)?.code === 'ENOENT';

/**
 * Puts a shortcut to the portable build on the desktop of Windows. It is there whole or not at all,
 * and whatever has its name already stays as it is.
 */
export async function ensurePortableDesktopShortcut(
  options: PortableShortcutOptions,
): Promise<void> {
  const { platform, isPackaged, executable, getDesktopPath, writeShortcut, warn } = options;
  if (platform !== 'win32' || !isPackaged || !executable) return;

  async function create(target: string): Promise<void> {
    const isProgram = win32.isAbsolute(target) && win32.extname(target).toLowerCase() === '.exe';
    if (!isProgram || !(await stat(target)).isFile()) throw new Error('no program to link to');
    const desktop = getDesktopPath();
    const shortcut = join(desktop, `${APP_NAME}.lnk`);
    const isTaken = await lstat(shortcut).then(
      () => true,
      (error) => {
        if (isMissing(error)) return false;
        throw error;
      },
    );
    if (isTaken) return;

    const staging = await mkdtemp(join(desktop, '.tessary-shortcut-'));
    try {
      const prepared = join(staging, 'shortcut.lnk');
      const isWritten = writeShortcut(prepared, {
        target,
        workingFolder: win32.dirname(target),
        iconPath: target,
        iconIndex: 0,
        appUserModelId: APP_ID,
      });
      if (!isWritten) throw new Error('the shortcut could not be written');
      await link(prepared, shortcut).catch((error) => {
        if (record(error)?.code !== 'EEXIST') throw error;
      });
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  await create(executable).catch(warn);
}
