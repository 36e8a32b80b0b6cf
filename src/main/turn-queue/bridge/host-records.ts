/*
 * Gives the engine its queue storage and its view of sessions, both by calls to the host. Queue
 * changes go through `requireHost` and fail when no host runs, while listing the whole queue and
 * looking up a session do without one. Nothing is cached here, so each call asks the host again.
 */
import { askAgain, type Backends } from '#main/core';
import { normalizeGlobalPermissionMode, type SessionRecord } from '#shared/chat';
import type { HostClient } from '#shared/host';
import { RacpError } from '#shared/racp';
import type { QueueStore, SessionsPort } from '../engine/ports.ts';

/** Fails with "AGENT_UNAVAILABLE", which passes. */
export function requireHost({ getHost }: Backends): HostClient {
  const host = getHost();
  if (!host) throw new RacpError('AGENT_UNAVAILABLE', 'host is not running', { retriable: true });
  return host;
}

/** The engine's queues, kept by host-core. */
export function createHostQueueStore(backends: Backends): QueueStore {
  // Looked up for each call, so the store can be created before a host runs.
  const host = () => requireHost(backends);
  return {
    async list() {
      // An empty list can therefore also mean that no host is running.
      const answer = await backends.getHost()?.call('session.queueList');
      return answer?.entries ?? [];
    },
    async push(record) {
      await host().call('session.queuePush', record);
    },
    async has(sessionId, id) {
      // Unlike `list`, this throws without a host, so false means that the host answered and does
      // not have the entry.
      const { entries } = await host().call('session.queueList', { sessionId });
      return entries.some((entry) => entry.id === id);
    },
    remove: async (id) => (await host().call('session.queueRemove', { id })).removed,
    prioritize: async (id) =>
      (await host().call('session.queuePrioritize', { id })).entry?.priority,
    async demote(id) {
      await host().call('session.queueDemote', { id });
    },
    reorder: async (id, direction) =>
      (await host().call('session.queueReorder', { id, direction })).moved,
  };
}

/** Sessions as the engine needs them, without their transcripts. */
export function createHostSessionPort(
  backends: Backends,
  isArchived: (session: SessionRecord) => boolean,
): SessionsPort {
  return {
    async get(sessionId) {
      const request = { id: sessionId, messageLimit: 1, contentLimit: 1 };
      const answer = await askAgain(
        backends,
        async () => await backends.getHost()?.call('session.get', request),
      );
      // Null covers both an unknown session and no answer from a host.
      if (!answer?.session) return null;
      const { id, title, projectId, projectPath, mode, planningState, createdAt, updatedAt } =
        answer.session;
      // The last non-empty part of the path, with either separator: "/work/app/" splits into "",
      // "work", "app", "" and gives "app". A bare "/" gives nothing, and the label is left out.
      const workspaceLabel = projectPath?.split(/[\\/]/).findLast(Boolean);
      return {
        id,
        title,
        ...(projectId && { projectId }),
        ...(workspaceLabel && { workspaceLabel }),
        mode,
        permissionMode: normalizeGlobalPermissionMode(answer.session.permissionMode),
        planningState,
        isArchived: isArchived(answer.session),
        createdAt,
        updatedAt,
      };
    },
  };
}
