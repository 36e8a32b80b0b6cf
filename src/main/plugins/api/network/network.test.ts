/*
 * Tests the plugin's `net.fetch` and web sockets against real servers on this machine. `plugin`
 * builds the call that a handler receives and collects its audit entries and events, while one
 * shared dispatcher leads every host name to 127.0.0.1. The tests then compare three views: what
 * the plugin gets back, what the server has seen and what the log says. Conditions that depend on
 * the network are awaited with `eventually`, since events arrive some time after the call that
 * causes them.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Agent } from 'undici';
import { expect, it, onTestFinished } from 'vitest';
import { eventually } from '#test/eventually';
import { startWebSocketServer } from '#test/web-socket-server';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import type { HostCall } from '../handler.ts';
import { createPluginFetch } from './fetch.ts';
import { createPluginSockets } from './sockets.ts';

const MIB = 1024 * 1024;

/**
 * Each call makes a run of its own, so two plugins with the same domains still count as different
 * owners. One controller serves as the end of the run and as the signal of the call. `unread` is
 * left out: compared with a number it is never greater, so events pass at once until a test sets
 * it.
 */
function plugin(domains: string[] | undefined) {
  const log: Record<string, unknown>[] = [];
  const events: Record<string, unknown>[] = [];
  const end = new AbortController();
  const run = {
    manifest: { net: { domains } },
    ended: end.signal,
    tell: (_: string, event: Record<string, unknown>) =>
      void (end.signal.aborted || events.push(event)),
  } as unknown as LoadedPlugin;
  const call = {
    run,
    signal: end.signal,
    audit: (entry: Record<string, unknown>) => void log.push(entry),
  } as unknown as HostCall;
  return { call, log, events, end: () => end.abort(new Error('unloaded')) };
}

/** Any name leads to this machine, so that hosts can differ. */
const dispatcher = new Agent({
  connect: {
    // Node asks with `all` when it wants to try several addresses, and then expects a list;
    // otherwise address and family come as separate arguments.
    lookup: (_, { all }, callback) => {
      if (all) callback(null, [{ address: '127.0.0.1', family: 4 }]);
      else callback(null, '127.0.0.1', 4);
    },
  },
  webSocket: { maxPayloadSize: MIB },
});

/**
 * Port 0 lets the system choose a free one. A request is noted once its body has been read and
 * before it is answered, so `seen` is complete when the client has its answer.
 */
async function startServer(answer: (request: IncomingMessage, response: ServerResponse) => void) {
  const seen: {
    method?: string;
    host?: string;
    headers: IncomingMessage['headers'];
    body: string;
  }[] = [];
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    seen.push({
      method: request.method,
      host: request.headers.host,
      headers: request.headers,
      body,
    });
    answer(request, response);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // `close` alone would wait for connections that are kept alive or whose answer never ends, such
  // as the one for "/slow".
  onTestFinished(() => void server.close().closeAllConnections());
  return { seen, port: (server.address() as AddressInfo).port };
}

it('answers what the server says, and keeps keys out of the log', async () => {
  const { port, seen } = await startServer((_, response) =>
    response.writeHead(429, { 'Retry-After': '30' }).end('slow down'),
  );
  const { call, log } = plugin(['api.test']);
  const url = `http://api.test:${port}/v1?key=secret`;
  // The Host given here must not win: the server is expected to see the one from the address.
  const headers = { Authorization: 'me', Host: 'elsewhere.test' };
  const answer = await createPluginFetch(dispatcher)(call, {
    url,
    method: 'POST',
    headers,
    body: 'b',
  });
  expect(answer).toMatchObject({
    status: 429,
    bodyText: 'slow down',
    headers: { 'retry-after': '30' },
  });
  expect(seen).toMatchObject([{ method: 'POST', body: 'b', host: `api.test:${port}` }]);
  // The log keeps host and path but loses the query, where the key is.
  const shown = `http://api.test:${port}/v1`;
  expect(log).toEqual([{ ok: false, url: shown, status: 429, retryAfter: '30' }]);
});

