import { createRegistrar, type LauncherState, type MainWindowState } from '#main/core';
import type { Page, PageRequests } from '#platform';
import { IPC, type IpcResult, type RequestKey } from '#shared/ipc';

type Windows = Pick<MainWindowState, 'mainWindow'> & Pick<LauncherState, 'pluginLauncherWindow'>;

/** Takes the requests that an area registers, for a test to send them itself. */
export function createRequests(windows?: Windows) {
  const handlers = new Map<string, Parameters<PageRequests['handle']>[1]>();
  const { registrar, invokeInternal } = createRegistrar({
    requests: {
      handle(channel, handler) {
        handlers.set(channel, handler);
        return () => handlers.delete(channel);
      },
      listen: () => () => {},
    },
    getMainWindow: () => windows?.mainWindow ?? null,
    getLauncherWindow: () => windows?.pluginLauncherWindow ?? null,
    getBackendRouter: () => null,
    untilStarted: () => null,
  });
  return {
    registrar,
    /** Without a page: answers or fails as the handler does. */
    invoke: invokeInternal,
    /** As the document of a window sends it. */
    send: async (page: Page, key: RequestKey, ...args: unknown[]) =>
      (await handlers.get(IPC.invoke[key])?.(
        { page, frame: page.mainFrame },
        ...args,
      )) as IpcResult,
  };
}
