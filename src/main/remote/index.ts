import { type RequestRouter, ROUTE_LOCAL } from '#main/core';

/** The connections to the user's other machines. */
export interface RemoteHosts {
  /** Takes the requests that address a session on one of them. */
  router: RequestRouter;
  /** Connects all that are stored, and answers how many came up. */
  open(): Promise<number>;
  closeAll(): Promise<void>;
}

/** Until a machine can be paired, every request is answered here. */
export function createRemoteHosts(): RemoteHosts {
  return {
    router: { route: async () => ROUTE_LOCAL },
    open: async () => 0,
    closeAll: async () => {},
  };
}
