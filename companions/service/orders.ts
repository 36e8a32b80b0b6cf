import { randomUUID } from 'node:crypto';
import { appendFile } from 'node:fs/promises';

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
export type TakeOrder = (order: Omit<Order, 'id' | 'at'>) => Promise<Order>;

/** Keeps the list of orders in a file, one a line. */
export function createOrderList(file: string): TakeOrder {
  return async (given) => {
    const order = { id: randomUUID(), at: new Date().toISOString(), ...given };
    await appendFile(file, `${JSON.stringify(order)}\n`, { mode: 0o600 });
    return order;
  };
}
