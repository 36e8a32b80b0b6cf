import { realpath } from 'node:fs/promises';
import { isAbsolute, join, relative } from 'node:path';
import process from 'node:process';
import { resolveRealPathForCreateWithinRoot, resolveRealPathWithinRoot } from '#main/workspace';
import { pathIsWithin } from '#node/files';
import { isDeniedFsPath, isFsPathInScope, type PluginFsMode } from '#shared/plugins';
import { denied, invalid, notFound } from '../api-error.ts';
import type { FsConsentRequest, PluginConsent } from '../consent.ts';
import type { HostCall } from '../handler.ts';
import type { RunLimit } from '../limit.ts';
import { placeIn, type ResolvedFsPath, type Roots } from './roots.ts';
import type { WriteLedgers } from './write-ledgers.ts';

export interface FileAccessOptions {
  roots: Roots;
  ledgers: WriteLedgers;
  consent: PluginConsent;
  /** The folders of the project on screen. */
  projectFolders(pluginId: string): readonly string[];
  /** For all that the disk is asked. A plugin must not keep it from everybody else. */
  limit: RunLimit;
}

/** Decides which files a call of a plugin reaches. */
export interface FileAccess {
  /** The file that a path below the root means. The user may be asked, and the call waits. */
  resolveFsRequest(call: HostCall, mode: PluginFsMode, path: string): Promise<ResolvedFsPath>;
  /**
   * A file that is only handed to another program. An absolute path may name one in any folder of the
   * project on screen; the user is not asked there.
   */
  show(call: HostCall, path: string): Promise<ResolvedFsPath>;
  /** Asks the user, and refuses unless they allow it. */
  requestFsConsent(call: HostCall, question: FsConsentRequest, rel: string): Promise<void>;
}

const SECRETS = 'credentials and repository internals are never readable by plugins';

/** As plugins write them: a leading slash means the root, not that of the disk. */
const belowRoot = (path: string) => path.replace(/^[\\/]+/, '');

export function createFileAccess(options: FileAccessOptions): FileAccess {
  const { roots, ledgers, consent, projectFolders, limit } = options;

  async function requestFsConsent(
    call: HostCall,
    question: FsConsentRequest,
    rel: string,
  ): Promise<void> {
    const { mode, reason } = question;
    const answer = await consent.confirmFsAccess(call, question);
    if (answer === 'deny') throw denied(`the user refused ${mode} on ${rel}`);
    if (answer !== 'remembered') {
      call.audit({ ok: true, path: rel, data: { mode, consent: answer, reason } });
    }
  }

  /** The place behind all links, which has to be below the root. */
  async function locate(root: string, mode: PluginFsMode, path: string): Promise<ResolvedFsPath> {
    const wanted = belowRoot(path);
    const isInside = pathIsWithin(root, join(root, wanted));
    const resolve =
      mode === 'write' ? resolveRealPathForCreateWithinRoot : resolveRealPathWithinRoot;
    const full = isInside ? await resolve(root, wanted) : undefined;
    if (full) return placeIn(await realpath(root), full);
    const isMissing =
      isInside && mode !== 'write' && !(await realpath(join(root, wanted)).catch(() => undefined));
    throw isMissing
      ? notFound(`path not found: ${path}`)
      : invalid(`path escapes the plugin's root: ${path}`);
  }

  return {
    requestFsConsent,

    async resolveFsRequest(call, mode, path) {
      const { run } = call;
      const rule = roots.ruleOf(run, mode);
      const root = await roots.fsRoot(call, rule);
      if (!root) {
        throw notFound(
          rule.root === 'userSelected'
            ? 'no directory has been chosen; call fs.requestDirectory first'
            : 'No workspace is open',
        );
      }
      const place = await limit(run, () => locate(root, mode, path));
      const isProtected = await roots.protection();
      if (isProtected(place.full)) throw denied('path is reserved by the app');
      if (isDeniedFsPath(place.rel)) throw denied(`${SECRETS}: ${place.rel}`);

      // By choosing the folder, the user has said yes to all in it.
      if (rule.root === 'userSelected') return place;
      if (isFsPathInScope(place.rel, rule.scope, process.platform)) return place;
      if (rule.own && mode === 'delete' && (await ledgers.ownsWrite(run, place.full))) return place;

      await requestFsConsent(call, { mode, path: place.full, reason: 'scope' }, place.rel);
      // The question can stand for hours, and the path may lead elsewhere by now.
      const { full } = await locate(root, mode, path);
      if (full !== place.full) throw denied(`${place.rel} was replaced while the user was asked`);
      return place;
    },

    async show(call, path) {
      const rule = roots.ruleOf(call.run, 'read');
      if (!isAbsolute(path) || rule.root !== 'workspace') {
        return this.resolveFsRequest(call, 'read', path);
      }

      const places = await Promise.all(
        projectFolders(call.run.id).map(async (folder): Promise<ResolvedFsPath[]> => {
          const below = relative(folder, path);
          if (!below || !pathIsWithin(folder, path)) return [];
          const full = await resolveRealPathWithinRoot(folder, below);
          return full ? [placeIn(await realpath(folder), full)] : [];
        }),
      );
      // A folder of the project can lie in another one: the file belongs to the inner one.
      const [place] = places.flat().sort((left, right) => left.rel.length - right.rel.length);
      if (!place) return this.resolveFsRequest(call, 'read', path);
      const isProtected = await roots.protection();
      if (isProtected(place.full) || isDeniedFsPath(place.rel)) {
        throw denied(`${SECRETS}: ${place.rel}`);
      }
      if (isFsPathInScope(place.rel, rule.scope, process.platform)) return place;
      throw denied(`outside manifest.fs.read.scope: ${place.rel}`);
    },
  };
}
