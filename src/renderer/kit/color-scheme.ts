import { useSyncExternalStore } from 'react';

const listeners = new Set<() => void>();
let watcher: MutationObserver | undefined;

function subscribe(listener: () => void) {
  listeners.add(listener);
  if (!watcher) {
    watcher = new MutationObserver(() => {
      for (const changed of [...listeners]) changed();
    });
    watcher.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  }
  return () => listeners.delete(listener);
}

const colorScheme = () => (document.documentElement.dataset.theme === 'light' ? 'light' : 'dark');

/** The scheme that the page is shown in. */
export function useColorScheme(): 'light' | 'dark' {
  return useSyncExternalStore(subscribe, colorScheme);
}
