import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';

const REGISTRY_HOST = 'registry.npmjs.org';
const REFUSAL = `Only ${REGISTRY_HOST} can be reached while dependencies are installed.`;

/** Whether a request goes to the public registry, on one of its two ports. */
function isRegistry({ hostname, port }: URL): boolean {
  return hostname === REGISTRY_HOST && ['', '80', '443'].includes(port);
}

/**
 * Runs `handler` with the address of a proxy that reaches the public package registry and nothing
 * else. The proxy and all its connections end with it.
 */
export async function withRegistryOnlyProxy<Result>(
  handler: (proxyUrl: string) => Promise<Result>,
): Promise<Result> {
  const sockets = new Set<Socket>();
  const server = createServer((asked, answer) => {
    const url = URL.canParse(asked.url ?? '') ? new URL(asked.url ?? '') : undefined;
    if (url?.protocol !== 'http:' || !isRegistry(url)) {
      answer.writeHead(403, { 'content-type': 'text/plain' }).end(REFUSAL);
      return;
    }
    const { method, headers } = asked;
    const onward = request(url, { method, headers }, (response) => {
      answer.writeHead(response.statusCode ?? 502, response.headers);
      response.pipe(answer);
    });
    onward.on('error', () => answer.destroy());
    asked.pipe(onward);
  });
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  server.on('connect', (asked, socket: Socket, head) => {
    const target = `https://${asked.url}`;
    if (!URL.canParse(target) || !isRegistry(new URL(target))) {
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
      return;
    }
    const port = Number(asked.url?.split(':')[1] ?? 443);
    const onward = connect(port, REGISTRY_HOST, () => {
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      onward.write(head);
      onward.pipe(socket).pipe(onward);
    });
    sockets.add(onward);
    onward.on('error', () => socket.destroy()).on('close', () => sockets.delete(onward));
    socket.on('error', () => onward.destroy());
  });

  server.listen(0, '127.0.0.1');
  try {
    await once(server, 'listening');
    return await handler(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  } finally {
    for (const socket of sockets) socket.destroy();
    server.close();
  }
}
