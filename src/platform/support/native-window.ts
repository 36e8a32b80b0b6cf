import type { Event } from '../contract/events.ts';
import type { Rectangle, Size } from '../contract/geometry.ts';
import type { ShellImage } from '../contract/images.ts';

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/** The system's report about a window. */
export interface WindowReport {
  visible: boolean;
  focused: boolean;
  state: WindowState;
  bounds: Rectangle;
}

/**
 * A window as the system moves it about. Commands are carried out in their order; what came of
 * them, and what the user does, shows in the reports.
 */
export interface NativeWindow {
  /** `bounds` are those that it has when it is neither maximised nor full screen. */
  show(bounds: Rectangle): void;
  hide(): void;
  setBounds(bounds: Rectangle): void;
  setState(state: WindowState): void;
  setMinimumSize(size: Size): void;
  /** "#rrggbb": shows where the page has not painted yet. */
  setBackgroundColor(color: string): void;
  setAlwaysOnTop(alwaysOnTop: boolean): void;
  setVisibleOnAllWorkspaces(visible: boolean): void;
  /** Windows: on the window's taskbar button. */
  setOverlayIcon(image: ShellImage | null, description: string): void;
  focus(): void;
  raise(): void;
  readonly onReport: Event<Partial<WindowReport>>;
}
