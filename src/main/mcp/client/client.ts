import { homedir } from 'node:os';
import { messageOf, stableCode } from '#shared/errors';
import { cutText, type JsonRecord, record } from '#shared/values';
import type { CommandPolicy } from '../launch/command.ts';
import { unlessAborted } from './abort.ts';
import { type CreateTransport, McpConnection } from './connection.ts';
import { describeMcpContent } from './content.ts';
import { createHttpTransport } from './http.ts';
import { createStdioTransport } from './stdio.ts';
import { listTools, type McpToolInfo } from './tool-list.ts';
import { MCP_INITIALIZE_PARAMS, mcpError } from './transport.ts';

/** The place of a server: a program to start, or an address. */
export type McpServerPlace =
  | { transport: 'stdio'; command: string; args?: readonly string[] | undefined }
  | { transport: 'http'; url: string };

/** The outcome of a connection or a call, for the log. */
export interface McpAuditEntry {
  pluginId?: string;
  /** The scope and the step, such as "mcp.connect" or "mcp.call". */
  api: string;
  ok: boolean;
  serverId: string;
  transport: 'stdio' | 'http';
  toolCount?: number;
  tool?: string;
  durationMs?: number;
  errorCode?: string;
  message?: string;
}

export interface McpClientOptions {
  server: { id: string } & McpServerPlace;
  /** Variables of a program, or headers for an address. */
  values?: Readonly<Record<string, string>> | undefined;
  /** Working folder of a program, and what a plugin's may not leave; else the user's home. */
  rootPath?: string | undefined;
  /** "confined" where it is left out. */
  commandPolicy?: CommandPolicy | undefined;
  /** The plugin that brings the server. */
  pluginId?: string | undefined;
  /** Throws for an address that may not be asked; redirects are judged, too. */
  assertUrlAllowed?: ((url: string) => void) | undefined;
  audit?: ((entry: McpAuditEntry) => void) | undefined;
  /** "plugin.mcp" where it is left out. */
  auditScope?: string | undefined;
  /** For each step of the handshake: 10 s. */
  connectTimeoutMs?: number | undefined;
  /** For a call: 100 s. */
  callTimeoutMs?: number | undefined;
}

/**
 * One server. It connects when it is needed, and again when the connection was lost; after a
 * failure it is asked anew only by the next call. Failures carry a code and say what is wrong.
 */
export interface McpServerClient {
  /**
   * Its tools. Whoever asks while it connects waits for the same connection. `timeoutMs` holds for
   * each step of the handshake.
   */
  connect(timeoutMs?: number): Promise<McpToolInfo[]>;
  /** The tools of the current connection; nothing without one. */
  getTools(): readonly McpToolInfo[] | undefined;
  /** The result as the server sent it. One that tells of a failure is thrown as "TOOL_FAILED". */
  callTool(name: string, args?: JsonRecord, signal?: AbortSignal): Promise<unknown>;
  /** Fails when the server does not answer, or is not connected. */
  ping(timeoutMs?: number): Promise<void>;
  /** Ends the connection and what waits for it; settles when the server's program has ended. */
  close(): Promise<void>;
}

export const MCP_CONNECT_TIMEOUT_MS = 10_000;
const MCP_CALL_TIMEOUT_MS = 100_000;
const MCP_TOOL_DISCOVERY_TIMEOUT_MS = 30_000;
const PING_TIMEOUT_MS = 5000;
/** Of a failure's message, which may be as long as a result. */
const MAX_LOGGED = 500;

interface Session {
  connection: McpConnection;
  tools: McpToolInfo[];
}

function transportOf(options: McpClientOptions): CreateTransport {
  const { server, values = {}, rootPath = homedir(), commandPolicy, pluginId } = options;
  if (server.transport === 'http') {
    const { assertUrlAllowed } = options;
    return (handlers) =>
      createHttpTransport({ url: server.url, headers: values, assertUrlAllowed }, handlers);
  }
  const { command, args = [] } = server;
  return (handlers) =>
    createStdioTransport(
      { rootPath, commandPolicy, command, args: [...args], env: values, pluginId },
      handlers,
    );
}

