/*
 * Keeps, for each run of a plugin, the dropped files that it may open. Registering ties an id to
 * two paths: the one the page gave and the real one behind it. Opening needs both the id and the
 * same path, and looks at the disk again, because links and files can change between the two
 * calls.
 */
import { randomUUID } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import { isDeniedFsPath } from '#shared/plugins';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { denied, notFound } from '../api-error.ts';
import type { ResolvedFsPath, Roots } from './roots.ts';

interface DroppedFileGrant {
  id: string;
  /** The file when it was dropped, behind all links. */
  fullPath: string;
  /** How the page named it. */
  requestPath: string;
}

/** Files that the user has dropped onto a plugin's page, which may then read them. */
export interface DroppedFiles {
  /** `droppedPath` is what was really dropped; nothing when the page only says so. */
  register(run: LoadedPlugin, path: string, droppedPath: string | undefined): Promise<string>;
  /** Refuses once something else stands in the file's place. */
  open(run: LoadedPlugin, grantId: string, path: string): Promise<ResolvedFsPath>;
}

/**
 * Gives the name without its folder: /home/docs/a.txt is shown as <dropped>/a.txt.
 */
export const shownName = (path: string) => `<dropped>/${basename(path)}`;

export function createDroppedFiles(roots: Pick<Roots, 'protection'>): DroppedFiles {
  /** Gone with the run. */
  const grants = new WeakMap<LoadedPlugin, Map<string, DroppedFileGrant>>();

  async function refuseReserved(path: string): Promise<void> {
    const isProtected = await roots.protection();
    if (isProtected(path) || isDeniedFsPath(path)) {
      throw denied('dropped path is reserved by the app');
    }
  }

  // A path that can't be read gives undefined and so counts as no file.
  const isFile = async (path: string) => (await stat(path).catch(() => undefined))?.isFile();

  return {
    async register(run, path, droppedPath) {
      // Both sides are only normalized, without following links: /p/./a equals /p/a, but a link
      // does not equal its target.
      if (!droppedPath || !isAbsolute(path) || resolve(path) !== resolve(droppedPath)) {
        throw denied('file was not dropped into this plugin panel');
      }
      // Links are followed first, so that the checks below judge the target and not the name of a
      // link.
      const fullPath = await realpath(path).catch(() => undefined);
      if (!fullPath || !(await isFile(fullPath))) {
        throw notFound(`cannot register dropped file: ${path}`);
      }
      await refuseReserved(fullPath);

      const requestPath = resolve(path);
      const own = grants.get(run) ?? new Map<string, DroppedFileGrant>();
      grants.set(run, own);
      const former = own.get(requestPath);
      // Dropping the same file again keeps its id, so ids already handed out go on working. If the
      // path now leads to another file, a new id replaces the old one, which `open` then no longer
      // finds.
      const id = former?.fullPath === fullPath ? former.id : randomUUID();
      own.set(requestPath, { id, fullPath, requestPath });
      return id;
    },

    async open(run, grantId, path) {
      // Searches only the grants of this run, so an id from another run is unknown here.
      const own = [...(grants.get(run)?.values() ?? [])];
      const grant = own.find(({ id }) => id === grantId);
      if (!grant) throw denied('dropped-file grant is missing or expired');
      const { fullPath, requestPath } = grant;
      if (!isAbsolute(path) || resolve(path) !== requestPath) {
        throw denied('path does not match the dropped-file grant');
      }
      // The real path is resolved again too, since a link may have taken its place. Both have to
      // lead to the file that was registered.
      const found = await Promise.all([realpath(fullPath), realpath(path)]).catch(() => {
        throw notFound(`path not found: ${path}`);
      });
      if (found.some((place) => place !== fullPath) || !(await isFile(fullPath))) {
        throw denied('dropped file was replaced');
      }
      await refuseReserved(fullPath);
      // Here `rel` is a label for display: joined to `root` it does not lead to the file.
      return { full: fullPath, rel: shownName(fullPath), root: dirname(fullPath) };
    },
  };
}
