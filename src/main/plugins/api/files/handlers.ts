import { constants } from 'node:fs';
import { open, opendir, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { createInOrder } from '#main/core';
import { previewFile } from '#main/workspace';
import { pathIsWithin, readRegularFile, replaceFile } from '#node/files';
import { messageOf, stableCode } from '#shared/errors';
import { normalizeFsPath } from '#shared/plugins';
import { record } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { apiError, invalid, notFound } from '../api-error.ts';
import { MAX_PATH_LENGTH, requirePath, requireText } from '../arguments.ts';
import { MAX_DELETES_PER_WINDOW, type PluginConsent } from '../consent.ts';
import type { Handler, Handlers, HostCall } from '../handler.ts';
import { createRunLimit } from '../limit.ts';
import { createRunRate } from '../rate.ts';
import { createFileAccess } from './access.ts';
import { createDroppedFiles, shownName } from './dropped-files.ts';
import { findFiles, listFolder, type VisibleFolder } from './folders.ts';
import { createRoots, type ResolvedFsPath, type RootOptions } from './roots.ts';
import { createWriteLedgers } from './write-ledgers.ts';

export interface PluginFileOptions extends RootOptions {
  /** The folders of the project on screen, for a plugin that is active there. */
  projectFolders(pluginId: string): readonly string[];
  /** The folder for the lists of written files, which plugins can't reach. */
  writtenFilesFolder: string;
  consent: PluginConsent;
  /** Opens a file with the system's program for it; false when the user would rather not. */
  openFile(path: string): Promise<boolean>;
  showInFolder(path: string): Promise<void>;
  trash(path: string): Promise<void>;
  now?: () => number;
}

export interface PluginFiles {
  handlers: Handlers<'fs'>;
  /**
   * Lets a plugin's page read a file that the user has dropped onto it. `droppedPath` is what was
   * really dropped, as the browser tells it.
   */
  registerDroppedFile(
    call: HostCall,
    path: unknown,
    droppedPath: string | undefined,
  ): Promise<{ grantId: string }>;
}

const MAX_FS_READ_RANGE_BYTES = 8 * 1024 * 1024;
/** Larger files go by in ranges: a text of this size already holds the process up for a moment. */
const MAX_TEXT_BYTES = 32 * 1024 * 1024;
const DELETE_RATE_WINDOW_MS = 60_000;
/** Windows of other programs that a plugin may open in a minute. */
const MAX_SHOWN = 20;
/** The system reads with few threads, which all plugins and the application share. */
const MAX_READS_AT_ONCE = 4;

/** Opening a pipe would else wait for somebody to write to it. Windows has neither. */
const READ_ONLY = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);

const isWhole = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) >= 0;

/** Does the work, and has the log tell what came of it. `path` stands for the file until it is found. */
async function logged<Answer>(
  call: HostCall,
  path: unknown,
  work: (tell: (path: string | undefined, data?: object) => void) => Promise<Answer>,
): Promise<Answer> {
  const facts: { path?: string; data?: object } =
    typeof path === 'string' ? { path: path.slice(0, MAX_PATH_LENGTH) } : {};
  try {
    const answer = await work((found, data) =>
      Object.assign(facts, { path: found }, data && { data }),
    );
    call.audit({ ok: true, ...facts });
    return answer;
  } catch (error) {
    const errorCode = stableCode(error) ?? String(record(error)?.code ?? 'INTERNAL');
    call.audit({ ok: false, errorCode, ...facts });
    throw error;
  }
}

async function requireFile({ full }: ResolvedFsPath, message: string): Promise<void> {
  const found = await stat(full).catch((error) => {
    throw notFound(messageOf(error));
  });
  if (!found.isFile()) throw invalid(message);
}

async function readRange(path: string, offset: number, length: number) {
  const file = await open(path, READ_ONLY);
  try {
    const { size } = await file.stat();
    const bytes = new Uint8Array(Math.max(0, Math.min(length, size - offset)));
    let read = 0;
    while (read < bytes.length) {
      const { bytesRead } = await file.read(bytes, read, bytes.length - read, offset + read);
      if (bytesRead === 0) break;
      read += bytesRead;
    }
    return { bytes: bytes.subarray(0, read), totalSize: size };
  } finally {
    await file.close();
  }
}

