/*
 * Tests the client of the remote protocol at two levels. The first group drives RacpClient over a
 * transport in memory, where the test speaks for the host and fake timers let timeouts pass at
 * once. The second uses the WebSocket transport with real timers, mostly against servers on a free
 * loopback port, for what only a socket shows: slow frames, refused upgrades and closing.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { RACP_WS_SUBPROTOCOL } from '#shared/racp';
import { exchangePairingToken } from './index.ts';
import { RacpClient, type RacpClientOptions } from './racp-client.ts';
import { type RacpTransport, wsClientTransport } from './transport.ts';

const clientInfo = { name: 'a test', version: '1' };

/** A remote host that answers by hand, once it has let the client in. */
function createLine() {
  // Frames as the client sent them, in order, including those of the connect.
  const sent: { id?: string; method?: string; [key: string]: unknown }[] = [];
  // These do nothing until the client registers its handlers; say and cut look them up at the time
  // of the call.
  let receive = (_frame: string) => {};
  let end = (_end: { code: number; reason: string }) => {};
  const say = (frame: object) => receive(JSON.stringify({ jsonrpc: '2.0', ...frame }));
  const transport: RacpTransport = {
    send(text) {
      const frame = JSON.parse(text);
      sent.push(frame);
      // The answer arrives while send is still running, so a request that is noted only after
      // sending would miss it.
      if (frame.method === 'connection/initialize') say({ id: frame.id, result: {} });
    },
    close: vi.fn(),
    onMessage(handler) {
      receive = handler;
    },
    onClose(handler) {
      end = handler;
    },
    onError() {},
    receivingFor: () => undefined,
  };
  // 1006 is the code that a WebSocket reports when the line drops without a closing frame.
  return { transport, sent, say, cut: () => end({ code: 1006, reason: '' }) };
}

/**
 * Returns once initialize has been answered, so the first id is already used up when a test
 * begins.
 */
async function connect(options: Partial<RacpClientOptions> = {}) {
  const line = createLine();
  const client = new RacpClient({
    transport: async () => line.transport,
    client: clientInfo,
    ...options,
  });
  await client.connect();
  return { client, line };
}

describe('a client', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('gives each request the answer with its id, and none that comes too late', async () => {
    const { client, line } = await connect();
    const both = [
      client.request('session/list'),
      client.request('session/get', { sessionId: 's' }),
    ];
    // c1 is the initialize, followed by a notification without an id, then the two requests.
    expect(line.sent.map(({ id }) => id)).toEqual(['c1', undefined, 'c2', 'c3']);
    // The later request is answered first, so the order of answers can't be what matches them.
    line.say({ id: 'c3', result: 'second' });
    // The number 2 must not pass for c2, which is still waiting.
    line.say({ id: 2, result: 'a number' });
    expect(await both[1]).toBe('second');
    // Attached before the time moves on; otherwise the rejection would come while nobody handles
    // it.
    const late = expect(both[0]).rejects.toMatchObject({ code: 'TIMEOUT', retriable: true });
    await vi.advanceTimersByTimeAsync(15_000);
    await late;
    // Nothing is expected after this: it is enough that the client does not throw on an id it no
    // longer waits for.
    line.say({ id: 'c2', result: 'too late' });
  });

  it('fails what waits when the line is cut, and all that is asked after', async () => {
    const states: string[] = [];
    const { client, line } = await connect({ onStateChange: (state) => states.push(state) });
    // Asked before the cut and not awaited yet, so that it is under way when the line ends.
    const waiting = client.request('session/list');
    line.cut();
    await expect(waiting).rejects.toMatchObject({ code: 'HOST_DISCONNECTED', retriable: true });
    await expect(client.request('session/list')).rejects.toThrow('not connected (disconnected)');
    expect(states).toEqual(['connecting', 'connected', 'disconnected']);
  });

  it('comes back after longer and longer waits where it is told to', async () => {
    const waits: number[] = [];
    // One entry for each attempt to connect; undefined stands for a host that can't be reached.
    const lines = [createLine(), undefined, undefined, undefined, createLine(), undefined];
    const client = new RacpClient({
      async transport() {
        const line = lines.shift();
        if (line) return line.transport;
        throw new Error('unreachable');
      },
      client: clientInfo,
      reconnect: { enabled: true, maxDelayMs: 2000, maxAttempts: 4 },
      // Notes the wait and returns at once, so no timer has to be moved.
      sleep: async (ms) => void waits.push(ms),
    });
    // Both lines are picked out before the connect, because transport shifts entries off the front
    // and the positions change.
    const [first] = lines;
    const second = lines[4];
    await client.connect();
    first?.cut();
    await vi.waitFor(() => expect(client.state).toBe('connected'));
    // The wait doubles from 500: 500, 1000, 2000, then 4000 cut down to maxDelayMs. The fourth
    // attempt gets the fifth entry and succeeds.
    expect(waits).toEqual([500, 1000, 2000, 2000]);
    second?.cut();
    await vi.waitFor(() => expect(client.state).toBe('error'));
    // Four more waits: the first attempt takes the last undefined, the other three find the list
    // empty. That there are four shows that a success starts the count anew.
    expect(waits).toHaveLength(8);
  });

  it('remembers the last lasting event, and answers a host that asks', async () => {
    const { client, line } = await connect();
    const event = { scope: 'session', sessionId: 's', epoch: 'e' };
    line.say({ method: 'session/event', params: { ...event, kind: 'turn.started', sequence: 4 } });
    line.say({ method: 'session/event', params: { ...event, kind: 'item.delta', sequence: 5 } });
    // The delta with sequence 5 came later but does not move the cursor, which stays at 4.
    expect(client.cursorFor('s')).toEqual({ epoch: 'e', sequence: 4 });
    // A frame with both an id and a method is a request from the host. It has to be answered, here
    // with -32601, the JSON-RPC code for an unknown method.
    line.say({ id: 'h1', method: 'tool/run' });
    await vi.waitFor(() =>
      expect(line.sent.at(-1)).toMatchObject({ id: 'h1', error: { code: -32601 } }),
    );
  });
});

