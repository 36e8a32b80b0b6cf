import { useSyncExternalStore } from 'react';

const listeners = new Set<() => void>();
let watcher: MutationObserver | undefined;

function subscribe(listener: () => void) {
  listeners.add(listener);
  if (!watcher) {
    const tell = () => {
      for (const changed of [...listeners]) changed();
    };
    // The page is painted in its new colours first: what is drawn anew for them may take longer.
    watcher = new MutationObserver(() => requestAnimationFrame(() => setTimeout(tell)));
    watcher.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  }
  return () => listeners.delete(listener);
}

const colorScheme = () => (document.documentElement.dataset.theme === 'light' ? 'light' : 'dark');

/** The scheme that the page is shown in. */
export function useColorScheme(): 'light' | 'dark' {
  return useSyncExternalStore(subscribe, colorScheme);
}
