import { expect, it, vi } from 'vitest';
import { McpConnection } from './connection.ts';
import type { McpTransport, McpTransportHandlers } from './transport.ts';

async function connect(send: McpTransport['send']) {
  let receive: McpTransportHandlers['onMessage'] = () => {};
  const connection = new McpConnection(1000);
  await connection.open(({ onMessage }) => {
    receive = onMessage;
    return { send, close: async () => {} };
  });
  return { connection, receive };
}

it.each([
  [-32601, 'mcp error -32601'],
  [[['a']], 'mcp error'],
  [{ toString: 1 }, 'mcp error'],
])('fails for an error without words, by the code %j', async (code, message) => {
  const { connection, receive } = await connect(async ({ id }) => receive({ id, error: { code } }));
  await expect(connection.request('ping', {}, 1000)).rejects.toMatchObject({ message });
});

it('answers only so many requests of a server at once, and later ones again', async () => {
  const waiting: (() => void)[] = [];
  const send = vi.fn(() => new Promise<void>((sent) => waiting.push(sent)));
  const { receive } = await connect(send);
  const flood = () => {
    for (let id = 0; id < 10_000; id += 1) receive({ id, method: 'sampling/createMessage' });
  };
  flood();
  expect(send).toHaveBeenCalledTimes(100);
  for (const sent of waiting.splice(0)) sent();
  await vi.waitFor(() => {
    flood();
    expect(send).toHaveBeenCalledTimes(200);
  });
});
