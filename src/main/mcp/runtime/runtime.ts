import { inTime } from '#main/core';
import type { Logger } from '#main/log';
import { isBuiltinMarvaneMcp, type McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { userMcpToolName } from '#shared/plugins';
import { isActiveInProject } from '#shared/projects';
import type { LeftOutTool } from '#shared/sidecar';
import { type ContributedFacts, MAX_CONTRIBUTED_TOOLS } from '#shared/tools';
import { fairPart, record } from '#shared/values';
import { unlessAborted } from '../client/abort.ts';
import { McpCallRegistry } from '../client/calls.ts';
import {
  createMcpServerClient,
  type McpAuditEntry,
  type McpClientOptions,
} from '../client/client.ts';
import type { McpToolInfo } from '../client/tool-list.ts';
import { mcpError } from '../client/transport.ts';
import { probedLoginPath } from '../launch/environment.ts';
import { UserMcpEntry, type UserMcpEntryOptions } from './entry.ts';
import { createMarvaneMcpClient, type MarvaneMcpClientOptions } from './marvane.ts';

export interface UserMcpTool extends ContributedFacts {
  /** "mcp_<server>_<tool>": unique among all servers of a project. */
  fullName: string;
  serverId: string;
  toolName: string;
  description: string;
  schema?: Record<string, unknown>;
}

/** The MCP servers that the user has set up. */
export interface UserMcpRuntime {
  /**
   * Takes the place of the project's former list, which turns go by from then on. Servers that none
   * of the last projects has any more are closed, and so are those that were changed.
   */
  setRecords(servers: McpServerRecord[], projectPath: string | null): void;
  /**
   * Connects the servers of a project. One that fails has no tools, and says why in its status. When
   * a model can't take as many tools as there are, each server has to do with the same number.
   */
  toolsForProject(projectPath: string | null): Promise<UserMcpTool[]>;
  callTool(
    fullName: string,
    args: unknown,
    projectPath?: string | null,
    sessionId?: string,
    signal?: AbortSignal,
  ): Promise<unknown>;
  cancelSessionCalls(sessionId: string): void;
  /** The service of a model refuses these tools. They may also be those of plugins. */
  noteLeftOut(tools: readonly LeftOutTool[]): void;
  /**
   * Of the project's servers. Asks those that are connected over the network whether they answer, and
   * waits a moment for that: `onLateChange` tells of those that turn out to be gone, or are connected,
   * later.
   */
  refreshStatuses(projectPath: string | null): Promise<McpServerStatus[]>;
  /** Connects a server anew, also one that is switched off, and gives it time to install itself. */
  test(server: McpServerRecord): Promise<McpServerStatus>;
  /** Closes a server that was removed, switched off or changed, for all projects. */
  invalidate(serverId: string): void;
  disposeAll(): Promise<void>;
}

export interface UserMcpRuntimeOptions {
  logger: Pick<Logger, 'app'>;
  /** The servers that are active in a project now. */
  readServers(projectPath: string | null): Promise<McpServerRecord[]>;
  getValidAccessToken: UserMcpEntryOptions['getValidAccessToken'];
  /** The key for the service's own server. */
  marvaneCredential: MarvaneMcpClientOptions['resolveCredential'];
  onLateChange?(serverId: string): void;
  /** How many tools plugins bring in a project. */
  countPluginTools(projectPath: string | null): number;
}

/** Longest wait of the list of servers for one that is gone. */
const CHECK_MS = 300;
const MAX_ACTIVE_SERVERS = 16;
/** Projects that keep the servers of their own running: the last ones that were worked in. */
const MAX_PROJECTS = 5;
/** Longer than any handshake takes: a test waits for its end. */
const TEST_WAIT_MS = 3 * 60_000;

interface FoundTools {
  server: McpServerRecord;
  tools: readonly McpToolInfo[];
}

/** Two servers with the same key share an entry. */
function keyOf(server: McpServerRecord): string {
  const { id, transport } = server;
  return JSON.stringify(
    transport === 'stdio'
      ? [id, transport, server.command, server.args ?? [], server.env ?? {}, server.folder]
      : [id, transport, server.url, server.headers ?? {}],
  );
}

function toolOf(
  server: McpServerRecord,
  { name, description, inputSchema }: McpToolInfo,
): UserMcpTool {
  const schema = record(inputSchema);
  return {
    fullName: userMcpToolName(server.id, name),
    serverId: server.id,
    toolName: name,
    description: description ?? `${server.label} tool "${name}" (MCP)`,
    ...(schema && { schema }),
  };
}

/** The order in which a server tells of its tools may change; what the model reads must not. */
const byName = (left: McpToolInfo, right: McpToolInfo) =>
  left.name < right.name ? -1 : Number(left.name > right.name);

/** The tools that can be called, by their full names. Two may share one: the first by name has it. */
const callable = ({ server, tools }: FoundTools) =>
  new Map(
    tools
      .toSorted(byName)
      .toReversed()
      .map((tool) => [userMcpToolName(server.id, tool.name), tool]),
  );

export function createUserMcpRuntime(options: UserMcpRuntimeOptions): UserMcpRuntime {
  const { logger, readServers, getValidAccessToken, marvaneCredential, onLateChange } = options;
  /** By project, the latest last; "" has those of no project. */
  const lists = new Map<string, McpServerRecord[]>();
  /** By the key of the server. */
  const entries = new Map<string, UserMcpEntry>();
  const calls = new McpCallRegistry();
  /** By the full name of the tool. What still holds is told again with the next request. */
  const refused = new Map<string, LeftOutTool>();

  const audit = (entry: McpAuditEntry) => logger.app('plugin', 'info', 'mcp.api', { data: entry });

  const createEntry = (server: McpServerRecord) =>
    new UserMcpEntry({
      record: server,
      getValidAccessToken,
      revalidateOnConnect: isBuiltinMarvaneMcp(server),
      createClient(token) {
        const signedIn = token && { authorization: `Bearer ${token}` };
        const config: McpClientOptions = {
          server,
          rootPath: server.folder,
          commandPolicy: 'trusted',
          values: server.transport === 'stdio' ? server.env : { ...server.headers, ...signedIn },
          audit,
          auditScope: 'mcp',
        };
        return isBuiltinMarvaneMcp(server)
          ? createMarvaneMcpClient({ config, resolveCredential: marvaneCredential })
          : createMcpServerClient(config);
      },
      onFailed: (serverId, message) =>
        logger.app('plugin', 'warn', 'user mcp server failed to connect', {
          data: { serverId, message },
        }),
    });

  function entryOf(server: McpServerRecord): UserMcpEntry {
    const key = keyOf(server);
    const entry = entries.get(key) ?? createEntry(server);
    entries.set(key, entry);
    return entry;
  }

  function activeIn(projectPath: string | null | undefined): McpServerRecord[] {
    const listed = lists.get(projectPath ?? '') ?? [];
    return listed.filter((server) => isActiveInProject(server, projectPath));
  }

  /** Makes a project the one that was worked in last. */
  function touch(project = '', listed = lists.get(project) ?? []): void {
    lists.delete(project);
    lists.set(project, listed);
  }

  function closeUnlisted(): void {
    const kept = new Set([...lists.values()].flat().map(keyOf));
    for (const [key, entry] of entries) {
      if (kept.has(key)) continue;
      entries.delete(key);
      void entry.dispose();
    }
  }

  function setRecords(listed: McpServerRecord[], projectPath: string | null): void {
    touch(projectPath ?? undefined, structuredClone(listed));
    const [oldest] = lists.keys();
    if (lists.size > MAX_PROJECTS && oldest !== undefined) lists.delete(oldest);
    // The first prompt need not wait for it.
    if (listed.some(({ transport }) => transport === 'stdio')) void probedLoginPath();
    closeUnlisted();
  }

  function findDiscovered(fullName: string, projectPath: string | null) {
    for (const server of activeIn(projectPath)) {
      const tools = entries.get(keyOf(server))?.discoveredTools ?? [];
      const tool = callable({ server, tools }).get(fullName);
      if (tool) return { server, tool };
    }
    return undefined;
  }

  /**
   * A turn can outlast what it was offered from: enough other projects were worked in since, or the
   * server was changed and is only starting.
   */
  async function findTool(fullName: string, projectPath: string | null) {
    const known = findDiscovered(fullName, projectPath);
    if (known) return known;
    setRecords(await readServers(projectPath), projectPath);
    await Promise.all(activeIn(projectPath).map((server) => entryOf(server).connect()));
    const found = findDiscovered(fullName, projectPath);
    if (found) return found;
    throw mcpError('TOOL_NOT_FOUND', `unknown mcp tool: ${fullName}`);
  }

  /** Parts the tools of a project's servers into those that a model gets, and the rest. */
  function sortOut(found: readonly FoundTools[], projectPath: string | null) {
    const isOurs = ({ server }: FoundTools) => isBuiltinMarvaneMcp(server);
    const taken = found.filter(isOurs).reduce((sum, { tools }) => sum + tools.length, 0);
    const room = MAX_CONTRIBUTED_TOOLS - options.countPluginTools(projectPath) - taken;
    const sizes = found.filter((one) => !isOurs(one)).map(({ tools }) => tools.length);
    const part = fairPart(sizes, Math.max(0, room));
    return found.map((one) => {
      const { server } = one;
      const known = new Set(callable(one).values());
      const tools = one.tools.filter((tool) => known.has(tool));
      const count = isOurs(one) ? tools.length : part;
      // Servers tell of their chief tools first.
      const offered = tools.slice(0, count).toSorted(byName);
      return { server, offered, crowdedOut: tools.slice(count) };
    });
  }

  /** The status of each server of the project, with the tools that models don't get. */
  function statusesOf(projectPath: string | null): McpServerStatus[] {
    const listed = lists.get(projectPath ?? '') ?? [];
    const admitted = activeIn(projectPath).slice(0, MAX_ACTIVE_SERVERS);
    const found = admitted.map((server) => {
      const { status, discoveredTools } = entryOf(server);
      return { server, tools: status.state === 'ready' ? discoveredTools : [] };
    });
    const sorted = new Map(sortOut(found, projectPath).map((one) => [one.server, one]));
    return listed.map((server) => {
      const { offered = [], crowdedOut = [] } = sorted.get(server) ?? {};
      const leftOut = [
        ...crowdedOut.map(({ name }) => ({ toolName: name })),
        ...offered.flatMap(({ name }) => {
          const refusedBy = refused.get(userMcpToolName(server.id, name));
          return refusedBy ? { toolName: name, refusedBy } : [];
        }),
      ];
      return { ...entryOf(server).status, ...(leftOut.length > 0 && { leftOut }) };
    });
  }

  return {
    setRecords,

    async toolsForProject(projectPath) {
      const active = activeIn(projectPath);
      const admitted = active.slice(0, MAX_ACTIVE_SERVERS);
      if (active.length > admitted.length) {
        logger.app('plugin', 'warn', 'user mcp servers skipped over the active cap', {
          data: { limit: MAX_ACTIVE_SERVERS, skipped: active.length - admitted.length },
        });
      }
      const found = await Promise.all(
        admitted.map(async (server) => {
          const tools = await entryOf(server).connect();
          return { server, tools };
        }),
      );
      // Of two that are called the same, the first is the one that is run.
      const unique = new Map<string, UserMcpTool>();
      for (const { server, offered } of sortOut(found, projectPath)) {
        for (const info of offered) {
          const tool = toolOf(server, info);
          if (!unique.has(tool.fullName)) unique.set(tool.fullName, tool);
        }
      }
      return [...unique.values()];
    },

    callTool: (fullName, args, projectPath, sessionId, stop) =>
      calls.run(
        sessionId,
        async (signal) => {
          const project = projectPath ?? null;
          const { server, tool } = await unlessAborted(() => findTool(fullName, project), signal);
          touch(projectPath ?? undefined);
          const entry = entryOf(server);
          const tools = await unlessAborted(() => entry.connect(), signal);
          if (!activeIn(projectPath).some((other) => keyOf(other) === keyOf(server))) {
            const message = `mcp server ${server.id} is not active for this session`;
            throw mcpError('TOOL_NOT_FOUND', message);
          }
          if (tools.length > 0 && !tools.some(({ name }) => name === tool.name)) {
            throw mcpError('TOOL_NOT_FOUND', `unknown mcp tool: ${fullName}`);
          }
          return entry.call(tool.name, record(args) ?? {}, signal);
        },
        stop,
      ),

    cancelSessionCalls: (sessionId) => calls.cancelSession(sessionId),

    async refreshStatuses(projectPath) {
      const listed = (lists.get(projectPath ?? '') ?? []).map(entryOf);
      let answered: McpServerStatus[] | undefined;
      const checks = listed.map(async (entry, index) => {
        await entry.refreshStatus();
        const { serverId, state } = entry.status;
        if (answered && answered[index]?.state !== state) onLateChange?.(serverId);
      });
      await inTime(Promise.all(checks), CHECK_MS);
      answered = statusesOf(projectPath);
      return answered;
    },

    noteLeftOut(tools) {
      const news = tools.filter(({ name, reason }) => (refused.get(name)?.reason ?? '') !== reason);
      if (news.length === 0) return;
      for (const tool of news) {
        if (tool.reason) refused.set(tool.name, tool);
        else refused.delete(tool.name);
      }
      logger.app('plugin', 'warn', 'a model refuses tools, or takes them again', { data: news });
      for (const { id } of [...lists.values()].flat()) {
        const start = userMcpToolName(id, '');
        if (news.some(({ name }) => name.startsWith(start))) onLateChange?.(id);
      }
    },

    async test(server) {
      const key = keyOf(server);
      refused.clear();
      void entries.get(key)?.dispose();
      const tested = createEntry(server);
      entries.set(key, tested);
      await tested.connect(TEST_WAIT_MS);
      closeUnlisted();
      return tested.status;
    },

    invalidate(serverId) {
      refused.clear();
      for (const [project, listed] of lists) {
        lists.set(
          project,
          listed.filter(({ id }) => id !== serverId),
        );
      }
      closeUnlisted();
    },

    async disposeAll() {
      calls.cancelAll();
      lists.clear();
      const open = [...entries.values()];
      entries.clear();
      await Promise.all(open.map((entry) => entry.dispose()));
    },
  };
}
