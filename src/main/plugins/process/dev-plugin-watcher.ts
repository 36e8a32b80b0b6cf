/*
 * Turns bursts of file changes in plugin folders into single `onChange` calls, one timer per
 * plugin id. A shared map holds each id's watcher and pending timer. Adding a folder first removes
 * that id's former entry, then opens a recursive watcher whose events restart the timer. A full
 * map, a failed start and later watch errors go to `onProblem` instead of being thrown.
 */
import { type FSWatcher, watch } from 'node:fs';
import { messageOf } from '#shared/errors';

const RELOAD_DEBOUNCE_MS = 300;
const MAX_WATCHED_PLUGINS = 16;
const IGNORED_WATCH_DIRS = new Set(['node_modules', '.git', 'dist', 'target']);

/** Builds, version control, and what editors write beside a file. */
function isIgnoredWatchPath(path: string): boolean {
  const names = path.split(/[\\/]/);
  const last = names.at(-1) ?? '';
  return (
    names.some((name) => IGNORED_WATCH_DIRS.has(name)) ||
    last === '.DS_Store' ||
    last.endsWith('~') ||
    last.includes('___jb_')
  );
}

export interface DevPluginWatcherOptions {
  /** A burst of changes is over. */
  onChange(id: string): void;
  onProblem(id: string, message: string): void;
}

/** Watches the folders of plugins under development, with all that lies in them, by the plugins' ids. */
export interface DevPluginWatcher {
  /** Takes the place of an earlier folder of that id. */
  add(id: string, folder: string): void;
  remove(id: string): void;
  dispose(): void;
}

export function createDevPluginWatcher({
  onChange,
  onProblem,
}: DevPluginWatcherOptions): DevPluginWatcher {
  const watched = new Map<string, { watcher: FSWatcher; quiet?: NodeJS.Timeout }>();

  function remove(id: string): void {
    const entry = watched.get(id);
    // A timer left pending would still report a change for an id that is no longer watched.
    clearTimeout(entry?.quiet);
    entry?.watcher.close();
    watched.delete(id);
  }

  function open(id: string, folder: string): void {
    const watcher = watch(folder, {
      recursive: true,
      persistent: false,
      ignore: isIgnoredWatchPath,
    });
    const entry: { watcher: FSWatcher; quiet?: NodeJS.Timeout } = { watcher };
    watched.set(id, entry);
    watcher.on('change', (_, path) => {
      if (!path || isIgnoredWatchPath(String(path))) return;
      // Each change restarts the wait: changes at 0, 200 and 400 ms give one call at about 700 ms.
      clearTimeout(entry.quiet);
      entry.quiet = setTimeout(() => onChange(id), RELOAD_DEBOUNCE_MS).unref();
    });
    watcher.on('error', (error) => onProblem(id, `watch failed: ${error.message}`));
  }

  return {
    add(id, folder) {
      // Must precede the limit check: with 16 watched, replacing one leaves 15 and passes, while a
      // new id is turned down.
      remove(id);
      if (watched.size >= MAX_WATCHED_PLUGINS) {
        const message = `watcher limit reached (${MAX_WATCHED_PLUGINS}); edits will need a manual reload`;
        return onProblem(id, message);
      }
      try {
        open(id, folder);
      } catch (error) {
        onProblem(id, `watch failed: ${messageOf(error)}`);
      }
    },
    remove,
    dispose() {
      for (const id of [...watched.keys()]) remove(id);
    },
  };
}
