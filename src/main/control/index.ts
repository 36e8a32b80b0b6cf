/** What others than the window can have the application do, and the way for outside agents. */
export { createDesktopControl, type DesktopControl } from './control.ts';
export { startControlServer } from './server/server.ts';
