/*
 * Drives a real control server over HTTP on the loopback address, with a stub in place of the
 * application. Each test gets its own folder and server; the stub keeps the last request in
 * `asked` and returns whatever `answer` holds at that moment. A test that starts the server again
 * assigns it to `server`, because the helpers and the cleanup read that variable when they run.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startTestControlServer } from '#test/control-server';
import { temporaryFolder } from '#test/host-core';

/**
 * This is not emptied between tests, so the search for the token in it also covers what earlier
 * tests have logged.
 */
const logged: unknown[] = [];
let folder: ReturnType<typeof temporaryFolder>;
let server: Awaited<ReturnType<typeof start>>;

/** Every request of the application answers `answer`. */
let answer: unknown;
/** The last request. */
let asked: unknown[];

/**
 * Reads `folder` when it is called, so the folder has to exist first. A second call within a test
 * starts a new server on the same files, as a restart of the application would.
 */
const start = () =>
  startTestControlServer(
    folder.path,
    (...request) => {
      asked = request;
      return answer;
    },
    (...entry) => void logged.push(entry),
  );

beforeEach(async () => {
  answer = 'done';
  folder = temporaryFolder();
  server = await start();
});
// The server goes first, since it still writes to its folder while it is being disposed.
afterEach(async () => {
  await server.dispose();
  folder.remove();
});

interface Sent {
  method?: string;
  path?: string;
  headers?: Record<string, string | string[]>;
  body?: unknown;
}

/** Sends exactly these headers; `fetch` would choose some itself. */
function send({ method = 'POST', path = '/mcp', headers = {}, body }: Sent) {
  // Taken from the current server at each call, so that requests follow a restart to its port.
  const { port } = new URL(server.connectionInfo.url);
  return new Promise<{ status: number; headers: NodeJS.Dict<string | string[]>; body: string }>(
    (resolve, reject) => {
      // Without a shared agent each request has a connection of its own, and none is left over
      // from a request before it.
      const sent = request(
        { host: '127.0.0.1', port, method, path, headers, agent: false },
        async (response) => {
          let text = '';
          for await (const piece of response.setEncoding('utf8')) text += piece;
          resolve({ status: response.statusCode ?? 0, headers: response.headers, body: text });
        },
      );
      // A connection that the server breaks off ends up here; the test with the body that is too
      // large waits for this rejection.
      sent.on('error', reject);
      // A string is sent as it is, so that a test can control the exact size of the body.
      // Everything else is sent as JSON.
      if (method === 'POST') sent.end(typeof body === 'string' ? body : JSON.stringify(body));
      else sent.end();
    },
  );
}

const bearer = () => ({ authorization: `Bearer ${server.connectionInfo.token}` });
const call = (method: string, params?: object) => ({ jsonrpc: '2.0', id: 1, method, params });

/**
 * The server names the session in a header of its answer to `initialize`. Later requests need that
 * header as well as the token.
 */
async function openSession() {
  const { headers } = await send({ headers: bearer(), body: call('initialize') });
  return { ...bearer(), 'mcp-session-id': String(headers['mcp-session-id']) };
}

const initialize = call('initialize');
// The rows are functions of the token because no server is running yet when the table is built.
// The local page gets 401 and not 403: its origin and host are accepted, and only the token is
// lacking.
it.each<[number, string, (token: string) => Sent]>([
  [200, 'the token', (token) => ({ headers: { authorization: `Bearer ${token}` } })],
  [200, 'the other header', (token) => ({ headers: { 'x-wexa-desktop-token': token } })],
  [401, 'no token', () => ({})],
  [401, 'a wrong token', (token) => ({ headers: { authorization: `Bearer ${token}0` } })],
  [401, 'an empty token', () => ({ headers: { authorization: 'Bearer ' } })],
  [403, 'another host', () => ({ headers: { host: 'evil.example' } })],
  [403, 'two origins', () => ({ headers: { origin: ['http://localhost', 'http://x.example'] } })],
  [403, 'a page of another site', () => ({ headers: { origin: 'http://evil.example' } })],
  [403, 'a page without a site', () => ({ headers: { origin: 'null' } })],
  [
    403,
    'a site that looks local',
    () => ({ headers: { origin: 'http://localhost.evil.example' } }),
  ],
  [401, 'a local page', () => ({ headers: { origin: 'http://localhost:3000', host: '[::1]:9' } })],
  [404, 'another path', () => ({ path: '/MCP' })],
  [204, 'a preflight', () => ({ method: 'OPTIONS', path: '/anything' })],
  [
    405,
    'an event stream',
    (token) => ({ method: 'GET', headers: { 'x-wexa-desktop-token': token } }),
  ],
])('answers %d to %s', async (status, _, sent) => {
  const answered = await send({ body: initialize, ...sent(server.connectionInfo.token) });
  expect(answered.status).toBe(status);
  // Holds for the preflight too: without this header a browser doesn't let a page of another
  // origin read the answer.
  expect(answered.headers).not.toHaveProperty('access-control-allow-origin');
});

it('refuses strangers before they have sent a body', async () => {
  const { port } = new URL(server.connectionInfo.url);
  const status = await new Promise((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', port, method: 'POST', path: '/mcp' }, (response) => {
      resolve(response.statusCode);
      sent.destroy();
    });
    sent.on('error', reject);
    // The head promises 1000 bytes that are not sent. A server that read the body before it
    // checked the token would keep waiting, and the test would time out.
    sent.setHeader('content-length', 1000);
    sent.flushHeaders();
  });
  expect(status).toBe(401);
});

