/*
 * Connects the MCP servers a plugin declares and enters their tools into the contributions. `open`
 * checks a server and creates its client, `connect` fetches the tools but only returns a function
 * that enters them, and `registerMcpServers` runs these functions in the manifest's order. The
 * wait for all servers is bounded, so a slow one can enter its tools after registration has
 * returned. A server that is refused is logged and doesn't hold back the others.
 */
import type { Contributions } from '#main/contributions';
import { inTime } from '#main/core';
import type { McpClientOptions, McpServerClient, McpToolInfo } from '#main/mcp';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import {
  CONTRIBUTION_KINDS,
  isNetUrlAllowed,
  type PluginMcpServer,
  pluginMcpToolKey,
  pluginToolName,
  resolveMcpRefs,
  validateMcpServer,
} from '#shared/plugins';
import { record } from '#shared/values';
import { type Audit, createSkipped } from '../api/audit.ts';
import { assertEgress, netDomains } from '../api/network/domains.ts';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';

export interface McpServerRegistrationOptions {
  contributions: Contributions;
  audit: Audit;
  createClient(options: McpClientOptions): McpServerClient;
  /** The settings as the plugin itself reads them. */
  readSettings(run: LoadedPlugin): Promise<Readonly<Record<string, unknown>>>;
  patienceMs?: number;
}

/** A plugin is there after this time also without a server that takes longer. */
const PATIENCE_MS = 3000;

const denied = (message: string) => new CodedError('PERMISSION_DENIED', message);

function assertAllowed(run: LoadedPlugin, server: PluginMcpServer): void {
  const permission = server.transport === 'http' ? 'mcp.server.remote' : 'mcp.server.local';
  if (!run.permissions.has(permission)) throw denied(`missing ${permission}`);
}

/** Connects the MCP servers that plugins bring, and gives the agent their tools. */
export function createMcpServerRegistration(options: McpServerRegistrationOptions) {
  const { contributions, audit, createClient, readSettings, patienceMs = PATIENCE_MS } = options;
  const skipped = createSkipped(audit, 'mcp');
  const { taken: MAX_MCP_SERVERS_PER_PLUGIN } = CONTRIBUTION_KINDS.mcpServers;

  /** Fails with the code that says why the server is not taken. */
  function open(
    run: LoadedPlugin,
    server: PluginMcpServer,
    settings: Readonly<Record<string, unknown>>,
  ) {
    // The checks run from the server's form through permission and address to the settings, and a
    // client is created only when all have passed. The form comes first because the later ones
    // read fields of the server.
    const fault = validateMcpServer(server);
    if (fault) throw new CodedError('PLUGIN_INVALID', fault);
    assertAllowed(run, server);
    const isRemote = server.transport === 'http';
    if (isRemote && !isNetUrlAllowed(server.url, netDomains(run))) {
      throw denied(`endpoint not in manifest.net.domains: ${server.url}`);
    }
    // References to settings stand in the headers of a remote server and in the environment of a
    // local one. One that can't be filled refuses the server instead of connecting it without the
    // value.
    const resolved = resolveMcpRefs(isRemote ? server.headers : server.env, settings);
    if (!resolved.ok) throw new CodedError('CONFIG_MISSING', resolved.error);
    const auditRedirect = (entry: object) =>
      audit({ pluginId: run.id, api: 'plugin.mcp.redirect', ...entry });
    const client = createClient({
      server,
      values: resolved.values,
      rootPath: run.path,
      pluginId: run.id,
      // The declared address was checked above. This hook lets the client have further addresses
      // checked against the plugin's egress rules, and what is logged on the way carries the
      // redirect api name.
      assertUrlAllowed: (url) => assertEgress({ run, audit: auditRedirect }, url),
      audit: (entry) => audit({ ...entry, pluginId: run.id }),
    });
    // Set up before `connect` is called, so a plugin that ends while its server is still
    // connecting closes that client too.
    run.ended.addEventListener('abort', () => void client.close(), { once: true });
    return client;
  }

  function addTool(
    run: LoadedPlugin,
    server: PluginMcpServer,
    client: McpServerClient,
    tool: McpToolInfo,
  ): void {
    const { name, description, inputSchema } = tool;
    const fullName = pluginToolName(run.id, pluginMcpToolKey(server.id, name));
    // A free name counts as the plugin's own, so only a name held by another plugin is a conflict.
    // Full names can collide because different ids may come out alike: `a.b` and `a_b` both give
    // `a_b`.
    const owner = contributions.find('tools', fullName)?.pluginId ?? run.id;
    if (owner !== run.id) {
      const message = `${fullName} belongs to another plugin: ${owner}`;
      skipped(run, 'CONFLICT', { serverId: server.id, message });
      return;
    }
    const label = typeof server.label === 'string' ? server.label : server.id;
    const schema = record(inputSchema);
    contributions.add('tools', run, {
      pluginId: run.id,
      fullName,
      description: description ?? `${label} tool "${name}" (MCP)`,
      risk: 'medium',
      ...(schema && { schema }),
      execute: (args, { signal }) => client.callTool(name, record(args), signal),
    });
  }

  /** Answers what enters the server's tools. The client has logged why there are none. */
  async function connect(
    run: LoadedPlugin,
    server: PluginMcpServer,
    client: McpServerClient,
  ): Promise<() => void> {
    // A failed connection becomes an empty list, so the promise doesn't reject and the shared wait
    // goes on for the other servers.
    const tools = await client.connect().catch(() => []);
    return () => {
      // This may run long after registration, when a slow server answers at last. An ended plugin
      // must get no tools then, since its contributions may already have been released.
      if (run.ended.aborted) return;
      for (const tool of tools) addTool(run, server, client, tool);
    };
  }

  return async function registerMcpServers(run: LoadedPlugin): Promise<void> {
    const declared = run.manifest.contributes?.mcpServers ?? [];
    if (declared.length === 0) return;
    // When the settings can't be read, they count as empty: servers without references still
    // connect, and those that need a value fail in `open`.
    const settings = await readSettings(run).catch(() => ({}));
    run.ended.throwIfAborted();
    const connecting: Promise<() => void>[] = [];
    for (const server of declared) {
      // Only servers that got through `open` are counted, so a refused one takes no place.
      if (connecting.length === MAX_MCP_SERVERS_PER_PLUGIN) {
        skipped(run, 'LIMIT_EXCEEDED', { count: declared.length - MAX_MCP_SERVERS_PER_PLUGIN });
        break;
      }
      try {
        // The connection starts here and is not awaited, so the servers connect side by side.
        // `open` throws at once, which is why the catch below sees its errors.
        connecting.push(connect(run, server, open(run, server, settings)));
      } catch (error) {
        const serverId = String(record(server)?.id ?? '');
        skipped(run, stableCode(error) ?? 'INTERNAL', { serverId, message: messageOf(error) });
      }
    }
    // Waits until all have answered or the patience runs out, whichever is first. With a patience
    // of 3000 ms, a server that needs 5 seconds doesn't hold the plugin up; its tools enter when
    // it answers.
    await inTime(Promise.all(connecting), patienceMs);
    // Whichever answered first, their tools come in the manifest's order: another one would cost the
    // model's cache.
    for (const connected of connecting) void connected.then((enter) => enter());
  };
}
