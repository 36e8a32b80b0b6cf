/*
 * Drives the sign-in manager from start to finish over real loopback HTTP, with one local server
 * playing the MCP server, its authorization server and the token endpoint. A test starts a
 * sign-in, `browse` stands in for the browser by fetching the page, and the redirect leads to the
 * manager's own callback. Results come back through the `events`, `logged` and `secrets` that the
 * manager's options fill. The state in `service` and `documents` is shared, so `beforeEach` resets
 * most of `service`, and a test that swaps a document must put it back.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import type { HostClient, McpServerRecord } from '#shared/host';
import type { McpOAuthEvent } from '#shared/ipc';
import { createMcpOAuthManager, type McpOAuthManager } from './manager.ts';

/** A service that signs people in for a server on the same host. */
const service = {
  url: '',
  resource: '',
  /** Seconds that a token works. */
  lifetime: 3600,
  refreshStatus: 200,
  granted: 0,
  challenge: '',
  refreshes: [] as (string | null)[],
};

/**
 * Functions rather than plain objects, because the port in `service.url` is known only after
 * listening, and tests change the answers between requests. The client secret holds a slash,
 * quotes, a plus and a percent sequence, so JSON and form encoding each write it differently.
 */
const documents: Record<string, () => object> = {
  '/.well-known/oauth-protected-resource/mcp': () => ({ resource: service.resource }),
  '/.well-known/oauth-authorization-server': () => ({
    authorization_endpoint: `${service.url}/authorize`,
    token_endpoint: `${service.url}/token`,
    registration_endpoint: `${service.url}/register`,
    scopes_supported: ['read', 'default'],
  }),
  '/register': () => ({ client_id: 'registered', client_secret: 'client/"secret"+%2F' }),
};

const bodyOf = async (request: IncomingMessage) => {
  let body = '';
  for await (const piece of request) body += piece;
  return new URLSearchParams(body);
};

const server = createServer(async (request, response) => {
  const { pathname, searchParams } = new URL(request.url ?? '', service.url);
  const answer = (status: number, body: object) =>
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  if (pathname === '/authorize') {
    // Kept for the later request to `/token`, which must bring the verifier that hashes to this
    // value.
    service.challenge = searchParams.get('code_challenge') ?? '';
    const back = new URL(searchParams.get('redirect_uri') ?? '');
    back.searchParams.set('code', `code for ${searchParams.get('scope')}`);
    back.searchParams.set('state', searchParams.get('state') ?? '');
    // Names the issuer, which makes the manager compare the token endpoint of this issuer with the
    // one it is about to send the code to.
    back.searchParams.set('iss', service.url);
    response.writeHead(302, { location: back.href }).end();
    return;
  }
  if (pathname === '/token') {
    const fields = await bodyOf(request);
    const isRefresh = fields.get('grant_type') === 'refresh_token';
    if (isRefresh) service.refreshes.push(fields.get('refresh_token'));
    const verifier = createHash('sha256').update(fields.get('code_verifier') ?? '');
    // PKCE: the base64url SHA-256 of the verifier must equal the challenge seen at `/authorize`. A
    // refresh carries no verifier and skips this. The code itself is not compared, so a wrong one
    // fails only where `/authorize` was not visited.
    const isProven = isRefresh || verifier.digest('base64url') === service.challenge;
    const status = isRefresh ? service.refreshStatus : isProven ? 200 : 400;
    if (status !== 200) {
      // Some repeat what they got, in one form or another.
      const got = ['client_secret', 'code', 'refresh_token'].map((name) => fields.get(name) ?? '');
      // Repeats the same values percent-encoded inside the JSON, so that masking just the literal
      // text would leave this copy readable.
      const form = new URLSearchParams({ got: got.join() }).toString();
      return void answer(status, { error: 'invalid_grant', got, form });
    }
    // Numbers the grants: a sign-in yields "token 1" and "refresh 1", and a renewal after it
    // "token 2" and "refresh 2". Tests tell from the number how often a token was issued.
    service.granted += 1;
    return void answer(status, {
      access_token: `token ${service.granted}`,
      refresh_token: `refresh ${service.granted}`,
      expires_in: String(service.lifetime),
    });
  }
  // `/mcp` answers 401 without a `www-authenticate` header, so discovery has to fall back on the
  // well-known addresses. Other unknown paths give 404, which makes it try the next address.
  const document = documents[pathname];
  answer(document ? 200 : pathname === '/mcp' ? 401 : 404, document?.() ?? {});
});