export function createMcpServerClient(options: McpClientOptions): McpServerClient {
  const { server, pluginId, audit, auditScope = 'plugin.mcp' } = options;
  const { connectTimeoutMs = MCP_CONNECT_TIMEOUT_MS, callTimeoutMs = MCP_CALL_TIMEOUT_MS } =
    options;
  const createTransport = transportOf(options);
  /** The connection that stands or is being made. */
  let connection: McpConnection | undefined;
  let session: Promise<Session> | undefined;
  let tools: McpToolInfo[] | undefined;

  const report = (step: 'connect' | 'call', entry: Partial<McpAuditEntry>) =>
    audit?.({
      ...(pluginId && { pluginId }),
      api: `${auditScope}.${step}`,
      ok: true,
      serverId: server.id,
      transport: server.transport,
      ...entry,
    });
  const failure = (error: unknown, code: string) => ({
    ok: false,
    errorCode: stableCode(error) ?? code,
    message: cutText(messageOf(error), MAX_LOGGED),
  });

  async function handshake(made: McpConnection, timeoutMs: number): Promise<McpToolInfo[]> {
    await made.open(createTransport);
    await made.request('initialize', MCP_INITIALIZE_PARAMS, timeoutMs);
    await made.notify('notifications/initialized');
    return listTools((params, ms) => made.request('tools/list', params, ms), {
      connectTimeoutMs: timeoutMs,
      discoveryTimeoutMs: MCP_TOOL_DISCOVERY_TIMEOUT_MS,
    });
  }

  async function startSession(made: McpConnection, timeoutMs: number): Promise<Session> {
    try {
      const found = await handshake(made, timeoutMs);
      if (connection === made) tools = found;
      report('connect', { toolCount: found.length });
      return { connection: made, tools: found };
    } catch (error) {
      if (connection === made) forget();
      void made.close('mcp handshake failed');
      report('connect', failure(error, 'MCP_CONNECT_FAILED'));
      throw error;
    }
  }

  /** The next one who needs the server connects anew. */
  function forget(): void {
    connection = undefined;
    session = undefined;
    tools = undefined;
  }

  function getSession(timeoutMs = connectTimeoutMs): Promise<Session> {
    if (session && connection?.isOpen) return session;
    connection = new McpConnection(timeoutMs);
    tools = undefined;
    session = startSession(connection, timeoutMs);
    return session;
  }

  /**
   * A server that was started anew has forgotten the session and refused the call: it is asked
   * again.
   */
  async function ask(used: Session, call: JsonRecord, signal?: AbortSignal): Promise<unknown> {
    const send = (made: Session) =>
      made.connection.request('tools/call', call, callTimeoutMs, signal);
    try {
      return await send(used);
    } catch (error) {
      if (record(record(error)?.data)?.isSessionLost !== true) throw error;
      // Others may still get their answers from it.
      if (connection === used.connection) forget();
      return send(await unlessAborted(() => getSession(), signal));
    }
  }

  return {
    connect: async (timeoutMs) => (await getSession(timeoutMs)).tools,
    getTools: () => (connection?.isOpen ? tools : undefined),

    async callTool(name, args = {}, signal) {
      const used = await unlessAborted(() => getSession(), signal);
      const startedAt = Date.now();
      const call = () => ({ tool: name, durationMs: Date.now() - startedAt });
      try {
        const result = await ask(used, { name, arguments: args }, signal);
        const { isError, content } = record(result) ?? {};
        if (isError === true) {
          throw mcpError('TOOL_FAILED', describeMcpContent(content) || 'mcp tool failed');
        }
        report('call', call());
        return result;
      } catch (error) {
        report('call', { ...call(), ...failure(error, 'MCP_CALL_FAILED') });
        throw error;
      }
    },

    async ping(timeoutMs = PING_TIMEOUT_MS) {
      if (!connection) throw mcpError('UNAVAILABLE', 'mcp server is not connected');
      await connection.request('ping', {}, timeoutMs);
    },

    async close() {
      const open = connection;
      forget();
      await open?.close();
    },
  };
}
