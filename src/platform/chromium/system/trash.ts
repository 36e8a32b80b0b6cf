import { lstat, mkdir, open, realpath, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, parse, relative } from 'node:path';

/** A trash folder as the desktops of Linux share it. */
interface Trash {
  path: string;
  /** The drive that it serves; it notes where files came from relative to that. */
  drive?: string;
}

const STICKY = 0o1000;

async function driveOf(path: string, device: number): Promise<string> {
  let drive = dirname(path);
  while (drive !== parse(drive).root && (await lstat(dirname(drive))).dev === device) {
    drive = dirname(drive);
  }
  return drive;
}

/** Things are moved, never copied: each drive has a trash of its own beside the one at home. */
async function trashFor(path: string): Promise<Trash> {
  const device = (await lstat(path)).dev;
  const home = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'Trash');
  await mkdir(home, { recursive: true, mode: 0o700 });
  if ((await lstat(home)).dev === device) return { path: home };

  const drive = await driveOf(path, device);
  const user = String(process.getuid?.() ?? 0);
  const common = await lstat(join(drive, '.Trash')).catch(() => undefined);
  return common?.isDirectory() && (common.mode & STICKY) !== 0
    ? { path: join(drive, '.Trash', user), drive }
    : { path: join(drive, `.Trash-${user}`), drive };
}

/** Takes a free name in the trash by writing down where the file came from. */
async function claimName(trash: Trash, path: string): Promise<{ target: string; note: string }> {
  const origin = trash.drive === undefined ? path : relative(trash.drive, path);
  const encoded = origin.split('/').map(encodeURIComponent).join('/');
  const now = new Date();
  const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000);
  const date = local.toISOString().slice(0, 19);
  const text = `[Trash Info]\nPath=${encoded}\nDeletionDate=${date}\n`;

  const { name, ext } = parse(basename(path));
  for (let copy = 1; ; copy++) {
    const free = copy === 1 ? name + ext : `${name}.${copy}${ext}`;
    const target = join(trash.path, 'files', free);
    const note = join(trash.path, 'info', `${free}.trashinfo`);
    if (await lstat(target).catch(() => undefined)) continue;
    try {
      const file = await open(note, 'wx', 0o600);
      await file.writeFile(text).finally(() => file.close());
      return { target, note };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

/** Linux: moves a file or folder to the user's trash, from where the file manager restores it. */
export async function moveToTrash(given: string): Promise<void> {
  // The folder may be reached over links; a link itself is what goes to the trash.
  const path = join(await realpath(dirname(given)), basename(given));
  const trash = await trashFor(path);
  for (const part of ['files', 'info']) {
    await mkdir(join(trash.path, part), { recursive: true, mode: 0o700 });
  }
  const { target, note } = await claimName(trash, path);
  try {
    await rename(path, target);
  } catch (error) {
    await rm(note, { force: true });
    throw error;
  }
}
