/*
 * Tests the marvane client without a network: `setUp` gives it a mocked credential reader and a
 * factory that notes the options of each client in `made`. Changing what the reader answers plays
 * a user who picks another key or has none, and the close count of `inner` shows when the former
 * connection is given up.
 */
import { expect, it, vi } from 'vitest';
import { MARVANE_MCP } from '#shared/host';
import type { McpClientOptions, McpServerClient } from '../client/client.ts';
import { createMarvaneMcpClient } from './marvane.ts';

/**
 * `config` is laid over the built-in server, so a test can change the server or add values and
 * keep the rest.
 */
function setUp(key = 'sk-a b"c', config: Partial<McpClientOptions> = {}) {
  const made: McpClientOptions[] = [];
  const inner = {
    connect: vi.fn(async () => [{ name: 'quote' }]),
    callTool: vi.fn<McpServerClient['callTool']>(),
    close: vi.fn(async () => {}),
  };
  const resolveCredential = vi.fn(async () => ({ providerId: 'service', key }));
  const client = createMarvaneMcpClient({
    resolveCredential,
    config: { server: MARVANE_MCP, ...config },
    createClient(options) {
      made.push(options);
      return inner as unknown as McpServerClient;
    },
  });
  return { client, inner, made, resolveCredential };
}

const urlOf = (options: McpClientOptions | undefined) =>
  options?.server.transport === 'http' ? options.server.url : '';

it('blots the key out of whatever a server or a failure quotes', async () => {
  const { client, inner, made } = setUp();
  await client.connect();
  const address = urlOf(made[0]);
  expect(address).toContain('apikey=sk-a');
  // Holds the key in three forms: with `+` inside the address, raw, and percent-encoded.
  // `JSON.stringify` below would add a fourth with an escaped quote.
  const quoted = { content: [{ text: `${address} sk-a b"c ${encodeURIComponent('sk-a b"c')}` }] };
  inner.callTool.mockResolvedValueOnce(quoted);
  expect(JSON.stringify(await client.callTool('quote'))).not.toContain('sk-a');
  inner.callTool.mockRejectedValueOnce(new Error(`no way to ${address}`));
  // The mark has to follow `apikey=` directly, so the key is gone while the rest of the message
  // stays readable.
  await expect(client.callTool('quote')).rejects.toThrow(/no way to .*apikey=\[REDACTED\]/);
});

it('sends the key nowhere else', async () => {
  const { client, made } = setUp();
  await client.connect();
  const address = urlOf(made[0]);
  expect(() => made[0]?.assertUrlAllowed?.(address)).not.toThrow();
  expect(() => made[0]?.assertUrlAllowed?.(`${address}&more`)).toThrow('MARVANE_REDIRECT_BLOCKED');
});

it('follows the key that the user has chosen, and ends without one', async () => {
  const { client, inner, made, resolveCredential } = setUp();
  await client.connect();
  // The first connection has settled, so this one reads the key again, finds it unchanged and
  // keeps the client.
  await client.connect();
  expect(made).toHaveLength(1);
  // Holds for one read: the new key brings a second client and closes the first.
  resolveCredential.mockResolvedValueOnce({ providerId: 'service', key: 'sk-new' });
  await client.connect();
  expect(urlOf(made[1])).toContain('apikey=sk-new');
  expect(inner.close).toHaveBeenCalledTimes(1);
  resolveCredential.mockRejectedValueOnce(new Error('MARVANE_KEY_REQUIRED'));
  await expect(client.connect()).rejects.toThrow('MARVANE_KEY_REQUIRED');
  expect(inner.close).toHaveBeenCalledTimes(2);
});

// Each row departs from the built-in server in one point: an address one letter longer, or the
// right address with an extra header.
it.each<[string, Partial<McpClientOptions>]>([
  ['another address', { server: { ...MARVANE_MCP, url: `${MARVANE_MCP.url}x` } }],
  ['headers', { values: { 'x-key': 'a' } }],
])('gives the key to no server with %s', async (_, config) => {
  const { client, made, resolveCredential } = setUp('sk', config);
  await expect(client.connect()).rejects.toThrow('MARVANE_ENDPOINT_REQUIRED');
  // The endpoint is checked before the key is read, so a refused server costs neither a read nor a
  // client.
  expect(resolveCredential).not.toHaveBeenCalled();
  expect(made).toHaveLength(0);
});
