import { type FSWatcher, watch } from 'node:fs';

const LIVE_RELOAD_DEBOUNCE_MS = 250;
const MAX_FOLDERS = 16;

/** Tells when something changes in the folders that a page's files come from. */
export interface LiveReload {
  /** These folders and no others. */
  follow(folders: readonly string[]): void;
  end(): void;
}

/** `changed` is called once a burst of changes is over, and again in a moment when it answers false. */
export function createLiveReload(changed: () => boolean): LiveReload {
  const watched = new Map<string, FSWatcher>();
  let quiet: NodeJS.Timeout | undefined;

  const drop = (folder: string) => {
    watched.get(folder)?.close();
    watched.delete(folder);
  };
  const note = () => {
    clearTimeout(quiet);
    quiet = setTimeout(() => changed() || note(), LIVE_RELOAD_DEBOUNCE_MS).unref();
  };

  function add(folder: string): void {
    try {
      const watcher = watch(folder, { persistent: false }, note);
      watcher.on('error', () => drop(folder));
      watched.set(folder, watcher);
    } catch {
      // A folder that can't be watched is shown all the same.
    }
  }

  return {
    follow(folders) {
      const wanted = new Set(folders.slice(0, MAX_FOLDERS));
      for (const folder of watched.keys()) if (!wanted.has(folder)) drop(folder);
      for (const folder of wanted) if (!watched.has(folder)) add(folder);
      if (wanted.size === 0) clearTimeout(quiet);
    },
    end() {
      clearTimeout(quiet);
      for (const folder of watched.keys()) drop(folder);
    },
  };
}
