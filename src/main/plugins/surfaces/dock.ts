import { Emitter } from '#platform';
import type { DockedPlace, PluginViewSurface } from './docked-view.ts';

/** Says which view of a plugin the main window shows, and where. */
export interface Dock extends DockedPlace {
  set(view: PluginViewSurface | null): void;
}

export function createDock(): Dock {
  const changes = new Emitter<PluginViewSurface | null>();
  let current: PluginViewSurface | null = null;
  return {
    get current() {
      return current;
    },
    onChange: changes.event,
    set(view) {
      if (view === null && current === null) return;
      current = view;
      changes.emit(view);
    },
  };
}
