/** Serves this machine's sessions to the desktops of its user, from a main process without a window. */
export { openPairedDevices } from './devices.ts';
export { createRacpServer, type RacpServer } from './server.ts';
