/*
 * Passes requests about MCP servers to the host and then brings the runtime, the sign-ins and the
 * listeners into line with the answer. A change goes to the host first; once that has succeeded,
 * the runtime is refreshed and a plugin event is sent, in that order. Servers that were saved or
 * switched on are tested in the background, so that the request need not wait for a connection.
 * Sign-ins are kept by server id, so a removal first looks whether the id is still in use, and a
 * transfer moves them when the id changes.
 */
import type { Backends, IpcRegistrar, MainEvents } from '#main/core';
import { CodedError, describeError } from '#shared/errors';
import { isBuiltinMarvaneMcp, type McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import type { Place } from '#shared/projects';
import type { McpOAuthManager } from './oauth/manager.ts';
import { parseMcpImport } from './pasted-servers.ts';
import type { UserMcpRuntime } from './runtime/runtime.ts';

export interface McpIpcOptions {
  registrar: IpcRegistrar;
  backends: Pick<Backends, 'host'>;
  events: Pick<MainEvents, 'plugins'>;
  userMcp: Pick<UserMcpRuntime, 'refreshStatuses' | 'test' | 'invalidate'>;
  mcpOAuth: Pick<
    McpOAuthManager,
    'start' | 'cancel' | 'hasOAuth' | 'deleteOAuth' | 'transferOAuth'
  >;
  /** Hands the servers of the current project to the runtime anew. Never fails. */
  refreshUserMcp(): Promise<unknown>;
  currentWorkspacePath(): string | null;
}

/** Registers the requests about the user's MCP servers, which host-core keeps. */
export function registerMcpIpc(options: McpIpcOptions): void {
  const { registrar, events, userMcp, mcpOAuth, refreshUserMcp } = options;
  const { host } = options.backends;

  // Without an id the event has no `pluginId` at all, which is how an import announces several
  // servers at once.
  const tell = (serverId?: string) =>
    events.plugins.emit({ reason: 'mcp', ...(serverId && { pluginId: serverId }) });

  // The refresh comes before the event, so a listener that asks the runtime right away meets the
  // new servers.
  async function changed<Answer>(serverId: string, answer: Answer): Promise<Answer> {
    await refreshUserMcp();
    tell(serverId);
    return answer;
  }

  /** A first start may have to fetch the server, which no prompt should wait for. */
  async function testAside(server: McpServerRecord): Promise<void> {
    // A switched-off server is not connected just because it was saved.
    if (server.enabled !== true) return;
    const statuses = await userMcp.refreshStatuses(options.currentWorkspacePath());
    const isReady = statuses.some(
      ({ serverId, state }) => serverId === server.id && state === 'ready',
    );
    // A test connects anew, which would end what a chat is doing there.
    if (isReady) return;
    await userMcp.test(server);
    tell(server.id);
  }

  // For the built-in server `hasOauth` is false without a lookup, as `&&` stops at its first half.
  const withSignIn = async (status: McpServerStatus): Promise<McpServerStatus> => ({
    ...status,
    hasOauth:
      !isBuiltinMarvaneMcp({ id: status.serverId }) && (await mcpOAuth.hasOAuth(status.serverId)),
  });

  /** Finds a server that the user has agreed to, also when it is switched off. */
  async function findAgreed({ id, level, projectPath }: { id: string } & Place) {
    const { servers } = await host().call('mcp.list', { level, projectPath });
    const server = servers.find((listed) => listed.id === id);
    if (!server) throw new CodedError('NOT_FOUND', `MCP server not found: ${id}`);
    if (!server.toAgreeTo) return server;
    throw new CodedError('PERMISSION_DENIED', `MCP server ${id} has to be switched on first`);
  }

  /** A sign-in goes by the server's id, which one of another level may share. */
  async function isStillUsed(serverId: string): Promise<boolean> {
    const projectPath = options.currentWorkspacePath();
    const places: Place[] = [
      {},
      ...(projectPath ? [{ level: 'project', projectPath } as const] : []),
    ];
    // One failing list rejects the whole, so a sign-in is not deleted on half an answer.
    const lists = await Promise.all(places.map((place) => host().call('mcp.list', place)));
    return lists.some(({ servers }) => servers.some(({ id }) => id === serverId));
  }

  registrar.handle('mcpList', async (place = {}) => {
    const listed = await host().call('mcp.list', place);
    // The runtime gets the present servers before it is asked for statuses, which would otherwise
    // describe the former set.
    await refreshUserMcp();
    const statuses = await userMcp.refreshStatuses(options.currentWorkspacePath());
    return { ...listed, statuses: await Promise.all(statuses.map(withSignIn)) };
  });

  registrar.handle('mcpUpsert', async (server) => {
    const answer = await host().call('mcp.upsert', { server });
    await changed(answer.server.id, answer);
    // Not awaited, and a failure is dropped: the server is saved whatever its test says. A
    // finished test sends a second event.
    void testAside(answer.server).catch(() => {});
    return answer;
  });

  registrar.handle('mcpRemove', async (request) => {
    const answer = await host().call('mcp.remove', request);
    userMcp.invalidate(request.id);
    // Asked after the removal, so the removed record no longer counts. If `known` is global and in
    // the project, removing one keeps the sign-in and removing the other deletes it. A failing
    // deletion does not fail the request.
    if (!(await isStillUsed(request.id))) await mcpOAuth.deleteOAuth(request.id).catch(() => {});
    return changed(request.id, answer);
  });

  registrar.handle('mcpSetEnabled', async (change) => {
    const answer = await host().call('mcp.setEnabled', change);
    if (!change.enabled) userMcp.invalidate(change.id);
    await changed(change.id, answer);
    void testAside(answer.server).catch(() => {});
    return answer;
  });

  registrar.handle('mcpSetScope', async (change) =>
    changed(change.id, await host().call('mcp.setScope', change)),
  );

  registrar.handle('mcpTransfer', async (move) => {
    const answer = await host().call('mcp.transfer', move);
    const { id } = answer.server;
    // The host may answer another id, such as `known-2` for `known`. The sign-in moves before
    // `changed` refreshes the runtime, so it is already there under the new id.
    if (id !== move.id) await mcpOAuth.transferOAuth(move.id, id);
    return changed(id, answer);
  });

  registrar.handle('mcpTest', async (request) => {
    // `findAgreed` throws before anything is connected, both for an unknown id and for a server
    // that still has to be agreed to.
    const status = await userMcp.test(await findAgreed(request));
    tell(request.id);
    return { status: await withSignIn(status) };
  });

  registrar.handle('mcpOauthStart', async (request) => {
    const server = await findAgreed(request);
    if (server.transport === 'http') return mcpOAuth.start(server);
    const message = `MCP server ${server.id} is not an HTTP transport server`;
    throw new CodedError('INVALID_ARGUMENT', message);
  });
  registrar.handle('mcpOauthCancel', ({ loginId, id }) => {
    // An empty or missing `loginId` falls back to `id`; with neither, the answer is `ok: false`
    // and nothing is cancelled.
    const target = loginId || id;
    return { ok: typeof target === 'string' && mcpOAuth.cancel(target) };
  });

  registrar.handle('mcpImport', async ({ text }) => {
    const client = host();
    const { servers, skipped } = parseMcpImport(text ?? '');
    const known = new Set((await client.call('mcp.list')).servers.map(({ id }) => id));
    const imported: McpServerRecord[] = [];
    // Starts with the entries that the parser has turned down, so the caller gets one list of
    // failures.
    const failed: { id: string; code?: string; reason: string }[] = [...skipped];
    for (const server of servers) {
      const { id } = server;
      if (known.has(id)) {
        failed.push({ id, code: 'taken', reason: `"${id}" already exists` });
        continue;
      }
      // Caught for each server, so one that the host refuses does not keep the rest from being
      // imported.
      try {
        imported.push((await client.call('mcp.upsert', { server })).server);
        // Added at once, so a later entry of the same paste with this id is reported as taken and
        // does not overwrite the one just stored.
        known.add(id);
      } catch (error) {
        failed.push({ id, reason: describeError(error) });
      }
    }
    await refreshUserMcp();
    if (imported.length > 0) tell();
    return { imported, failed };
  });
}
