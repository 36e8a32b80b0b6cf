/** Public places with plugins, servers and skills that the user can install. */
export { createFileFetches, type FileFetches } from './file-fetches.ts';
export { registerMarketIpc } from './requests.ts';
