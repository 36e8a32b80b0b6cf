/*
 * Wraps an MCP client for the market data server, whose address carries the user's provider key.
 * `connect` reads the credential each time and makes a new inner client when the key or the
 * provider has changed; `callTool` and `ping` use that client and fail before there is one. Their
 * results and failures, and the audit entries, pass through `withoutKey`. `readServiceKey` gets
 * such a credential from the host's settings and providers.
 */
import type { Backends } from '#main/core';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import { MARKET_DATA_SERVER } from '#shared/host';
import { assertTessaryProvider } from '#shared/models';
import { trimmed } from '#shared/values';
import { createMcpClient, type McpClient, type McpClientOptions } from '../client/client.ts';

interface Credential {
  providerId: string;
  key: string;
}

/** The key of the service that the user has chosen for their chats. */
export async function readServiceKey({ host }: Pick<Backends, 'host'>): Promise<Credential> {
  // Shared by three cases: no default provider, one that is absent or switched off, and a key that
  // is blank.
  const required = () =>
    new Error('MARVANE_KEY_REQUIRED: Configure the default Tessary API key in Settings > Models.');
  const { defaultProviderId: id } = await host().call('settings.get');
  if (!id) throw required();
  const { provider } = await host().call('providers.get', { id });
  if (!provider?.enabled || provider.id !== id) throw required();
  // Stands before the secret is asked for, so the key of a provider that fails this check is not
  // even read.
  assertTessaryProvider(provider);
  const key = trimmed((await host().call('providers.getSecret', { id })).value);
  if (!key) throw required();
  // The user may choose another provider during the calls above. Reading the choice again keeps
  // the key of the former from being used after that.
  const settings = await host().call('settings.get');
  if (settings.defaultProviderId !== id) {
    throw new Error('MARVANE_KEY_CHANGED: The selected platform key changed; reconnect marvane.');
  }
  return { providerId: id, key };
}

/** The value without the key, however a server or a failure quotes it. */
function withoutKey<Value>(value: Value, key: string): Value {
  // Form encoding writes a space as `+`, as the address built in `create` does, where
  // `encodeURIComponent` writes `%20`.
  const form = new URLSearchParams({ key }).toString().slice('key='.length);
  const forms = [key, encodeURIComponent(key), form, JSON.stringify(key).slice(1, -1)];
  // The trip through JSON reaches strings at any depth and answers a copy, with `undefined` turned
  // into null. The key must not be empty, since `replaceAll` would then put the mark between all
  // characters.
  return JSON.parse(JSON.stringify(value ?? null), (_, part) =>
    typeof part === 'string'
      ? forms.reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), part)
      : part,
  );
}

export interface MarketDataOptions {
  readCredential(): Promise<Credential>;
  audit: McpClientOptions['audit'];
  createClient?: typeof createMcpClient;
}

/**
 * The client of the service's market data. The key travels in the address, so nothing that leaves here
 * quotes it, and no redirect is followed. It is read anew at each connection: another key takes the
 * place of the former at once.
 */
export function createMarketDataClient(options: MarketDataOptions): McpClient {
  const { readCredential, audit, createClient = createMcpClient } = options;
  let current: (Credential & { client: McpClient }) | undefined;
  let isClosed = false;

  const assertOpen = () => {
    if (isClosed) throw new Error('marvane MCP connection is closed.');
  };

  function forget(): void {
    void current?.client.close();
    current = undefined;
  }

  // The key comes as an argument because `current` may hold another one, or nothing, by the time
  // the work ends.
  async function guarded<Result>(key: string, work: Promise<Result>): Promise<Result> {
    try {
      return withoutKey(await work, key);
    } catch (error) {
      throw new CodedError(stableCode(error), withoutKey(messageOf(error), key));
    }
  }

  function create({ key }: Credential): McpClient {
    const endpoint = new URL(MARKET_DATA_SERVER.url);
    endpoint.searchParams.set('apikey', key);
    return createClient({
      server: { ...MARKET_DATA_SERVER, url: endpoint.href },
      // Compares with the address of this very client, so not even the same endpoint with another
      // key passes.
      assertUrlAllowed(url) {
        if (url === endpoint.href) return;
        throw new Error('MARVANE_REDIRECT_BLOCKED: marvane redirects are not allowed.');
      },
      audit: (entry) => audit?.(withoutKey(entry, key)),
    });
  }

  return {
    async connect(limitMs) {
      assertOpen();
      // When no key can be had, the connection made with the former one is ended as well.
      const credential = await readCredential().catch((error) => {
        forget();
        throw error;
      });
      // Checked again because `close` may have run during the read; a client made now would be
      // left open with nobody to close it.
      assertOpen();
      // With no current client the first comparison already differs, so the second is reached only
      // when there is one.
      if (current?.key !== credential.key || current.providerId !== credential.providerId) {
        forget();
        current = { ...credential, client: create(credential) };
      }
      return guarded(credential.key, current.client.connect(limitMs));
    },

    currentTools: () => current?.client.currentTools(),

    async callTool(name, args, signal) {
      if (!current) throw new Error('marvane MCP is not connected.');
      return guarded(current.key, current.client.callTool(name, args, signal));
    },

    async ping(limitMs) {
      if (!current) throw new Error('marvane MCP is not connected.');
      await guarded(current.key, current.client.ping(limitMs));
    },

    async close() {
      isClosed = true;
      forget();
    },
  };
}
