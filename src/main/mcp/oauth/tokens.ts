/*
 * Keeps one OAuth token per server as a JSON secret at the host, and renews it at the token
 * endpoint when it is nearly due. Storing, clearing, moving and handing out tokens run in a queue
 * per server id, so a renewal's read, request and write stay together. `readStoredToken` and
 * `hasOAuth` read outside that queue. The inner `write` and `clearStoredToken` don't queue, which
 * is why code already holding a turn calls them and not the returned methods.
 */
import { type Backends, createInOrder } from '#main/core';
import { messageOf } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import { type Answer, askForToken, type Log, refusalOf } from './ask.ts';
import type { AssertTlsProtectedUrl } from './discovery.ts';

/** The client as which the application signs in. */
export interface McpOAuthClient {
  clientId: string;
  clientSecret?: string;
  /** The endpoint of the registration, and the addresses that were registered to come back to. */
  registrationEndpoint?: string;
  redirectUris?: string[];
}

/** A sign-in as it is stored. */
export interface McpOAuthToken extends McpOAuthClient {
  /** The address of the server that it is for. Nobody else gets it. */
  serverUrl: string;
  /**
   * Stored with the token so that a renewal needs no new discovery.
   */
  tokenEndpoint: string;
  resource: string;
  accessToken: string;
  refreshToken?: string;
  /** In milliseconds since 1970. */
  expiresAt?: number;
  scope?: string;
}

export interface McpOAuthTokens {
  readStoredToken(serverId: string): Promise<McpOAuthToken | undefined>;
  store(serverId: string, token: McpOAuthToken): Promise<void>;
  clearStoredToken(serverId: string): Promise<void>;
  transferOAuth(serverId: string, newId: string): Promise<void>;
  hasOAuth(serverId: string): Promise<boolean>;
  /** A token that works, renewed where it is about to run out. Never fails. */
  getValidAccessToken(server: { id: string; url: string }): Promise<string | undefined>;
}

/**
 * A token that expires at 10:00:00 counts as due once 9:59:00 has passed, so it doesn't run out on
 * its way to the server.
 */
const REFRESH_AHEAD_MS = 60_000;

const secretRefForMcpOAuth = (serverId: string) => `secret:mcp:${serverId}:oauth`;

/**
 * Takes a number or a numeric string, so 3600 and "3600" both give 3600. Zero, negative and
 * unreadable values give undefined, and the token is then stored without an expiry.
 */
function parseExpiresIn(value: unknown): number | undefined {
  const seconds = typeof value === 'string' ? Number.parseInt(value, 10) : value;
  return typeof seconds === 'number' && Number.isFinite(seconds) && seconds > 0
    ? seconds
    : undefined;
}

/** Reads the token from an endpoint's answer. Fails when there is none. */
export function readGrant(
  { body = {} }: Answer,
  name = 'Token response',
): Pick<McpOAuthToken, 'accessToken' | 'refreshToken' | 'expiresAt' | 'scope'> {
  const { access_token, refresh_token, expires_in, scope } = body as JsonRecord;
  if (typeof access_token !== 'string' || !access_token) {
    throw new Error(`${name} missing access_token`);
  }
  const seconds = parseExpiresIn(expires_in);
  // Members that the answer lacks are left out, not set to undefined. `refreshToken` relies on
  // this when it spreads the result over the former token.
  return {
    accessToken: access_token,
    ...(typeof refresh_token === 'string' && { refreshToken: refresh_token }),
    ...(seconds && { expiresAt: Date.now() + seconds * 1000 }),
    ...(typeof scope === 'string' && { scope }),
  };
}

