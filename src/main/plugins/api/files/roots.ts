import { realpath } from 'node:fs/promises';
import { relative, resolve } from 'node:path';
import { pathIsWithin } from '#node/files';
import { normalizeFsPath, type PluginFsMode, type PluginFsRule } from '#shared/plugins';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import type { HostCall } from '../handler.ts';

/** The place of a file in a plugin's call. */
export interface ResolvedFsPath {
  /** Absolute, and free of links. */
  full: string;
  /** Below the root, with "/" between the names. */
  rel: string;
  /** Free of links. */
  root: string;
}

export interface RootOptions {
  /** The project that a session works in. */
  projectOfSession(sessionId: string): Promise<string | undefined>;
  /** The project on screen, for a plugin that is active there. */
  currentProject(pluginId: string): string | null;
  /** The application's own data, which no plugin may touch, whatever it was granted. */
  protectedFolders: readonly string[];
}

export const placeIn = (root: string, full: string): ResolvedFsPath => ({
  full,
  rel: normalizeFsPath(relative(root, full)),
  root,
});

/** The folders that plugins work in, and those that they never get into. */
export interface Roots {
  ruleOf(run: LoadedPlugin, mode: PluginFsMode): PluginFsRule;
  /** The folder below which a call names files; nothing while there is none. */
  fsRoot(call: HostCall, rule: PluginFsRule): Promise<string | undefined>;
  /** Lets the plugin work in a folder that the user has chosen, until its run ends. */
  choose(run: LoadedPlugin, folder: string): void;
  /** Tells of places free of links whether they belong to the application. */
  protection(): Promise<(place: string) => boolean>;
}

export function createRoots({ projectOfSession, currentProject, ...options }: RootOptions): Roots {
  const chosen = new WeakMap<LoadedPlugin, string>();
  return {
    ruleOf: (run, mode) => run.fsPolicy[mode] ?? { root: 'workspace', scope: [] },
    async fsRoot({ run, tool }, { root }) {
      if (root === 'userSelected') return chosen.get(run);
      // Two sessions can work in two projects at the same time.
      const project = tool?.sessionId && (await projectOfSession(tool.sessionId));
      return project || currentProject(run.id) || undefined;
    },
    choose: (run, folder) => void chosen.set(run, folder),
    async protection() {
      const folders = await Promise.all(
        options.protectedFolders.map((folder) => realpath(folder).catch(() => resolve(folder))),
      );
      return (place) => folders.some((folder) => pathIsWithin(folder, place));
    },
  };
}