it('goes from one declared host to another, and takes no credentials there', async () => {
  const { port, seen } = await startServer(({ url = '' }, response) => {
    const [, status, target] = /^\/(\d+)\/(.*)$/.exec(url) ?? [];
    if (status) response.writeHead(Number(status), { location: `http://${target}` }).end();
    else response.end('there');
  });
  const fetch = createPluginFetch(dispatcher);
  const { call } = plugin(['one.test', '*.two.test']);
  const ask = (path: string) =>
    fetch(call, {
      url: `http://one.test:${port}${path}`,
      method: 'POST',
      headers: { Authorization: 'me', 'X-Api-Key': 'key', 'X-Kind': 'a' },
      body: 'order',
    });

  expect(await ask(`/307/a.two.test:${port}/`)).toMatchObject({ bodyText: 'there' });
  // A 307 repeats method and body. On the new host the harmless header is still there, but neither
  // of the two credentials.
  expect(seen[1]).toMatchObject({ method: 'POST', body: 'order', headers: { 'x-kind': 'a' } });
  expect(seen[1]?.headers).not.toHaveProperty('authorization');
  expect(seen[1]?.headers).not.toHaveProperty('x-api-key');

  seen.length = 0;
  // The same origin this time, so the credentials stay, while the 303 turns the POST into a GET
  // without a body.
  await ask(`/303/one.test:${port}/`);
  expect(seen[1]).toMatchObject({ method: 'GET', body: '', headers: { authorization: 'me' } });

  seen.length = 0;
  await expect(ask(`/302/three.test:${port}/`)).rejects.toThrow(
    'host not in manifest.net.domains: three.test',
  );
  // One request, the redirecting one: the undeclared host was refused before anything went there.
  expect(seen).toHaveLength(1);
});

it('follows five redirects, and waits for no server for ever', async () => {
  const { port, seen } = await startServer(({ url }, response) => {
    // Sends headers and a first piece but never ends, so the time limit has to hold while the body
    // is read, too.
    if (url === '/round') response.writeHead(302, { location: '/round' }).end();
    else response.write('begins');
  });
  const fetch = createPluginFetch(dispatcher);
  const { call, end } = plugin(['one.test']);
  const url = `http://one.test:${port}/round`;
  await expect(fetch(call, { url })).rejects.toMatchObject({
    errorCode: 'UNAVAILABLE',
    message: `too many redirects: ${url}`,
  });
  // The first request and five followed redirects.
  expect(seen).toHaveLength(6);
  const slow = { url: `http://one.test:${port}/slow` };
  await expect(fetch(call, { ...slow, timeoutMs: 50 })).rejects.toMatchObject({
    errorCode: 'TIMEOUT',
  });
  // Without `timeoutMs` the default of 15 seconds applies, so it is the end of the plugin that
  // stops this one, with its own reason.
  const waiting = fetch(call, slow);
  end();
  await expect(waiting).rejects.toThrow('unloaded');
});

// A lone "*" declares nothing. In the last row "a.test" is just the user name of the address; its
// host is "b.test".
it.each([
  [undefined, 'http://a.test/', 'plugin declares no manifest.net.domains; a.test is unreachable'],
  [['*'], 'http://a.test/', 'plugin declares no manifest.net.domains; a.test is unreachable'],
  [['a.test'], 'file:///etc/passwd', 'only http(s) URLs allowed'],
  [['a.test'], 'http://a.test@b.test/', 'host not in manifest.net.domains: b.test'],
])('refuses with %j the address %s', async (domains, url, message) => {
  await expect(createPluginFetch(dispatcher)(plugin(domains).call, { url })).rejects.toThrow(
    message,
  );
});

