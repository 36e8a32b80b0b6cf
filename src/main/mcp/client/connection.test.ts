import { expect, it, vi } from 'vitest';
import { McpConnection } from './connection.ts';
import type { McpTransportHandlers } from './transport.ts';

it('answers only so many requests of a server at once, and later ones again', async () => {
  const waiting: (() => void)[] = [];
  const send = vi.fn(() => new Promise<void>((sent) => waiting.push(sent)));
  let receive: McpTransportHandlers['onMessage'] = () => {};
  const connection = new McpConnection(1000);
  await connection.open(({ onMessage }) => {
    receive = onMessage;
    return { send, close: async () => {} };
  });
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