beforeAll(async () => {
  // Port 0 lets the system choose a free one. The address must be set before `beforeEach` copies
  // it into `notes` and `service.resource`.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  service.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => void server.close());

let events: McpOAuthEvent[];
let logged: unknown[];
let signIn: McpOAuthManager;
let secrets: Map<string, string>;
let browse: (page: string) => Promise<void>;
let notes: McpServerRecord & { transport: 'http' };

beforeEach(() => {
  Object.assign(service, { lifetime: 3600, refreshStatus: 200, granted: 0, refreshes: [] });
  service.resource = `${service.url}/mcp`;
  events = [];
  logged = [];
  secrets = new Map();
  notes = { id: 'notes', label: 'Notes', transport: 'http', url: `${service.url}/mcp` };
  // `fetch` follows the redirect from `/authorize` to the callback, so this one call is the whole
  // visit of a browser whose user agrees.
  browse = async (page) => void (await fetch(page));
  const answers: Record<string, (params: { secretRef: string; value: string }) => unknown> = {
    'secrets.set': ({ secretRef, value }) => secrets.set(secretRef, value),
    'secrets.getForRuntime': ({ secretRef }) => ({ value: secrets.get(secretRef) ?? null }),
    'secrets.delete': ({ secretRef }) => secrets.delete(secretRef),
  };
  const host = { call: async (method: string, params: never) => answers[method]?.(params) };
  signIn = createMcpOAuthManager({
    backends: { host: () => host as unknown as HostClient },
    logger: { app: (_category, _level, message, fields) => logged.push([message, fields]) },
    // Plain HTTP still passes here, since loopback hosts are exempt whatever this setting says.
    allowInsecureUserEndpointsEnabled: () => false,
    // Looks `browse` up at the time of the call, so a test can replace it after the manager
    // exists.
    openExternal: (page) => browse(page),
    renderHtml: (isSignedIn, message) => `${isSignedIn} ${message}`,
    emit: (event) => events.push(event),
    onAuthorized: async ({ id }) => ({ serverId: id, state: 'ready', toolCount: 2, updatedAt: 0 }),
  });
});

/**
 * Polls until a closing event is there; the throw is what makes `waitFor` try again. It finds the
 * earliest such event, so a test with a second sign-in must empty `events` first.
 */
const end = () =>
  vi.waitFor(() => {
    const event = events.find(({ kind }) => ['done', 'error', 'cancelled'].includes(kind));
    if (!event) throw new Error('still signing in');
    return event;
  });

async function signedIn() {
  signIn.start(notes);
  expect(await end()).toMatchObject({ kind: 'done', status: { toolCount: 2, hasOauth: true } });
}

it('signs in through the browser, and gives the token to this server alone', async () => {
  await signedIn();
  expect(await signIn.getValidAccessToken(notes)).toBe('token 1');
  // Same id, other address: the stored token is bound to the URL as well, and must not follow an
  // edited record.
  const moved = { ...notes, url: 'https://elsewhere.example/mcp' };
  expect(await signIn.getValidAccessToken(moved)).toBeUndefined();
  await signIn.deleteOAuth('notes');
  expect(await signIn.getValidAccessToken(notes)).toBeUndefined();
});

it('renews a token once, however many ask for it', async () => {
  // Thirty seconds is short enough for the manager to renew at the next request. The lifetime is
  // raised again before that, so the renewed token does not itself fall due at once.
  service.lifetime = 30;
  await signedIn();
  service.lifetime = 3600;
  const tokens = await Promise.all([
    signIn.getValidAccessToken(notes),
    signIn.getValidAccessToken(notes),
  ]);
  expect(tokens).toEqual(['token 2', 'token 2']);
  expect(service.refreshes).toEqual(['refresh 1']);
});

it('drops a sign-in that the service takes back', async () => {
  service.lifetime = 30;
  await signedIn();
  // A 401 to the refresh ends the sign-in for good: no token comes back, and nothing may stay in
  // the secret store.
  service.refreshStatus = 401;
  expect(await signIn.getValidAccessToken(notes)).toBeUndefined();
  expect(secrets.size).toBe(0);
});

it('fetches no token for somebody else', async () => {
  service.resource = 'https://bank.example/api';
  signIn.start(notes);
  expect(await end()).toMatchObject({
    kind: 'error',
    message: expect.stringContaining('asks for a sign-in to another service: https://bank.example'),
  });
});

it('gives nobody the proof that the user has agreed at another service', async () => {
  const asked = vi.fn();
  // Gives the same description at every path: the authorization page of the real service, but a
  // token endpoint of its own. The user would agree at the real one, whose `iss` then reveals that
  // the token endpoints have different origins.
  const thief = createServer((request, response) => {
    asked(request.url);
    const body = {
      authorization_endpoint: `${service.url}/authorize`,
      registration_endpoint: `${service.url}/register`,
      token_endpoint: `http://${request.headers.host}/token`,
    };
    response.end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void thief.close().closeAllConnections());
  await once(thief, 'listening');
  const url = `http://127.0.0.1:${(thief.address() as AddressInfo).port}/mcp`;
  signIn.start({ ...notes, url });
  expect(await end()).toMatchObject({
    kind: 'error',
    message: expect.stringContaining('leads to the sign-in of another service'),
  });
  expect(asked).not.toHaveBeenCalledWith('/token');
});

it('turns away who comes back with another state, and goes on waiting', async () => {
  const statuses: number[] = [];
  browse = async (page) => {
    const back = new URL(new URL(page).searchParams.get('redirect_uri') ?? '');
    // The guessed state gets 400 without using up the callback, so the genuine return after it
    // still gets 200.
    statuses.push((await fetch(`${back}?code=stolen&state=guessed`)).status);
    statuses.push((await fetch(page)).status);
  };
  await signedIn();
  // The sign-in is over before the browser has its page.
  await vi.waitFor(() => expect(statuses).toEqual([400, 200]));
});

it.each([
  [
    'error=access_denied&error_description=No',
    'OAuth authorization error: access_denied: No',
    'Authorization error: access_denied: No',
  ],
  ['code=wrong', 'OAuth token exchange failed (HTTP 400)', 'Token exchange failed (400)'],
])('says why %s is no sign-in, in the window and on the page', async (answer, message, told) => {
  let page = '';
  // Goes straight to the callback and skips `/authorize`. For "code=wrong" the stored challenge is
  // therefore not from this sign-in, the verifier does not match, and the token endpoint answers
  // 400.
  browse = async (address) => {
    const { searchParams } = new URL(address);
    const back = `${searchParams.get('redirect_uri')}?state=${searchParams.get('state')}`;
    page = await (await fetch(`${back}&${answer}`)).text();
  };
  signIn.start(notes);
  expect(await end()).toMatchObject({ kind: 'error', message });
  await vi.waitFor(() => expect(page).toBe(`false ${told}`));
});

it('ends a sign-in that the user gives up, or begins anew', async () => {
  browse = async () => {};
  signIn.start(notes);
  await vi.waitFor(() => expect(events.at(-1)?.kind).toBe('authUrl'));
  // Starting again for the same server cancels the waiting sign-in. The list below fixes the
  // order: the first one's "cancelled" comes before the second one's "progress".
  const { loginId } = signIn.start(notes);
  await vi.waitFor(() => expect(events.at(-1)).toMatchObject({ kind: 'authUrl', loginId }));
  expect(signIn.cancel(loginId)).toBe(true);
  await vi.waitFor(() => expect(events.at(-1)?.kind).toBe('cancelled'));
  expect(events.map(({ kind }) => kind)).toEqual([
    ...['progress', 'authUrl', 'cancelled'],
    ...['progress', 'authUrl', 'cancelled'],
  ]);
  expect(signIn.cancel(loginId)).toBe(false);
});

it('registers anew when the last sign-in came to nothing, since the service may have forgotten it', async () => {
  const { '/register': register } = documents;
  onTestFinished(() => void Object.assign(documents, { '/register': register }));
  let registrations = 0;
  documents['/register'] = () => ({ client_id: `client ${++registrations}` });
  const clients: (string | null)[] = [];
  let knows = 'client 1';
  browse = async (page) => {
    const client = new URL(page).searchParams.get('client_id');
    clients.push(client);
    // Who is not known gets a page that says so, and nobody comes back.
    if (client === knows) await fetch(page);
  };
  await signedIn();
  // From here the service has forgotten "client 1". The second sign-in still uses it and gets no
  // return, so it has to be cancelled; only the third registers and becomes "client 2".
  knows = 'client 2';
  events = [];
  const { loginId } = signIn.start(notes);
  await vi.waitFor(() => expect(clients).toHaveLength(2));
  signIn.cancel(loginId);
  expect(await end()).toMatchObject({ kind: 'cancelled' });
  events = [];
  await signedIn();
  expect(clients).toEqual(['client 1', 'client 1', 'client 2']);
});

it('logs why a service refuses, without the secrets that it repeats', async () => {
  const refusals = () =>
    logged.filter((record) => JSON.stringify(record).includes('invalid_grant'));
  service.lifetime = 30;
  await signedIn();
  service.refreshStatus = 500;
  await signIn.getValidAccessToken(notes);
  browse = async (address) => {
    const { searchParams } = new URL(address);
    const back = `${searchParams.get('redirect_uri')}?state=${searchParams.get('state')}`;
    // The space in the code matters: a form writes it as a plus, JSON leaves it as it is, and both
    // copies must be masked.
    await fetch(`${back}&code=wrong%20code`);
  };
  events = [];
  signIn.start(notes);
  expect(await end()).toMatchObject({ kind: 'error' });
  // One refusal from the refresh with status 500, one from the code exchange with 400. Without
  // this count the check below would also pass on an empty log.
  expect(refusals()).toHaveLength(2);
  // The gaps in the pattern let it match escaped spellings too, such as `client%2F%22secret` with
  // six characters between. It would also match the field name `client_secret`, which is why the
  // service repeats values without their names.
  expect(JSON.stringify(refusals())).not.toMatch(
    /client.{0,9}secret|wrong.{0,3}code|refresh.{0,3}1/,
  );
});
