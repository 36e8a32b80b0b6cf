import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { onTestFinished } from 'vitest';

/** A server that says who it is, and a proxy that counts what goes through it. */
export async function startProxy() {
  const seen: string[] = [];
  const target = createServer((_, response) => response.end('target'));
  const proxy = createServer((asked, response) => {
    seen.push(asked.url ?? '');
    request(asked.url ?? '', (answer) => answer.pipe(response)).end();
  });
  proxy.on('connect', ({ url = '' }, socket) => {
    seen.push(url);
    const [host, port] = url.split(':');
    const onward = connect(Number(port), host, () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      onward.pipe(socket).pipe(onward);
    });
    onward.on('error', () => socket.destroy());
    socket.on('error', () => onward.destroy());
  });
  for (const server of [target, proxy]) {
    server.listen(0, '127.0.0.1');
    await once(server, 'listening');
    onTestFinished(() => void server.close().closeAllConnections());
  }
  const addressOf = (server: typeof target) =>
    `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { seen, targetUrl: addressOf(target), proxyUrl: addressOf(proxy) };
}
