import { inTime } from '#main/core';
import { messageOf } from '#shared/errors';
import type { McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { cutText, type JsonRecord, record } from '#shared/values';
import { MCP_CONNECT_TIMEOUT_MS, type McpServerClient } from '../client/client.ts';
import type { McpToolInfo } from '../client/tool-list.ts';
import { mcpError } from '../client/transport.ts';

const MAX_MESSAGE = 500;
/** For each step of a handshake: `npx` may have to fetch the server first. */
const START_TIMEOUT_MS = 60_000;
/** A failure is not looked into again for so long: the news of it has the list read anew. */
const RECHECK_PAUSE_MS = 2000;

export interface UserMcpEntryOptions {
  record: McpServerRecord;
  /** Makes a client that has not connected; `token` is that of the user's sign-in. */
  createClient(token?: string): McpServerClient;
  /** Never fails. Answers nothing where nobody has signed in. */
  getValidAccessToken(server: McpServerRecord): Promise<string | undefined>;
  /** The client decides by itself, at each use, whether to connect anew. */
  revalidateOnConnect?: boolean;
  onFailed(serverId: string, message: string): void;
}

const isUnauthorized = (error: unknown) => record(record(error)?.data)?.status === 401;

/**
 * One server as the user has set it up. It connects when it is needed. One that could not be
 * connected is left alone until the user tests it.
 */
export class UserMcpEntry {
  readonly #options: UserMcpEntryOptions;
  #client: McpServerClient | undefined;
  #oauthToken: string | undefined;
  #connecting: Promise<readonly McpToolInfo[]> | undefined;
  #connectingSince = 0;
  #discoveredTools: readonly McpToolInfo[] = [];
  #status: McpServerStatus;
  #statusRefresh: Promise<void> | undefined;
  /** The calls that run on the present connection. */
  #calls = new Set<Promise<unknown>>();
  /** Former connections, on which calls still run. */
  readonly #retiring = new Set<McpServerClient>();
  #isDisposed = false;

  constructor(options: UserMcpEntryOptions) {
    this.#options = options;
    this.#status = this.#newStatus('idle');
  }

  get status(): McpServerStatus {
    return { ...this.#status };
  }

  /** The tools of the last connection, also after that was lost. */
  get discoveredTools(): readonly McpToolInfo[] {
    return this.#discoveredTools;
  }

  /**
   * Answers the server's tools, or none where it cannot be connected. Never fails. A prompt waits
   * ten seconds, counted from the server's start, and goes on without the tools of one that takes
   * longer.
   */
  async connect(waitMs = MCP_CONNECT_TIMEOUT_MS): Promise<readonly McpToolInfo[]> {
    const token = await this.#options.getValidAccessToken(this.#options.record);
    if (this.#client && token !== this.#oauthToken) {
      this.#retire(this.#client);
      this.#status = this.#newStatus('idle');
    }
    if (this.#isDisposed) return [];
    if (this.#connecting) return this.#join(this.#connecting, waitMs);
    if (!this.#options.revalidateOnConnect) {
      if (this.#status.state === 'failed') return [];
      const tools = this.#client?.getTools();
      if (tools) return tools;
    }
    this.#oauthToken = token;
    this.#client ??= this.#options.createClient(token);
    this.#connectingSince = Date.now();
    // A live connection that is only looked at goes on serving others.
    if (this.#status.state !== 'ready' || !this.#client.getTools()) {
      this.#status = { ...this.#status, state: 'connecting', updatedAt: Date.now() };
    }
    const connecting = this.#handshake(this.#client).finally(() => {
      if (this.#connecting === connecting) this.#connecting = undefined;
    });
    this.#connecting = connecting;
    return this.#join(connecting, waitMs);
  }

  async #join(connecting: Promise<readonly McpToolInfo[]>, waitMs: number) {
    const waited = Date.now() - this.#connectingSince;
    return (await inTime(connecting, Math.max(0, waitMs - waited))) ?? [];
  }

  /** Fails with the reason, in words that the agent can use. */
  async call(tool: string, args: JsonRecord, signal?: AbortSignal): Promise<unknown> {
    const client = this.#client;
    if (!client || this.#status.state !== 'ready') {
      const { message } = this.#status;
      const reason = message ? `: ${message}` : '';
      throw mcpError('UNAVAILABLE', `mcp server ${this.#status.serverId} is unavailable${reason}`);
    }
    const calls = this.#calls;
    const call = client.callTool(tool, args, signal);
    calls.add(call);
    try {
      return await call;
    } catch (error) {
      if (client === this.#client && isUnauthorized(error)) this.#fail(error);
      throw error;
    } finally {
      calls.delete(call);
    }
  }

  /** The next use connects anew; what still runs on the connection comes to its end. */
  #retire(client: McpServerClient): void {
    const calls = this.#calls;
    this.#calls = new Set();
    this.#client = undefined;
    this.#connecting = undefined;
    this.#retiring.add(client);
    void Promise.allSettled(calls).then(async () => {
      this.#retiring.delete(client);
      await client.close();
    });
  }

  /**
   * Finds out whether a connected server still answers. Programs say by themselves when they end.
   * Connects one that checks itself.
   */
  refreshStatus(): Promise<void> {
    this.#statusRefresh ??= this.#refresh().finally(() => {
      this.#statusRefresh = undefined;
    });
    return this.#statusRefresh;
  }

  async #refresh(): Promise<void> {
    const { record: server, getValidAccessToken, revalidateOnConnect } = this.#options;
    if (revalidateOnConnect) {
      const { state, updatedAt } = this.#status;
      if (state === 'failed' && Date.now() - updatedAt < RECHECK_PAUSE_MS) return;
      await this.connect();
      // That waits no longer than a prompt does.
      await this.#connecting;
    }
    if (server.transport !== 'http' || this.#status.state !== 'ready') return;
    const client = this.#client;
    const token = await getValidAccessToken(server);
    // The next use connects with the renewed one. The server may refuse the former already.
    if (token && token !== this.#oauthToken) return;
    try {
      await client?.ping();
    } catch (error) {
      // Many servers answer nothing else while they work on a call.
      if (client === this.#client && this.#calls.size === 0) this.#fail(error);
    }
  }

  /** Settles when its program has ended. */
  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await Promise.all([this.#forget(), ...[...this.#retiring].map((client) => client.close())]);
  }

  async #forget(): Promise<void> {
    const client = this.#client;
    this.#client = undefined;
    this.#connecting = undefined;
    await client?.close();
  }

  async #handshake(client: McpServerClient): Promise<readonly McpToolInfo[]> {
    try {
      const tools = await client.connect(START_TIMEOUT_MS);
      if (client !== this.#client) return [];
      this.#discoveredTools = tools;
      this.#status = {
        ...this.#newStatus('ready'),
        toolCount: tools.length,
        toolNames: tools.map(({ name }) => name),
        authRequired: false,
      };
      return tools;
    } catch (error) {
      if (client !== this.#client) return [];
      this.#fail(error);
      this.#options.onFailed(this.#status.serverId, messageOf(error));
      return [];
    }
  }

  #fail(error: unknown): void {
    this.#status = {
      ...this.#newStatus('failed'),
      message: cutText(messageOf(error), MAX_MESSAGE),
      authRequired: isUnauthorized(error),
    };
  }

  #newStatus(state: McpServerStatus['state']): McpServerStatus {
    return { serverId: this.#options.record.id, state, toolCount: 0, updatedAt: Date.now() };
  }
}