export function createMcpOAuthTokens({
  backends,
  assertTlsProtectedUrl,
  log,
}: {
  backends: Pick<Backends, 'host'>;
  assertTlsProtectedUrl: AssertTlsProtectedUrl;
  log: Log;
}): McpOAuthTokens {
  /** A renewed token makes the former useless, so what concerns one server happens in turn. */
  const inTurn = createInOrder<string>();

  // A missing secret, broken JSON, a failing host and a record without the two checked strings all
  // look the same to callers: undefined. The other fields are not checked.
  async function readStoredToken(serverId: string): Promise<McpOAuthToken | undefined> {
    try {
      const secret = { secretRef: secretRefForMcpOAuth(serverId) };
      const { value } = await backends.host().call('secrets.getForRuntime', secret);
      const stored = value ? record(JSON.parse(value)) : undefined;
      return typeof stored?.accessToken === 'string' && typeof stored.serverUrl === 'string'
        ? (stored as unknown as McpOAuthToken)
        : undefined;
    } catch {
      return undefined;
    }
  }

  const write = async (serverId: string, token: McpOAuthToken) => {
    const value = JSON.stringify(token);
    await backends.host().call('secrets.set', { secretRef: secretRefForMcpOAuth(serverId), value });
  };

  const clearStoredToken = async (serverId: string) => {
    await backends.host().call('secrets.delete', { secretRef: secretRefForMcpOAuth(serverId) });
  };

  async function refreshToken(serverId: string, token: McpOAuthToken): Promise<McpOAuthToken> {
    assertTlsProtectedUrl(token.tokenEndpoint, 'token_endpoint', token.serverUrl);
    const answer = await askForToken(
      token.tokenEndpoint,
      {
        grant_type: 'refresh_token',
        client_id: token.clientId,
        client_secret: token.clientSecret,
        refresh_token: token.refreshToken,
        resource: token.resource,
      },
      new AbortController().signal,
    );
    if (!answer.ok) {
      log('warn', 'mcp oauth token refresh failed', { serverId, ...refusalOf(answer) });
      // 400 and 401 drop the stored sign-in; after any other status, such as 503, it stays for a
      // later attempt.
      if (answer.status === 400 || answer.status === 401) await clearStoredToken(serverId);
      throw new Error(`Token refresh failed (HTTP ${answer.status})`);
    }
    // The former refresh token and scope survive when the answer names none. The expiry is reset
    // first, because the old one would make the new token look due at every call.
    const renewed = {
      ...token,
      expiresAt: undefined,
      ...readGrant(answer, 'Refresh token response'),
    };
    await write(serverId, renewed);
    return renewed;
  }

  return {
    readStoredToken,
    store: (serverId, token) => inTurn(serverId, () => write(serverId, token)),
    clearStoredToken: (serverId) =>
      inTurn(serverId, () => clearStoredToken(serverId).catch(() => {})),

    async transferOAuth(serverId, newId) {
      if (!serverId || !newId || serverId === newId) return;
      await inTurn(serverId, async () => {
        const token = await readStoredToken(serverId);
        if (!token) return;
        // Written under the new id before the old entry is deleted, so a failed write leaves the
        // token where it was.
        await inTurn(newId, () => write(newId, token));
        await clearStoredToken(serverId);
      });
    },

    async hasOAuth(serverId) {
      try {
        const secret = { secretRef: secretRefForMcpOAuth(serverId) };
        return (await backends.host().call('secrets.has', secret)).has;
      } catch {
        return false;
      }
    },

    getValidAccessToken: ({ id, url }) =>
      inTurn(id, async () => {
        const token = await readStoredToken(id);
        // Compares origins, not whole addresses: a changed path keeps the token, while another
        // scheme, host or port gets none. An address that can't be parsed throws, and the last
        // `catch` turns that into undefined.
        if (!token || new URL(token.serverUrl).origin !== new URL(url).origin) return undefined;
        const isDue =
          token.expiresAt !== undefined && Date.now() > token.expiresAt - REFRESH_AHEAD_MS;
        if (!isDue || !token.refreshToken) return token.accessToken;
        try {
          return (await refreshToken(id, token)).accessToken;
        } catch (error) {
          const message = messageOf(error);
          log('warn', 'failed to refresh mcp oauth token', { serverId: id, message });
          // Read again because the failed renewal may have cleared the entry. After a 401 this
          // gives undefined, after a 503 the former access token.
          return (await readStoredToken(id))?.accessToken;
        }
      }).catch(() => undefined),
  };
}
