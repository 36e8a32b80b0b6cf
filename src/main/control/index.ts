/** The reviewed operations for plugins and outside agents, and the server for the latter. */
export { createDesktopControl, type DesktopControl } from './control.ts';
export { startControlServer } from './server/server.ts';
