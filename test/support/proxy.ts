/*
 * Starts loopback proxies for tests, one for HTTP and one for SOCKS, which record in a seen list
 * what they were asked to reach before they pass it on. Both listen on a port that the system
 * picks, and close when the current test finishes, so they must be started from within a test.
 */
import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect, createServer as createSocketServer } from 'node:net';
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
    // The 200 is written only once the onward connection stands, since the client starts to talk
    // through the tunnel as soon as it reads it.
    const onward = connect(Number(port), host, () => {
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      onward.pipe(socket).pipe(onward);
    });
    // Either side's failure takes down the other; without these listeners, a reset connection
    // would throw as an unhandled error event.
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

/** A SOCKS proxy that notes the hosts it is asked for, as names or as addresses. */
export async function startSocksProxy() {
  const seen: string[] = [];
  const proxy = createSocketServer((socket) => {
    socket.on('error', () => {});
    socket.once('data', () => {
      // Version 5, method 0: no authentication is wanted.
      socket.write(Buffer.from([5, 0]));
      socket.once('data', (asked: Buffer) => {
        // Address type 3 is a name with its length in front, and anything else is read as four
        // bytes of IPv4. For "a.test" the length is 6, so the name fills bytes 5 to 10 and the
        // port starts at byte 11.
        const isName = asked[3] === 3;
        const start = isName ? 5 : 4;
        const end = isName ? start + (asked[4] ?? 0) : start + 4;
        const host = asked.subarray(start, end);
        seen.push(isName ? host.toString() : host.join('.'));
        // Whatever host was asked for, the connection goes to loopback on the requested port, so
        // tests can use names that do not resolve.
        const onward = connect(asked.readUInt16BE(end), '127.0.0.1', () => {
          socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]));
          onward.pipe(socket).pipe(onward);
        });
        onward.on('error', () => socket.destroy());
        socket.on('close', () => onward.destroy());
      });
    });
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  onTestFinished(() => void proxy.close());
  return { seen, proxyUrl: `socks5://127.0.0.1:${(proxy.address() as AddressInfo).port}` };
}