it('talks by web sockets, as long as the plugin runs', async () => {
  const { port, seen, open } = await startWebSocketServer();
  const sockets = createPluginSockets({ dispatcher });
  const { call, events, end, log } = plugin(['one.test']);
  const connect = async (path: string, more?: object) =>
    sockets['net.websocket.connect'](call, { url: `ws://one.test:${port}${path}`, ...more });
  // Being `async`, it turns what the handler throws at once into a rejection. The call by the
  // stranger below goes without it and therefore expects a throw.
  const send = async (socketId: string, data: unknown) =>
    sockets['net.websocket.send'](call, { socketId, data });

  const headers = { Authorization: 'me' };
  // The 5 among the protocols is left out without an error, and "chat" is agreed on.
  expect(await connect('/?key=1', { headers, protocols: ['chat', 5] })).toEqual({
    socketId: 'ws-1',
  });
  expect(seen[0]?.headers).toMatchObject({ authorization: 'me', host: `one.test:${port}` });
  expect(log).toEqual([{ ok: true, url: `ws://one.test:${port}/`, socketId: 'ws-1' }]);
  await send('ws-1', 'hello');
  await send('ws-1', new Uint8Array([1, 2]));
  await eventually(() =>
    expect(events).toEqual([
      { type: 'open', socketId: 'ws-1', protocol: 'chat' },
      { type: 'message', socketId: 'ws-1', data: 'hello' },
      { type: 'message', socketId: 'ws-1', data: new Uint8Array([1, 2]) },
    ]),
  );
  await expect(send('ws-1', 'x'.repeat(MIB + 1))).rejects.toThrow(
    /^frame of 1048577 bytes exceeds/,
  );
  // The id exists but belongs to another run, which must look the same as no socket at all.
  const stranger = plugin(['one.test']).call;
  expect(() => sockets['net.websocket.send'](stranger, { socketId: 'ws-1' })).toThrow(
    'no open socket',
  );

  // More than a message may have.
  await send('ws-1', String(2 * MIB));
  await eventually(() => expect(events.at(-1)).toMatchObject({ type: 'close', wasClean: false }));
  await expect(send('ws-1', 'a')).rejects.toThrow('no open socket for this plugin: ws-1');

  // Has its own ids and entries, so the next socket of `sockets` is still "ws-2".
  const impatient = createPluginSockets({ dispatcher, connectTimeoutMs: 300 });
  const silent = { url: `ws://one.test:${port}/silent` };
  const unanswered = async () => impatient['net.websocket.connect'](call, silent);
  await expect(unanswered()).rejects.toMatchObject({ errorCode: 'TIMEOUT' });
  await connect('/');
  sockets['net.websocket.close'](call, { socketId: 'ws-2', code: 1000, reason: 'done' });
  await eventually(() =>
    expect(events.at(-1)).toEqual({
      type: 'close',
      socketId: 'ws-2',
      code: 1000,
      reason: 'done',
      wasClean: true,
    }),
  );

  // Four fit, since "ws-1" and "ws-2" have given up their places on closing.
  await Promise.all(Array.from({ length: 4 }, () => connect('/')));
  await expect(connect('/')).rejects.toThrow('a plugin may hold at most 4 sockets');
  // The end of the plugin closes the connections at the server, but no event may reach the plugin
  // any more.
  const heard = events.length;
  end();
  await eventually(() => expect(open.size).toBe(0));
  expect(events).toHaveLength(heard);
});

it('loses nothing that a busy plugin has no time for, and leaves most of it with the server', async () => {
  const { port, open } = await startWebSocketServer();
  const sockets = createPluginSockets({ dispatcher });
  const { call, events } = plugin(['one.test']);
  await sockets['net.websocket.connect'](call, { url: `ws://one.test:${port}/` });
  // More than may be unread, so from here on events wait in the host. The "open" event was told
  // before.
  Object.assign(call.run, { unread: 2 * MIB });
  // Lengths that fall by one show the order later. Together they make almost 60 MiB: beyond the 16
  // MiB at which connections rest, below the 64 MiB at which one is ended.
  const sizes = Array.from({ length: 60 }, (_, n) => MIB - n);
  for (const size of sizes) {
    sockets['net.websocket.send'](call, { socketId: 'ws-1', data: String(size) });
  }
  const [server] = open;
  await eventually(() => expect(server?.writableLength).toBeGreaterThan(0));
  // Two looks with the same length mean that the flow has come to rest; what is left is held back
  // at the server.
  let before: number | undefined;
  await eventually(() => {
    const former = before;
    before = server?.writableLength;
    expect(before).toBe(former);
  });
  expect(before).toBeGreaterThan(0);
  expect(events).toMatchObject([{ type: 'open' }]);

  // Once the plugin has read, the queue empties, the connection resumes and the rest arrives.
  Object.assign(call.run, { unread: 0 });
  await eventually(() => expect(events).toHaveLength(1 + sizes.length));
  expect(events.slice(1).map(({ data }) => String(data).length)).toEqual(sizes);
});

it('reaches web sockets of declared hosts alone, and says why one is not there', async () => {
  const sockets = createPluginSockets({ dispatcher });
  const { call } = plugin(['one.test']);
  const connect = async (url: string) => sockets['net.websocket.connect'](call, { url });
  await expect(connect('wss://two.test/')).rejects.toThrow('domains: two.test');
  // The host is declared; it is the scheme that does not fit a socket.
  await expect(connect('https://one.test/')).rejects.toThrow('domains: one.test');
  await expect(connect('ws://one.test:65000/')).rejects.toThrow('ECONNREFUSED');
});
