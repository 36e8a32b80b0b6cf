/** The reviewed operations for plugins and outside agents, and the server for the latter. */
export { createMcpControlController, type DesktopControl } from './control.ts';
export { retireMcpControlServer, startMcpControlServer } from './server/server.ts';
