/*
 * Tests the market data client with a mocked inner client in place of a connection. The factory
 * given by `setUp` records the options of each client it is asked for in `made` and hands out the
 * same `inner`, so the length of `made` counts new connections and its entries show the address
 * with the key.
 */
import { expect, it, vi } from 'vitest';
import type { McpClient, McpClientOptions } from '../client/client.ts';
import { createMarketDataClient } from './market-data.ts';

/**
 * The space and the quote make each way of writing the key differ: `sk-a b"c` raw, `sk-a%20b%22c`
 * percent-encoded, `sk-a+b%22c` in the address and `sk-a b\"c` in JSON.
 */
function setUp(key = 'sk-a b"c') {
  const made: McpClientOptions[] = [];
  const inner = {
    connect: vi.fn(async () => [{ name: 'quote' }]),
    callTool: vi.fn<McpClient['callTool']>(),
    close: vi.fn(async () => {}),
  };
  const readCredential = vi.fn(async () => ({ providerId: 'service', key }));
  const client = createMarketDataClient({
    readCredential,
    audit: undefined,
    createClient(options) {
      made.push(options);
      return inner as unknown as McpClient;
    },
  });
  return { client, inner, made, readCredential };
}

const urlOf = (options: McpClientOptions | undefined) =>
  options?.server.transport === 'http' ? options.server.url : '';

it('blots the key out of whatever a server or a failure quotes', async () => {
  const { client, inner, made } = setUp();
  await client.connect();
  const address = urlOf(made[0]);
  expect(address).toContain('apikey=sk-a');
  const quoted = { content: [{ text: `${address} sk-a b"c ${encodeURIComponent('sk-a b"c')}` }] };
  inner.callTool.mockResolvedValueOnce(quoted);
  // Each of those forms begins with `sk-a`, so this one search finds whichever was left over.
  expect(JSON.stringify(await client.callTool('quote'))).not.toContain('sk-a');
  inner.callTool.mockRejectedValueOnce(new Error(`no way to ${address}`));
  await expect(client.callTool('quote')).rejects.toThrow(/no way to .*apikey=\[REDACTED\]/);
});

it('sends the key nowhere else', async () => {
  const { client, made } = setUp();
  await client.connect();
  const address = urlOf(made[0]);
  expect(() => made[0]?.assertUrlAllowed?.(address)).not.toThrow();
  // The whole address is compared, so a longer one on the same host is refused too.
  expect(() => made[0]?.assertUrlAllowed?.(`${address}&more`)).toThrow('MARVANE_REDIRECT_BLOCKED');
});

it('follows the key that the user has chosen, and ends without one', async () => {
  const { client, inner, made, readCredential } = setUp();
  await client.connect();
  await client.connect();
  expect(made).toHaveLength(1);
  readCredential.mockResolvedValueOnce({ providerId: 'service', key: 'sk-new' });
  await client.connect();
  expect(urlOf(made[1])).toContain('apikey=sk-new');
  expect(inner.close).toHaveBeenCalledTimes(1);
  // A failed read closes the client in use, hence a second close without a third client.
  readCredential.mockRejectedValueOnce(new Error('MARVANE_KEY_REQUIRED'));
  await expect(client.connect()).rejects.toThrow('MARVANE_KEY_REQUIRED');
  expect(inner.close).toHaveBeenCalledTimes(2);
});