async function isEmptyFolder(path: string): Promise<boolean> {
  const folder = await opendir(path);
  try {
    return (await folder.read()) === null;
  } finally {
    await folder.close();
  }
}

/**
 * Everything that plugins do with files goes through here: their own processes reach nothing but
 * their own folders. Each call names a path, and `access.ts` says which file that is, if any.
 */
export function createPluginFiles(options: PluginFileOptions): PluginFiles {
  const { consent, openFile, showInFolder, trash, now = Date.now } = options;
  const roots = createRoots(options);
  const ledgers = createWriteLedgers(options.writtenFilesFolder);
  const limit = createRunLimit(MAX_READS_AT_ONCE);
  const access = createFileAccess({ ...options, roots, ledgers, limit });
  const dropped = createDroppedFiles(roots);
  /** When a plugin has deleted something lately. */
  const deletions = new WeakMap<LoadedPlugin, number[]>();
  const inOrder = createInOrder<string>();
  const walk = createInOrder<LoadedPlugin>();
  const brakeInOrder = createInOrder<LoadedPlugin>();

  /** A file to read, which the user may have dropped onto the plugin's page. */
  const openToRead = (call: HostCall, path: string, grantId: unknown) =>
    typeof grantId === 'string'
      ? dropped.open(call.run, grantId, path)
      : access.resolveFsRequest(call, 'read', path);

  async function visibleFolder(call: HostCall): Promise<VisibleFolder> {
    const rule = roots.ruleOf(call.run, 'read');
    const root = await roots.fsRoot(call, rule);
    if (!root) throw notFound('No workspace is open');
    return { root, rule, isProtected: await roots.protection(), signal: call.signal };
  }

  /** A loop gone wrong deletes all that it may. The user is asked whether it has. */
  async function brake(call: HostCall, { full, rel }: ResolvedFsPath): Promise<void> {
    const time = now();
    const recent = (deletions.get(call.run) ?? []).filter(
      (at) => time - at < DELETE_RATE_WINDOW_MS,
    );
    recent.push(time);
    deletions.set(call.run, recent);
    if (recent.length <= MAX_DELETES_PER_WINDOW) return;
    await access.requestFsConsent(call, { mode: 'delete', path: full, reason: 'rate' }, rel);
    deletions.delete(call.run);
  }

  const mayShow = createRunRate(MAX_SHOWN, 60_000, now);

  /** Opens or shows a file with another program. */
  const handOver =
    (refused: string, failure: string, show: (path: string) => unknown): Handler =>
    (call, path) =>
      logged(call, path, async (tell) => {
        const place = await access.show(call, requirePath(path));
        tell(place.rel);
        await requireFile(place, refused);
        if (!mayShow(call.run)) throw apiError('RATE_LIMITED', 'too many files at once');
        try {
          if ((await show(place.full)) !== false) return;
        } catch (error) {
          throw apiError(failure, messageOf(error));
        }
        throw apiError(failure, `the user refused to open ${place.rel}`);
      });

  return {
    async registerDroppedFile(call, path, droppedPath) {
      call.assertPermission('fs.read');
      return logged(call, path, async (tell) => {
        const given = requirePath(path);
        const grantId = await dropped.register(call.run, given, droppedPath);
        tell(shownName(given));
        return { grantId };
      });
    },

    handlers: {
      'fs.readText': (call, path) =>
        logged(call, path, async (tell) => {
          const place = await access.resolveFsRequest(call, 'read', requirePath(path));
          tell(place.rel);
          await requireFile(place, 'only files can be read');
          const { bytes, isWhole: isAll } = await limit(call.run, () =>
            readRegularFile(place.full, MAX_TEXT_BYTES),
          );
          if (isAll) return bytes.toString('utf8');
          throw invalid(`the file is larger than ${MAX_TEXT_BYTES} bytes; use fs.readRange`);
        }),

      'fs.stat': (call, path, grantId) =>
        logged(call, path, async (tell) => {
          const place = await openToRead(call, requirePath(path), grantId);
          tell(place.rel);
          await requireFile(place, 'only files can be stated');
          const { size, mtimeMs } = await stat(place.full);
          return { size, mtimeMs };
        }),

      'fs.readRange': (call, path, offset, length, grantId) =>
        logged(call, path, async (tell) => {
          const place = await openToRead(call, requirePath(path), grantId);
          tell(place.rel);
          if (!isWhole(offset) || !isWhole(length) || length > MAX_FS_READ_RANGE_BYTES) {
            throw invalid(
              `byte range must be a non-negative offset and a length up to ${MAX_FS_READ_RANGE_BYTES} bytes`,
            );
          }
          await requireFile(place, 'only files can be read by range');
          const answer = await limit(call.run, () => readRange(place.full, offset, length));
          const { bytes, totalSize } = answer;
          tell(place.rel, { byteOffset: offset, length: bytes.length, totalSize });
          return answer;
        }),

      'fs.readPreview': (call, path) =>
        logged(call, path, async (tell) => {
          const place = await access.resolveFsRequest(call, 'read', requirePath(path));
          tell(place.rel);
          await requireFile(place, 'only files can be previewed');
          const preview = await limit(call.run, () => previewFile(place.full, place.full));
          tell(place.rel, { kind: preview.kind, size: preview.size });
          return preview;
        }),

      'fs.openDefault': handOver(
        'only files can be opened with the default app',
        'OPEN_FAILED',
        openFile,
      ),
      'fs.reveal': handOver(
        'only files can be revealed in the file manager',
        'REVEAL_FAILED',
        showInFolder,
      ),

      'fs.list': (call, path) =>
        logged(call, normalizeFsPath(path), async (tell) => {
          const folder = await visibleFolder(call);
          const rows = await limit(call.run, () => listFolder(folder, requirePath(path ?? '')));
          tell(normalizeFsPath(path), { entries: rows.length });
          return rows;
        }),

      'fs.glob': (call, given) =>
        logged(call, undefined, async (tell) => {
          const pattern = requireText(given ?? '*', 'pattern');
          const folder = await visibleFolder(call);
          // One walk at a time is enough for a plugin, and for the disk.
          const matches = await walk(call.run, () =>
            limit(call.run, () => findFiles(folder, pattern)),
          );
          tell(undefined, { pattern, matches: matches.length });
          return matches;
        }),

      'fs.writeText': (call, path, content) =>
        inOrder(JSON.stringify([call.run.id, path]), () =>
          logged(call, path, async (tell) => {
            const text = requireText(content, 'content');
            const place = await access.resolveFsRequest(call, 'write', requirePath(path));
            tell(place.rel);
            const found = await stat(place.full).catch(() => undefined);
            if (found && !found.isFile()) throw invalid('only files can be written');
            await limit(call.run, () => replaceFile(place.full, text));
            await ledgers.recordWrite(call.run, place.full);
          }),
        ),

      'fs.remove': (call, path) =>
        logged(call, path, async (tell) => {
          const place = await access.resolveFsRequest(call, 'delete', requirePath(path));
          const { full, rel, root } = place;
          tell(rel);
          if (pathIsWithin(full, root)) throw invalid('cannot remove the root itself');
          const found = await stat(full).catch(() => undefined);
          if (!found) throw notFound(`path not found: ${path}`);
          // One answer counts for all that is deleted at the same time.
          await brakeInOrder(call.run, () => brake(call, place));
          if (found.isDirectory() && !(await isEmptyFolder(full))) {
            throw invalid('refusing to remove a non-empty directory');
          }
          await trash(full);
          await ledgers.forget(call.run, full);
        }),

      async 'fs.requestDirectory'(call) {
        const path = await consent.pickDirectory(call);
        call.audit(path ? { ok: true, path } : { ok: false, errorCode: 'CANCELLED' });
        if (!path) return null;
        roots.choose(call.run, path);
        return { path, name: basename(path) || path };
      },
    },
  };
}
