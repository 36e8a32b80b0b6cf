import { expect, it } from 'vitest';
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
