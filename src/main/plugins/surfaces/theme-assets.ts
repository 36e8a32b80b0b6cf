import { realpath, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { pathIsWithin, readRegularFile } from '#node/files';
import type { SchemeRequest, SchemeResponse } from '#platform';
import {
  isExternalThemeAssetPath,
  normalizeThemeAssetPath,
  type ThemeAssetResolver,
} from '#shared/plugins';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

export const THEME_ASSET_SCHEME = 'plugin-asset';

/** Of one file, and of all that one theme declares. */
const THEME_ASSET_MAX_BYTES = 4 * 1024 * 1024;

const MIME_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

/** The files that the themes of one plugin may show. */
export interface AssetList {
  folder: string;
  /** The real path of each file, by the reference that leads to it. */
  files: Record<string, string>;
  /** The references that each theme declares. Together they are held to the limit. */
  themes: Record<string, string[]>;
}

/** The pictures and fonts of plugins' themes. No other file can be had by their addresses. */
export interface ThemeAssets {
  /**
   * Finds what a theme of the manifest declares. The theme can use the files that are there; the
   * rest, or all when they are too large, is `dropped`. Nothing is served before `accept`.
   */
  resolveThemeAssets(
    run: LoadedPlugin,
    themeId: string,
    references: readonly string[],
  ): Promise<{ resolve: ThemeAssetResolver; dropped: number; accept(): void }>;
  /** Serves files from anywhere on the disk to a theme that the plugin's code has made. */
  allow(run: LoadedPlugin, references: ReadonlySet<string>): Promise<ThemeAssetResolver>;
  /** The plugin's present list, for `restore` when the plugin is away. */
  listOf(pluginId: string): AssetList | undefined;
  restore(pluginId: string, list: AssetList): void;
  respond(request: SchemeRequest): Promise<SchemeResponse>;
}

/** The address of a file that a theme refers to. */
export function themeAssetUrl(pluginId: string, given: string): string {
  const reference = normalizeThemeAssetPath(given);
  const key = isExternalThemeAssetPath(reference)
    ? encodeURIComponent(reference)
    : reference.split('/').map(encodeURIComponent).join('/');
  return `${THEME_ASSET_SCHEME}://${pluginId}/${key}`;
}

const resolverOf =
  (pluginId: string, files: Readonly<Record<string, string>>): ThemeAssetResolver =>
  (target) =>
    Object.hasOwn(files, normalizeThemeAssetPath(target))
      ? themeAssetUrl(pluginId, target)
      : undefined;

/** The file behind a reference, free of links; nothing for one that a theme can't have. */
async function findFile(folder: string, reference: string) {
  const isExternal = isExternalThemeAssetPath(reference);
  if (!isExternal && /(?:^|\/)node_modules\//i.test(reference)) return undefined;
  try {
    const path = await realpath(isExternal ? reference : join(folder, reference));
    const entry = await stat(path);
    const isAllowed = entry.isFile() && (isExternal || pathIsWithin(await realpath(folder), path));
    return isAllowed ? { path, size: entry.size } : undefined;
  } catch {
    return undefined;
  }
}

const NOT_FOUND: SchemeResponse = {
  status: 404,
  headers: { 'content-type': 'text/plain', 'x-content-type-options': 'nosniff' },
  body: Buffer.from('not found'),
};

/** `ownPage` answers the address of the main window's page. */
export function createThemeAssets(ownPage: () => string | undefined): ThemeAssets {
  const lists = new Map<string, AssetList>();
  const runs = new WeakMap<LoadedPlugin, AssetList>();
  // Browsers write the host of an address in small letters.
  const keyOf = (pluginId: string) => pluginId.toLowerCase();

  function listFor(run: LoadedPlugin): AssetList {
    const known = runs.get(run);
    if (known) return known;
    const list: AssetList = { folder: run.path, files: {}, themes: {} };
    const key = keyOf(run.id);
    runs.set(run, list);
    lists.set(key, list);
    run.ended.addEventListener('abort', () => {
      if (lists.get(key) === list) lists.delete(key);
    });
    return list;
  }

  /** Looks at the disk again: a file may have grown, or another one lie in its place. */
  async function isStillAllowed(list: AssetList, reference: string): Promise<boolean> {
    const groups = Object.values(list.themes).filter((group) => group.includes(reference));
    for (const group of groups.length > 0 ? groups : [[reference]]) {
      const found = await Promise.all(group.map((member) => findFile(list.folder, member)));
      const size = found.reduce((sum, file) => sum + (file?.size ?? 0), 0);
      const areSame = group.every((member, index) => found[index]?.path === list.files[member]);
      if (!areSame || size > THEME_ASSET_MAX_BYTES) return false;
    }
    return true;
  }

  async function resolveThemeAsset(
    pluginId: string,
    reference: string,
  ): Promise<Uint8Array | undefined> {
    const list = lists.get(keyOf(pluginId));
    if (!list || !Object.hasOwn(list.files, reference)) return undefined;
    const path = list.files[reference];
    if (!path || !(await isStillAllowed(list, reference))) return undefined;
    const { bytes, isWhole } = await readRegularFile(path, THEME_ASSET_MAX_BYTES);
    return isWhole && (await realpath(path)) === path ? bytes : undefined;
  }

  /** A theme only shows the user's pictures. The pages of plugins must not read them in this way. */
  function readerOf(type: string, origin: string | undefined): string | undefined {
    if (type.startsWith('font/')) return '*';
    const page = ownPage();
    return page !== undefined && new URL(page).origin === origin ? origin : undefined;
  }

  return {
    async resolveThemeAssets(run, themeId, references) {
      const files: Record<string, string> = {};
      let size = 0;
      for (const given of references) {
        const reference = normalizeThemeAssetPath(given);
        const found = reference && (await findFile(run.path, reference));
        if (!found) continue;
        files[reference] = found.path;
        size += found.size;
      }
      const usable = size > THEME_ASSET_MAX_BYTES ? {} : files;
      return {
        resolve: resolverOf(run.id, usable),
        dropped: references.length - Object.keys(usable).length,
        accept() {
          const list = listFor(run);
          Object.assign(list.files, usable);
          list.themes[themeId] = Object.keys(usable);
        },
      };
    },

    async allow(run, references) {
      const files: Record<string, string> = {};
      for (const reference of references) {
        const found = isExternalThemeAssetPath(reference) && (await findFile('', reference));
        if (found && found.size <= THEME_ASSET_MAX_BYTES) files[reference] = found.path;
      }
      run.ended.throwIfAborted();
      if (Object.keys(files).length > 0) Object.assign(listFor(run).files, files);
      return resolverOf(run.id, files);
    },

    listOf: (pluginId) => lists.get(keyOf(pluginId)),
    restore(pluginId, list) {
      if (!lists.has(keyOf(pluginId))) lists.set(keyOf(pluginId), list);
    },

    async respond({ url, headers: { origin } }) {
      try {
        const { host, pathname } = new URL(url);
        const path = decodeURIComponent(pathname.replace(/^\/+/, ''));
        const type = MIME_TYPES[extname(path).toLowerCase()];
        const body = type && (await resolveThemeAsset(host, normalizeThemeAssetPath(path)));
        if (!type || !body) return NOT_FOUND;
        const reader = readerOf(type, origin);
        return {
          status: 200,
          headers: {
            'content-type': type,
            'content-length': String(body.byteLength),
            // Once the plugin is gone, so are its pictures.
            'cache-control': 'no-store',
            'x-content-type-options': 'nosniff',
            ...(reader && { 'access-control-allow-origin': reader }),
          },
          body,
        };
      } catch {
        return NOT_FOUND;
      }
    },
  };
}
