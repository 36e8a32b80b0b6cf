import { lazy } from 'react';

type Module = { default: typeof import('./session-pane.tsx').SessionPane };

let loaded: Module | undefined;
let loading: Promise<Module> | undefined;

/** Fetches what draws conversations. Done early, the first one is there at once. */
export function preloadSessionPane(): Promise<Module> {
  loading ??= import('./session-pane.tsx').then(({ SessionPane }) => {
    loaded = { default: SessionPane };
    return loaded;
  });
  return loading;
}

export const SessionPane = lazy(() => {
  const pane = loaded;
  if (!pane) return preloadSessionPane();
  // Called back at once, so that nothing stands in for it even for a moment.
  // biome-ignore lint/suspicious/noThenProperty: what is there already needs no promise
  return { then: (take: (module: Module) => void) => take(pane) } as unknown as Promise<Module>;
});
