import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { type Backends, withTimeLimit } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import { isBuiltinMarvaneMcp, type McpServerRecord } from '#shared/host';
import type { McpOAuthEvent, McpServerStatus } from '#shared/ipc';
import { askForToken, type Log, refusalOf } from './ask.ts';
import { type Callback, CallbackError, type CallbackPage, openCallback } from './callback.ts';
import {
  assertOwnCode,
  createAssertTlsProtectedUrl,
  discoverMetadata,
  type McpOAuthMetadata,
} from './discovery.ts';
import { chooseClient, preferredLoopbackPort } from './registration.ts';
import { createMcpOAuthTokens, type McpOAuthClient, readGrant } from './tokens.ts';

/** Signs the user in to servers that want it, in the browser, and keeps what comes of it. */
export interface McpOAuthManager {
  /**
   * Begins in the background, and ends an earlier sign-in to the same server. What comes of it is
   * told in events.
   */
  start(server: McpServerRecord): { ok: true; loginId: string };
  /** By the sign-in's id or the server's. False when nobody is signing in there. */
  cancel(id: string): boolean;
  /** A token that works; nothing where nobody has signed in. Never fails. */
  getValidAccessToken(server: McpServerRecord): Promise<string | undefined>;
  hasOAuth(serverId: string): Promise<boolean>;
  /** For a server that was removed. */
  deleteOAuth(serverId: string): Promise<void>;
  /** For a server that has got another id. */
  transferOAuth(serverId: string, newId: string): Promise<void>;
  disposeAll(): void;
}

export interface McpOAuthManagerDeps {
  backends: Pick<Backends, 'host'>;
  logger: Pick<Logger, 'app'>;
  /** Whether the user's own endpoints may be asked without encryption. */
  allowInsecureUserEndpointsEnabled(): boolean;
  /** Opens the browser. */
  openExternal(url: string): Promise<void>;
  renderHtml: CallbackPage;
  emit(event: McpOAuthEvent): void;
  /** Connects the server with its new token. */
  onAuthorized(server: McpServerRecord): Promise<McpServerStatus>;
}

const DEFAULT_AUTH_TIMEOUT_MS = 5 * 60_000;

/** The page of the service on which the user agrees. */
function consentPage(
  metadata: McpOAuthMetadata,
  fields: { clientId: string; redirectUri: string; state: string; verifier: string },
): string {
  const page = new URL(metadata.authorizationEndpoint);
  const [first] = metadata.scopesSupported;
  const scope = metadata.scopesSupported.includes('default') ? 'default' : first;
  const asked = {
    response_type: 'code',
    client_id: fields.clientId,
    redirect_uri: fields.redirectUri,
    state: fields.state,
    code_challenge: createHash('sha256').update(fields.verifier).digest('base64url'),
    code_challenge_method: 'S256',
    resource: metadata.resource,
    ...(scope && { scope }),
  };
  for (const [name, value] of Object.entries(asked)) page.searchParams.set(name, value);
  return page.href;
}

/** The code that the browser brings. Fails when the service or the user has refused. */
function codeIn(params: URLSearchParams): string {
  const error = params.get('error');
  if (error) {
    const description = params.get('error_description');
    const text = description ? `${error}: ${description}` : error;
    throw new CallbackError(
      `OAuth authorization error: ${text}`,
      400,
      `Authorization error: ${text}`,
    );
  }
  const code = params.get('code');
  if (!code) throw new CallbackError('Invalid OAuth callback: missing code', 400);
  return code;
}

interface McpOAuthLogin {
  loginId: string;
  serverId: string;
  cancelling: AbortController;
  finished: Promise<void>;
}

