import { type ComponentType, type LazyExoticComponent, lazy } from 'react';

export type LazyPart<Props> = LazyExoticComponent<ComponentType<Props>> & {
  /** Fetches it before it is shown. */
  preload(): Promise<unknown>;
};

/**
 * A part of the page that is fetched when it is first shown. One that was fetched before is there at
 * once: nothing stands in for it even for a moment.
 */
export function lazyPart<Props>(load: () => Promise<ComponentType<Props>>): LazyPart<Props> {
  type Module = { default: ComponentType<Props> };
  let loaded: Module | undefined;
  let loading: Promise<Module> | undefined;
  const preload = () => {
    loading ??= load().then((component) => {
      loaded = { default: component };
      return loaded;
    });
    return loading;
  };
  const part = lazy(() => {
    const module = loaded;
    if (!module) return preload();
    // biome-ignore lint/suspicious/noThenProperty: what is there already needs no promise
    return { then: (take: (module: Module) => void) => take(module) } as unknown as Promise<Module>;
  });
  return Object.assign(part, { preload });
}