it('closes the connection on a body that is too large', async () => {
  const headers = await openSession();
  // Blanks in front of an empty array make valid JSON of an exact size: 5 gives three blanks and
  // the two brackets.
  const sized = (size: number) => `${' '.repeat(size - 2)}[]`;
  const largest = await send({ headers, body: sized(2_097_152) });
  // The code shows that a body of exactly 2 MiB was read and then refused for its content. One
  // byte more breaks the connection instead.
  expect(largest.body).toContain('-32600');
  await expect(send({ headers, body: sized(2_097_153) })).rejects.toThrow();
});

it('knows 32 clients, and forgets the oldest for the next', async () => {
  const [first, second] = [await openSession(), await openSession()];
  // Two sessions are open already and this adds 31, which makes 33: one more than are kept, so the
  // first has to go.
  for (let client = 2; client < 33; client += 1) await openSession();
  const ping = async (headers: Sent['headers']) =>
    (await send({ headers, body: call('ping') })).status;
  // 404 stands for a session that is no longer known, 400 for a request that names none.
  expect([await ping(first), await ping(second), await ping(bearer())]).toEqual([404, 200, 400]);
  expect((await send({ method: 'DELETE', headers: second })).status).toBe(204);
  expect(await ping(second)).toBe(404);
});

async function callTool(name: string, input?: object) {
  const headers = await openSession();
  const body = call('tools/call', { name, arguments: input });
  return JSON.parse((await send({ headers, body })).body).result;
}

// The first two rows fail at different places: a missing `confirm` is caught as a required field,
// while `false` gets past that check and is refused when the operation is invoked.
it.each([
  ['wexa_session_delete', { id: 's' }, 'wexa_session_delete requires confirm'],
  ['wexa_session_delete', { id: 's', confirm: false }, 'confirm=true is required'],
  ['wexa_session_list', [], 'tool arguments must be an object'],
  ['wexa_desktop_invoke', { operation: 'session/collaboration/spawn' }, 'is not exposed'],
])('tells who calls %s with %j what is wrong', async (name, input, message) => {
  const { isError, structuredContent } = await callTool(name, input);
  expect(isError).toBe(true);
  expect(structuredContent.error.message).toContain(message);
});

it('reads the end of a chat, unless somebody asks for more', async () => {
  await callTool('wexa_session_get', { id: 's' });
  expect(asked).toEqual(['sessionGet', { id: 's', messageLimit: 50 }]);
  await callTool('wexa_session_get', { id: 's', messageLimit: 200 });
  expect(asked).toEqual(['sessionGet', { id: 's', messageLimit: 200 }]);
});

it('cuts a result that is too long', async () => {
  answer = { text: 'x'.repeat(600_000) };
  const { structuredContent } = await callTool('wexa_project_get');
  expect(structuredContent).toMatchObject({ truncated: true, reason: 'MCP_RESULT_LIMIT' });
  // 524,288 is 512 * 1024. The preview is cut from the JSON of the answer, so it starts with the
  // brace and the key, not with the first x.
  expect(structuredContent.preview).toHaveLength(524_288);
});

it('leaves out the older messages of a chat that is too long', async () => {
  // Each message takes about 20,020 characters of JSON, so 50 of them are about 477,000 over the
  // limit. Dropping 23 frees some 460,500, which is too little; 24 are enough, and the page starts
  // at 100 + 24 = 124.
  const messages = Array.from({ length: 50 }, (_, id) => ({ id, content: 'x'.repeat(20_000) }));
  answer = { session: { messages, messageStart: 100, hasMoreBefore: false } };
  const { session } = (await callTool('wexa_session_get', { id: 's' })).structuredContent;
  expect(session).toMatchObject({ messageStart: 124, hasMoreBefore: true });
  expect(session.messages).toEqual(messages.slice(24));
});

it('tells its address and its token to nobody but the user, and keeps the token', async () => {
  const [file, secret] = ['mcp-control.json', 'mcp-control.token'].map((name) =>
    join(folder.path, name),
  ) as [string, string];
  const stored = () => JSON.parse(readFileSync(file, 'utf8'));
  expect(stored()).toEqual(server.connectionInfo);
  // The mask leaves only the permission bits, as `mode` also holds the type of the file.
  for (const path of [file, secret]) expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(JSON.stringify(logged)).not.toContain(server.connectionInfo.token);

  const { token } = server.connectionInfo;
  await server.dispose();
  expect(stored()).toEqual({ ...server.connectionInfo, active: false });
  server = await start();
  expect(server.connectionInfo.token).toBe(token);

  await server.dispose();
  // With 63 digits left the stored token no longer has the expected form, so the next start has to
  // make a new one rather than use the rest.
  writeFileSync(secret, token.slice(1));
  server = await start();
  expect(server.connectionInfo.token).toMatch(/^[\da-f]{64}$/);
  expect(server.connectionInfo.token).not.toContain(token.slice(1));
  expect(existsSync(file)).toBe(true);
});

it('takes its address and its token back when somebody else has its port after a crash', async () => {
  // The server of this test plays the stranger that holds the port, while the second folder is
  // given the files of a run that ended without cleaning up.
  const info = { ...server.connectionInfo, active: true };
  const crashed = temporaryFolder();
  const at = (name: string) => join(crashed.path, name);
  writeFileSync(at('mcp-control.json'), JSON.stringify(info, null, 2));
  writeFileSync(at('mcp-control.token'), info.token);
  const port = Number(new URL(info.url).port);
  const started = startTestControlServer(crashed.path, () => answer, undefined, port);
  await expect(started).rejects.toMatchObject({ code: 'EADDRINUSE' });
  const stored = JSON.parse(readFileSync(at('mcp-control.json'), 'utf8'));
  expect(stored).toEqual({ ...info, active: false });
  // Clients may have sent this token to whoever listens on the port now, so it must not be used
  // again.
  expect(existsSync(at('mcp-control.token'))).toBe(false);
  crashed.remove();
});
