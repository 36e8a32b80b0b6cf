import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, rename, rm, rmdir } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import { record, trimmed } from '#shared/values';

/** What an installer keeps on disk. Its upkeep never fails: updates go on without it. */
export interface UpdateCache {
  /** For a release that is no longer on offer. */
  discardDownloadedInstaller(): Promise<void>;
  /** Takes over the content of the usual folder, after the user has named another one. */
  reclaimLegacyCache(): Promise<void>;
}

export interface UpdateCacheOptions {
  resourcesPath: string;
  home: string;
  env: NodeJS.ProcessEnv;
  platform: string;
  logger: Pick<Logger, 'app'>;
}

const DOWNLOAD_FOLDER = 'pending';
/** The installed version, from which a download only takes what has changed. */
const BASELINE_FILES = ['installer.exe', 'current.blockmap'];

/** The folder that the user wants instead of the system's own. */
export function resolveUpdateCacheOverride(env: NodeJS.ProcessEnv): string | undefined {
  const path = trimmed(env.WEXA_DESKTOP_UPDATE_CACHE_DIR);
  return path && isAbsolute(path) ? resolve(path) : undefined;
}

function defaultBasePath({ platform, env, home }: UpdateCacheOptions): string {
  if (platform === 'win32') return env.LOCALAPPDATA || join(home, 'AppData', 'Local');
  if (platform === 'darwin') return join(home, 'Library', 'Caches');
  return env.XDG_CACHE_HOME || join(home, '.cache');
}

const ignoring =
  (...codes: string[]) =>
  (error: NodeJS.ErrnoException) => {
    if (!codes.includes(error.code ?? '')) throw error;
  };

/** Leaves what is at the target already. The two may lie on different disks. */
async function move(from: string, to: string): Promise<void> {
  if (!existsSync(from) || existsSync(to)) return;
  try {
    await rename(from, to);
  } catch (error) {
    ignoring('EXDEV')(error as NodeJS.ErrnoException);
    await cp(from, to, { recursive: true, force: false, errorOnExist: true });
    await rm(from, { recursive: true });
  }
}

async function adopt(folder: string, former: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  for (const name of [...BASELINE_FILES, DOWNLOAD_FOLDER]) {
    await move(join(former, name), join(folder, name));
  }
  await rmdir(former).catch(ignoring('ENOTEMPTY', 'EEXIST', 'ENOENT'));
}

/** Only on Windows can the folder be another than the usual one. */
export function createUpdateCache(options: UpdateCacheOptions): UpdateCache {
  const { platform, env, resourcesPath } = options;
  const log = (level: 'info' | 'warn', message: string, data: object) =>
    options.logger.app('updater', level, message, { data });
  const usual = resolve(defaultBasePath(options));
  const base = (platform === 'win32' && resolveUpdateCacheOverride(env)) || usual;
  const isMoved = base.toLowerCase() !== usual.toLowerCase();

  /** The application's folder in a cache, by the name that the build was given. */
  async function folderIn(basePath: string): Promise<string | undefined> {
    try {
      const text = await readFile(join(resourcesPath, 'app-update.yml'), 'utf8');
      const { parse } = await import('yaml');
      const feed = record(parse(text));
      const name = trimmed(feed?.updaterCacheDirName);
      const isPlain = name && /^[\w@.-]+$/.test(name) && name !== '.' && !name.includes('..');
      return isPlain ? join(basePath, name) : undefined;
    } catch (error) {
      log('warn', 'update feed configuration unavailable', { detail: messageOf(error) });
      return undefined;
    }
  }

  return {
    async discardDownloadedInstaller() {
      const folder = await folderIn(base);
      if (!folder) return;
      await rm(join(folder, DOWNLOAD_FOLDER), { recursive: true, force: true }).catch((error) =>
        log('warn', 'failed to discard the downloaded update', { detail: messageOf(error) }),
      );
    },

    async reclaimLegacyCache() {
      const folder = isMoved && (await folderIn(base));
      const former = folder && (await folderIn(usual));
      if (!folder || !former) return;
      try {
        await adopt(folder, former);
        log('info', 'adopted the relocated update cache', { cacheDir: folder });
      } catch (error) {
        const detail = messageOf(error);
        log('warn', 'failed to adopt the relocated update cache', { detail });
      }
    },
  };
}
