import { createRegistrar } from '#main/core';

/** Takes the requests that an area registers, for a test to send them without a window. */
export function createRequests() {
  const { registrar, invokeInternal } = createRegistrar({
    requests: { handle: () => () => {}, listen: () => () => {} },
    getMainWindow: () => null,
    getLauncherWindow: () => null,
    getRouter: () => null,
    observe() {},
  });
  return { registrar, invoke: invokeInternal };
}
