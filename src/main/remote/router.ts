/*
 * Sends a window request to the backend registered for the session that its arguments name.
 * Without such a backend, or if it does not handle the channel, the request is left to this
 * machine.
 */
import { type RequestRouter, ROUTE_LOCAL } from '#main/core';
import { sessionIdForCall } from './ids.ts';
import type { Log } from './log.ts';

/** Answers the requests of the window for the sessions of one machine. */
export interface RemoteBackend {
  /**
   * Asked before every invoke; false leaves the request to this machine.
   */
  handles(channel: string): boolean;
  invoke(channel: string, args: readonly unknown[]): Promise<unknown>;
}

/** Knows which machine has a session. */
export interface BackendRouter extends Pick<RequestRouter, 'route'> {
  /** Takes the place of an earlier one. */
  registerBackend(sessionId: string, backend: RemoteBackend): void;
  unregisterBackend(sessionId: string): void;
}

export function createBackendRouter({ log }: { log?: Log } = {}): BackendRouter {
  // Keyed by the full remote session id, not by the host key, so each session needs its own
  // registration.
  const backends = new Map<string, RemoteBackend>();

  function resolveBackend(channel: string, args: readonly unknown[]): RemoteBackend | undefined {
    const sessionId = sessionIdForCall(args);
    const backend = sessionId === undefined ? undefined : backends.get(sessionId);
    return backend?.handles(channel) ? backend : undefined;
  }

  return {
    registerBackend: (sessionId, backend) => void backends.set(sessionId, backend),
    unregisterBackend: (sessionId) => void backends.delete(sessionId),

    async route(channel, args) {
      const backend = resolveBackend(channel, args);
      if (!backend) return ROUTE_LOCAL;
      try {
        // The await keeps a rejection inside this try, so that it gets logged.
        return { remote: true, value: await backend.invoke(channel, args) };
      } catch (error) {
        log?.('warn', `remote route failed for ${channel}`, error);
        // A remote failure is not turned into ROUTE_LOCAL, so the request isn't tried here
        // instead.
        throw error;
      }
    },
  };
}
