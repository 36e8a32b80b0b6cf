import {
  type EmbeddedView,
  Emitter,
  type Event,
  type KeyCombination,
  type Rectangle,
} from '#platform';

/** The view of a plugin that the main window shows now, beside the conversation. */
export interface PluginViewSurface {
  readonly pluginId: string;
  readonly viewId: string;
  readonly view: Pick<EmbeddedView, 'focus' | 'isFocused'>;
  /** In pixels of the window. Whatever is laid over the view has to stay within. */
  readonly bounds: Rectangle;
  /**
   * The menus and notices of the window that lie over the view now, in the same pixels. Hand them to
   * `setHoles` of whatever is laid over it.
   */
  readonly holes: readonly Rectangle[];
  /** Pixels of the window for one of the view's page. */
  readonly zoom: number;
  /** Presses a key on the view's page, which gets the keyboard. */
  pressKey(key: KeyCombination): void;
  /** Whether the view has the keyboard, and none of its fields and buttons does. */
  hasKeyboard(): Promise<boolean>;
}

/** The place of a plugin's view in the main window; null while there is none. */
export interface DockedPlace {
  readonly current: PluginViewSurface | null;
  /** Told in the step in which the view itself is moved, shown or taken off. */
  readonly onChange: Event<PluginViewSurface | null>;
}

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