export function createMcpOAuthManager(options: McpOAuthManagerDeps): McpOAuthManager {
  const { backends, logger, openExternal, renderHtml, emit, onAuthorized } = options;
  const log: Log = (level, message, data) => logger.app('plugin', level, message, { data });
  const assertTlsProtectedUrl = createAssertTlsProtectedUrl(
    options.allowInsecureUserEndpointsEnabled,
  );
  const tokens = createMcpOAuthTokens({ backends, assertTlsProtectedUrl, log });
  const pendingLogins = new Set<McpOAuthLogin>();
  /**
   * Servers whose last sign-in came to nothing. Their services may have forgotten the registration,
   * which only the page in the browser says, so the next sign-in makes a new one.
   */
  const toRegisterAnew = new Set<string>();
  const find = (id: string) =>
    [...pendingLogins].find((login) => login.loginId === id) ??
    [...pendingLogins].find((login) => login.serverId === id);

  /** Has the user agree in the browser, and stores the token that follows. */
  async function signInWith(
    callback: Callback,
    server: { id: string; url: string },
    metadata: McpOAuthMetadata,
    client: McpOAuthClient,
    signal: AbortSignal,
    tellPage: (url: string, opened: boolean) => void,
  ): Promise<void> {
    const { redirectUri } = callback;
    const state = randomBytes(16).toString('hex');
    const verifier = randomBytes(32).toString('base64url');
    const take = async (params: URLSearchParams) => {
      await assertOwnCode(params.get('iss'), metadata, assertTlsProtectedUrl, signal);
      const answer = await askForToken(
        metadata.tokenEndpoint,
        {
          grant_type: 'authorization_code',
          client_id: client.clientId,
          client_secret: client.clientSecret,
          code: codeIn(params),
          redirect_uri: redirectUri,
          code_verifier: verifier,
          resource: metadata.resource,
        },
        signal,
      );
      if (!answer.ok) {
        const { status } = answer;
        log('warn', 'mcp oauth token exchange failed', refusalOf(answer));
        throw new CallbackError(
          `OAuth token exchange failed (HTTP ${status})`,
          500,
          `Token exchange failed (${status})`,
        );
      }
      signal.throwIfAborted();
      await tokens.store(server.id, {
        ...client,
        serverUrl: server.url,
        tokenEndpoint: metadata.tokenEndpoint,
        resource: metadata.resource,
        ...readGrant(answer),
      });
    };
    const done = callback.answer(state, take, signal);
    const { clientId } = client;
    const page = consentPage(metadata, { clientId, redirectUri, state, verifier });
    const { origin, pathname } = new URL(page);
    log('info', 'opening browser for mcp oauth', { serverId: server.id, url: origin + pathname });
    const opened = openExternal(page).then(
      () => true,
      () => false,
    );
    // A browser that comes back has shown the page, whatever became of its opening.
    void opened.then((isOpen) => tellPage(page, isOpen));
    await done;
  }

  async function run(
    server: McpServerRecord & { transport: 'http' },
    signal: AbortSignal,
    tell: (event: { kind: 'authUrl'; url: string; opened: boolean }) => void,
  ): Promise<void> {
    const metadata = await discoverMetadata(server.url, assertTlsProtectedUrl, signal);
    const earlier = await tokens.readStoredToken(server.id);
    const callback = await openCallback(preferredLoopbackPort(earlier), renderHtml);
    try {
      const known = toRegisterAnew.has(server.id) ? undefined : earlier;
      toRegisterAnew.add(server.id);
      const client = await chooseClient(metadata, known, callback.redirectUri, { signal, log });
      await signInWith(callback, server, metadata, client, signal, (url, opened) =>
        tell({ kind: 'authUrl', url, opened }),
      );
      toRegisterAnew.delete(server.id);
    } finally {
      callback.close();
    }
  }

  async function signIn(server: McpServerRecord, login: McpOAuthLogin): Promise<void> {
    const about = { loginId: login.loginId, serverId: server.id };
    const cancelled = login.cancelling.signal;
    const limited = withTimeLimit(cancelled, DEFAULT_AUTH_TIMEOUT_MS);
    try {
      emit({ ...about, kind: 'progress', message: 'Discovering metadata…' });
      if (server.transport !== 'http') {
        throw new Error(`MCP server ${server.id} is not an HTTP transport server`);
      }
      await run(server, limited, (event) => emit({ ...about, ...event }));
      const status = await onAuthorized(server);
      emit({ ...about, kind: 'done', status: { ...status, hasOauth: true } });
    } catch (error) {
      if (cancelled.aborted) return emit({ ...about, kind: 'cancelled' });
      const message = limited.aborted ? 'OAuth authorization timed out' : messageOf(error);
      log('warn', 'mcp oauth login failed', { serverId: server.id, message });
      emit({ ...about, kind: 'error', message });
    }
  }

  function cancel(id: string): boolean {
    const login = find(id);
    login?.cancelling.abort();
    return login !== undefined;
  }

  return {
    start(server) {
      const earlier = find(server.id);
      earlier?.cancelling.abort();
      const login: McpOAuthLogin = {
        loginId: randomUUID(),
        serverId: server.id,
        cancelling: new AbortController(),
        finished: Promise.resolve(),
      };
      pendingLogins.add(login);
      login.finished = (earlier?.finished ?? Promise.resolve())
        .then(() => signIn(server, login))
        .finally(() => pendingLogins.delete(login));
      return { ok: true, loginId: login.loginId };
    },

    cancel,

    getValidAccessToken: async (server) =>
      server.transport === 'http' && !isBuiltinMarvaneMcp(server)
        ? tokens.getValidAccessToken(server)
        : undefined,
    hasOAuth: tokens.hasOAuth,

    async deleteOAuth(serverId) {
      cancel(serverId);
      await tokens.clearStoredToken(serverId);
    },

    transferOAuth: tokens.transferOAuth,

    disposeAll() {
      for (const { cancelling } of pendingLogins) cancelling.abort();
    },
  };
}
