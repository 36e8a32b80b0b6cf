/** The application on the desktop, outside its page: windows, menus, tray, shortcuts. */
export { readCloseBehavior } from './close-behavior.ts';
export {
  createDesktopShell,
  type DesktopShell,
  type DesktopShellOptions,
} from './desktop-shell.ts';
export { createSafeOpenExternal } from './external.ts';
export { ensurePortableDesktopShortcut } from './portable-shortcut.ts';
export { registerAppIpc } from './requests.ts';
export type { WindowCapture } from './window/main-window.ts';
export type { RendererPage } from './window/renderer-page.ts';
export { bringForward, isOpen } from './window/window-access.ts';
