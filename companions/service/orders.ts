import { randomUUID } from 'node:crypto';
import { appendFile, readFile } from 'node:fs/promises';

/** Something that was made for a caller, and is paid for. */
export interface Order {
  id: string;
  at: string;
  kind: 'speech' | 'picture' | 'film';
  prompt?: string;
  /** In units of quota. */
  cost: number;
}

/** Writes an order down, before anybody learns what came of it. */
export type TakeOrder = (order: Omit<Order, 'id' | 'at'> & { id?: string }) => Promise<Order>;

export interface OrderList {
  take: TakeOrder;
  find(id: string): Promise<Order | undefined>;
}

/** Keeps the list of orders in a file, one a line. */
export function createOrderList(file: string): OrderList {
  return {
    async take(given) {
      const order = { id: randomUUID(), at: new Date().toISOString(), ...given };
      await appendFile(file, `${JSON.stringify(order)}\n`, { mode: 0o600 });
      return order;
    },
    async find(id) {
      const lines = (await readFile(file, 'utf8').catch(() => '')).split('\n').filter(Boolean);
      return lines.map((line): Order => JSON.parse(line)).find((order) => order.id === id);
    },
  };
}
