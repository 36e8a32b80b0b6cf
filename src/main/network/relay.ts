import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, request } from 'node:http';
import { request as secureRequest } from 'node:https';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { Socks5ProxyAgent } from 'undici';
import { proxyAgentOptions } from '#shared/network';
import type { ProxyFor } from './traffic.ts';

/** A member that the package's types leave out. */
interface SocksTunnels {
  createSocks5Connection(host: string, port: number): Promise<Socket>;
}

/** Names in the usual way who one is to a proxy. */
const credentials = (name: string, password: string) =>
  `Basic ${Buffer.from(`${name}:${password}`).toString('base64')}`;

/** A connection to a host, through the proxy where there is one. */
async function openTunnel({ hostname, protocol, port }: URL, proxy?: string): Promise<Socket> {
  const host = hostname.replace(/^\[|\]$/g, '');
  const onPort = Number(port) || (protocol === 'https:' ? 443 : 80);
  if (!proxy) {
    const socket = connect(onPort, host);
    await once(socket, 'connect');
    return socket;
  }
  const { uri, username, password } = proxyAgentOptions(proxy);
  if (uri.startsWith('socks')) {
    const agent = new Socks5ProxyAgent(uri, { username, password }) as unknown as SocksTunnels;
    return agent.createSocks5Connection(host, onPort);
  }
  const way = new URL(uri);
  const target = `${hostname}:${onPort}`;
  const asked = (way.protocol === 'https:' ? secureRequest : request)({
    host: way.hostname,
    port: way.port,
    method: 'CONNECT',
    path: target,
    headers: {
      host: target,
      ...(username && { 'proxy-authorization': credentials(username, password ?? '') }),
    },
  }).end();
  const [answer, socket]: [IncomingMessage, Socket] = await Promise.race([
    once(asked, 'connect') as Promise<[IncomingMessage, Socket]>,
    // Only a refusal has a body.
    once(asked, 'response') as Promise<[IncomingMessage, Socket]>,
  ]);
  if (answer.statusCode === 200) return socket;
  asked.destroy();
  throw new Error(`the proxy answers ${answer.statusCode}`);
}

export interface RelayOptions {
  proxyFor: ProxyFor;
  /** What can be reached through it; all when absent. */
  allows?(url: URL): boolean;
}

/**
 * Runs `handler` with the address of a proxy on this machine, for programs that don't know every way
 * out. It goes on as this application does. It and its connections end with the handler.
 */
export async function withRelay<Result>(
  { proxyFor, allows = () => true }: RelayOptions,
  handler: (proxyUrl: string) => Promise<Result>,
): Promise<Result> {
  const secret = randomUUID();
  const sockets = new Set<Socket>();
  const keep = (socket: Socket) => {
    sockets.add(socket);
    socket.on('error', () => {}).on('close', () => sockets.delete(socket));
  };

  /** The address that somebody asks for; nothing when they may not. */
  function targetOf({ headers }: IncomingMessage, address: string): URL | undefined {
    // Other users of this machine reach the port, too.
    if (headers['proxy-authorization'] !== credentials('relay', secret)) return undefined;
    const url = URL.canParse(address) ? new URL(address) : undefined;
    return url && allows(url) ? url : undefined;
  }

  async function tunnelTo(url: URL): Promise<Socket> {
    const socket = await openTunnel(url, await proxyFor(url));
    keep(socket);
    return socket;
  }

  const server = createServer(async (asked, answer) => {
    const url = targetOf(asked, asked.url ?? '');
    if (url?.protocol !== 'http:') return void answer.writeHead(403).end();
    try {
      const socket = await tunnelTo(url);
      const { 'proxy-authorization': _, ...headers } = asked.headers;
      const { method } = asked;
      const onward = request(url, { method, headers, createConnection: () => socket });
      onward.on('error', () => answer.destroy());
      onward.on('response', (response) => {
        answer.writeHead(response.statusCode ?? 502, response.headers);
        response.pipe(answer);
      });
      asked.pipe(onward);
    } catch {
      answer.writeHead(502).end();
    }
  });
  server.on('connection', keep);
  server.on('connect', async (asked, socket: Socket, head) => {
    const url = targetOf(asked, `https://${asked.url}`);
    if (!url) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
    try {
      const onward = await tunnelTo(url);
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      onward.write(head);
      onward.pipe(socket).pipe(onward);
      onward.on('close', () => socket.destroy());
      socket.on('close', () => onward.destroy());
    } catch {
      socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    }
  });

  server.listen(0, '127.0.0.1');
  try {
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    return await handler(`http://relay:${secret}@127.0.0.1:${port}`);
  } finally {
    for (const socket of sockets) socket.destroy();
    server.close();
  }
}
