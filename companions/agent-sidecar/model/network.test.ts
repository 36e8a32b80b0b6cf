import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { modelFailure } from '#shared/model-requests';
import { startProxy } from '#test/proxy';
import { createNetwork } from './network.ts';

it('takes the way that the settings ask for', async () => {
  const { seen, targetUrl, proxyUrl } = await startProxy();
  const network = createNetwork({ HTTP_PROXY: proxyUrl });
  const ask = async () => {
    seen.length = 0;
    expect(await (await network.fetch(targetUrl)).text()).toBe('target');
    return seen.length;
  };
  expect(await ask()).toBe(1);
  network.configure({ mode: 'direct' });
  expect(await ask()).toBe(0);
  network.configure({ mode: 'system' });
  expect(await ask()).toBe(1);
  network.configure({ mode: 'system' }, {});
  expect(await ask()).toBe(0);
  network.configure({ mode: 'custom', url: proxyUrl, bypass: 'elsewhere' });
  expect(await ask()).toBe(1);
  network.configure({ mode: 'custom', url: proxyUrl });
  expect(await ask()).toBe(0);
  network.configure({ mode: 'custom', url: 'nonsense', bypass: 'elsewhere' });
  await expect(network.fetch(targetUrl)).rejects.toThrow();
});

it('tells a SOCKS proxy the password as it was typed, and knows when the proxy refuses it', async () => {
  const told: string[] = [];
  const proxy = createServer((socket) => {
    socket.once('data', () => {
      socket.write(Buffer.from([5, 2]));
      socket.once('data', (login) => {
        told.push(login.toString());
        socket.end(Buffer.from([1, 1]));
      });
    });
  }).listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  onTestFinished(() => void proxy.close());
  const { port } = proxy.address() as AddressInfo;
  const network = createNetwork({});
  const url = `socks5h://user:pa%20ss%40@127.0.0.1:${port}`;
  network.configure({ mode: 'custom', url, bypass: 'elsewhere' });
  const failure = await network.fetch('http://example.com').catch((error) => error);
  expect(told).toEqual(['\u0001\u0004user\u0006pa ss@']);
  expect(modelFailure(failure, { apiKey: '' }, false).errorCode).toBe('PROXY_UNAUTHORIZED');
});