describe('the line to a host', () => {
  it('takes its time with a long answer, as long as some of it comes', async () => {
    const server = new WebSocketServer({
      port: 0,
      host: '127.0.0.1',
      handleProtocols: () => RACP_WS_SUBPROTOCOL,
    });
    await once(server, 'listening');
    let line: Socket | undefined;
    server.on('connection', (socket, request) => {
      // The socket beneath the WebSocket, needed to write parts of a frame.
      line = request.socket;
      socket.on('message', (text) => {
        const { id, method } = JSON.parse(String(text));
        // Has to stay below 126 bytes, as the frame below states its length in a single byte.
        const answer = JSON.stringify({ jsonrpc: '2.0', id, result: { sessions: [] } });
        if (method === 'connection/initialize') socket.send(answer);
        if (method !== 'session/list') return;
        // One frame, a byte at a time.
        const frame = Buffer.concat([Buffer.from([0x81, answer.length]), Buffer.from(answer)]);
        void (async () => {
          for (const byte of frame) {
            line?.write(Buffer.from([byte]));
            // With the id c2 the answer has 52 bytes and the frame 54. The last byte follows 53
            // pauses of 25 ms, after about 1325 ms, which is past the limit of 1000 ms.
            await new Promise((next) => setTimeout(next, 25));
          }
        })();
      });
    });
    const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/`;
    const client = new RacpClient({
      transport: wsClientTransport({ url, token: 't' }),
      client: clientInfo,
      requestTimeoutMs: 1000,
    });
    await client.connect();
    expect(await client.request('session/list')).toEqual({ sessions: [] });
    // The server never answers this one, so with nothing coming in the same limit does end the
    // wait.
    await expect(client.request('session/get', { sessionId: 's' })).rejects.toMatchObject({
      code: 'TIMEOUT',
    });
    client.close();
    server.close();
  });

  // The third address begins like a loopback one but is a host name, and even the IPv6 loopback is
  // turned down.
  it.each([
    ['http://127.0.0.1/', 'must be ws:// or wss://'],
    ['ws://10.0.0.7/', 'only on loopback'],
    ['ws://127.evil.example/', 'only on loopback'],
    ['ws://[::1]/', 'only on loopback'],
  ])('is not opened to %s', async (url, why) => {
    await expect(wsClientTransport({ url, token: 't' })()).rejects.toThrow(why);
  });

  it('tells a refused token from a host that has other troubles', async () => {
    const server = createServer();
    // Answers the upgrade with bare HTTP: 401 for the token old, 503 for others.
    server.on('upgrade', ({ headers }, socket) =>
      socket.end(`HTTP/1.1 ${headers.authorization === 'Bearer old' ? 401 : 503} No\r\n\r\n`),
    );
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
    await expect(wsClientTransport({ url, token: 'old' })()).rejects.toMatchObject({
      errorCode: 'REMOTE_AUTH_FAILED',
      message: 'upgrade refused: 401',
    });
    // The same server with another token gets the 503, which must not be blamed on the token.
    await expect(wsClientTransport({ url, token: 'new' })()).rejects.toMatchObject({
      errorCode: 'REMOTE_CONNECTION_FAILED',
    });
    server.close();
  });

  it('is closed again when a pairing brings no token', async () => {
    const server = new WebSocketServer({
      port: 0,
      host: '127.0.0.1',
      handleProtocols: () => RACP_WS_SUBPROTOCOL,
    });
    await once(server, 'listening');
    // Set up before the pairing starts, so that neither the connection nor its end can be missed.
    const closed = new Promise((resolve) =>
      server.on('connection', (socket) => {
        socket.on('message', (text) => {
          const { id } = JSON.parse(String(text));
          // The same answer serves each request, initialize included; frames without an id are
          // notifications and get none.
          if (id) socket.send(JSON.stringify({ jsonrpc: '2.0', id, result: { deviceToken: '' } }));
        });
        socket.on('close', resolve);
      }),
    );
    const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const pairing = { url, pairingToken: 'p', label: 'laptop', clientInfo };
    await expect(exchangePairingToken(pairing)).rejects.toMatchObject({
      errorCode: 'PAIRING_FAILED',
    });
    // Hangs until the test times out if the failed pairing leaves its connection open.
    await closed;
    server.close();
  });
});
