import { once } from 'node:events';
import { createServer, request } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { createNetwork } from './network.ts';

/** A server that says who it is, and a proxy that counts what goes through it. */
async function startServers() {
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

it('takes the way that the settings ask for', async () => {
  const { seen, targetUrl, proxyUrl } = await startServers();
  const network = createNetwork({ HTTP_PROXY: proxyUrl });
  const ask = async () => {
    seen.length = 0;
    expect(await (await network.fetch(targetUrl)).text()).toBe('target');
    return seen.length;
  };
  expect(await ask()).toBe(1);
  network.configure({ mode: 'direct' });
  expect(await ask()).toBe(0);
  network.configure({ mode: 'custom', url: proxyUrl, bypass: 'elsewhere' });
  expect(await ask()).toBe(1);
  network.configure({ mode: 'custom', url: proxyUrl });
  expect(await ask()).toBe(0);
  network.configure({ mode: 'custom', url: 'nonsense', bypass: 'elsewhere' });
  await expect(network.fetch(targetUrl)).rejects.toThrow();
});
