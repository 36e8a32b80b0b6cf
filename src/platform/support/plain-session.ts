import type { BrowserSession } from '../contract/sessions.ts';

/** A session without a browser: it uses the network as this process does, and keeps nothing. */
export const createPlainSession = (): BrowserSession => ({
  partition: '',
  setRequestFilter() {},
  setPermissionHandler() {},
  setDownloadHandler() {},
  async setProxy() {},
  resolveProxy: async () => 'DIRECT',
  fetch: (url, init) => fetch(url, init),
  async clearStorage() {},
});
