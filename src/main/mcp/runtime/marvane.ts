/*
 * Gives the built-in marvane server a client whose address carries the user's provider key, and
 * refuses other servers. `connect` shares one running attempt, in which `open` checks the
 * endpoint, resolves the credential and replaces the inner client if the key or the provider has
 * changed. Tool lists, results, failures and audit entries go through `clean`, which blots the key
 * out. `marvaneCredential` is the source of such a credential: it asks the host for the default
 * provider and its secret.
 */
import type { Backends } from '#main/core';
import { CodedError, stableCode } from '#shared/errors';
import { isBuiltinMarvaneMcp, MARVANE_MCP_URL } from '#shared/host';
import { assertTessaryProvider } from '#shared/models';
import { trimmed } from '#shared/values';
import {
  createMcpServerClient,
  type McpClientOptions,
  type McpServerClient,
} from '../client/client.ts';
import type { McpToolInfo } from '../client/tool-list.ts';

export interface MarvaneCredential {
  providerId: string;
  key: string;
}

/** The key of the service that the user has chosen for their chats. */
export async function marvaneCredential(getHost: Backends['getHost']): Promise<MarvaneCredential> {
  const host = getHost();
  if (!host) throw new Error('HOST_UNAVAILABLE: Host unavailable.');
  const required = () =>
    new Error('MARVANE_KEY_REQUIRED: Configure the default Tessary API key in Settings > Models.');
  const { defaultProviderId: id } = await host.call('settings.get');
  if (!id) throw required();
  const { provider } = await host.call('providers.get', { id });
  if (!provider?.enabled || provider.id !== id) throw required();
  // Comes before the secret is fetched, so a provider that fails here never has its key read.
  assertTessaryProvider(provider);
  const key = trimmed((await host.call('providers.getSecret', { id })).value);
  if (!key) throw required();
  // The choice is read a second time because it may have changed while the key was on its way. If
  // it went from one provider to another, this fails and the former's key is not handed out.
  const settings = await host.call('settings.get');
  if (settings.defaultProviderId !== id) {
    throw new Error('MARVANE_KEY_CHANGED: The selected platform key changed; reconnect marvane.');
  }
  return { providerId: id, key };
}

/** The value without the key, however a server or a failure quotes it. */
function clean<Value>(value: Value, key: string | undefined): Value {
  // Without a key the value itself is answered, not a copy. An empty key would also match between
  // all characters below.
  if (!key) return value;
  const form = new URLSearchParams({ key }).toString().slice('key='.length);
  // For `a b"c` these are `a b"c`, `a%20b%22c`, `a+b%22c` and `a b\"c`; for a key of plain letters
  // and digits all four are the same.
  const forms = [key, encodeURIComponent(key), form, JSON.stringify(key).slice(1, -1)];
  return JSON.parse(JSON.stringify(value ?? null), (_, part) =>
    typeof part === 'string'
      ? forms.reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), part)
      : part,
  );
}

function safeError(error: unknown, key: string | undefined): CodedError {
  // Something thrown that is no `Error` is not quoted at all and gets the fixed text.
  const message = error instanceof Error ? error.message : 'marvane MCP request failed.';
  return new CodedError(stableCode(error), clean(message, key));
}

export interface MarvaneMcpClientOptions {
  /** For the built-in server. Any other is refused, since it would get the key. */
  config: McpClientOptions;
  resolveCredential(): Promise<MarvaneCredential>;
  createClient?: typeof createMcpServerClient;
}

/**
 * `values` must be empty as well, since `create` hands the whole config on and they would travel
 * along with the key.
 */
function assertBuiltinEndpoint({ server, values = {} }: McpClientOptions): void {
  const isBuiltin =
    isBuiltinMarvaneMcp(server) && server.transport === 'http' && server.url === MARVANE_MCP_URL;
  if (isBuiltin && Object.keys(values).length === 0) return;
  throw new Error('MARVANE_ENDPOINT_REQUIRED: marvane credentials require the built-in endpoint.');
}

/**
 * The client of the service's market data. The key travels in the address, so nothing that leaves here
 * quotes it, and no redirect is followed. It is read anew at each connection: another key takes the
 * place of the former at once.
 */
export function createMarvaneMcpClient(options: MarvaneMcpClientOptions): McpServerClient {
  const { config, resolveCredential, createClient = createMcpServerClient } = options;
  let current: (MarvaneCredential & { client: McpServerClient }) | undefined;
  // The attempt that is running, if there is one; it is shared so that two callers do not each
  // read the key and replace the other's client.
  let pending: Promise<McpToolInfo[]> | undefined;
  let isClosed = false;

  const assertOpen = () => {
    if (isClosed) throw new Error('marvane MCP connection is closed.');
  };

  function forget(): void {
    void current?.client.close();
    current = undefined;
  }

  async function guarded<Result>(key: string, work: Promise<Result>): Promise<Result> {
    try {
      return clean(await work, key);
    } catch (error) {
      throw safeError(error, key);
    }
  }

  function create({ key }: MarvaneCredential): McpServerClient {
    const endpoint = new URL(MARVANE_MCP_URL);
    endpoint.searchParams.set('apikey', key);
    // The config is spread first, so the server, the address check and the audit set here win over
    // its own. The server is built from its id and the new address, without further fields of the
    // record.
    return createClient({
      ...config,
      server: { id: config.server.id, transport: 'http', url: endpoint.href },
      assertUrlAllowed(url) {
        if (url === endpoint.href) return;
        throw new Error('MARVANE_REDIRECT_BLOCKED: marvane redirects are not allowed.');
      },
      audit: (entry) => config.audit?.(clean(entry, key)),
    });
  }

  async function open(timeoutMs?: number): Promise<McpToolInfo[]> {
    assertOpen();
    assertBuiltinEndpoint(config);
    const credential = await resolveCredential().catch((error) => {
      // Taken before `forget` clears it, since the failure may quote the former key and has to be
      // cleaned of it.
      const key = current?.key;
      forget();
      throw safeError(error, key);
    });
    // `close` may have come while the key was read. Without this check a new client would outlive
    // it.
    assertOpen();
    if (current?.key !== credential.key || current.providerId !== credential.providerId) {
      forget();
      current = { ...credential, client: create(credential) };
    }
    return guarded(credential.key, current.client.connect(timeoutMs));
  }

  function connect(timeoutMs?: number): Promise<McpToolInfo[]> {
    // A caller who joins a running attempt gets that one's time limit, not their own. It is
    // cleared on success and on failure, so the next call reads the key again.
    pending ??= open(timeoutMs).finally(() => {
      pending = undefined;
    });
    return pending;
  }

  return {
    connect,

    getTools() {
      const tools = current?.client.getTools();
      // Stays undefined while there is no client or it has no list yet, which differs from an
      // empty list.
      return tools && clean(tools, current?.key);
    },

    async callTool(name, args, signal) {
      // Looked at first, so a cancelled call is reported as cancelled even when nothing is
      // connected.
      if (signal?.aborted) {
        throw new CodedError('TOOL_ABORTED', 'TOOL_ABORTED: marvane call cancelled.');
      }
      if (!current) throw new Error('marvane MCP is not connected.');
      return guarded(current.key, current.client.callTool(name, args, signal));
    },

    async ping(timeoutMs) {
      // Connecting first reads the key anew, so after a change of key the ping goes to the new
      // connection.
      await connect();
      // A `close` during the connecting leaves no client, and then nothing is pinged.
      if (current) await guarded(current.key, current.client.ping(timeoutMs));
    },

    async close() {
      isClosed = true;
      forget();
    },
  };
}
