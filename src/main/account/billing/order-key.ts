import { record } from '#shared/values';
import { isId } from '../checks.ts';
import type { AccountBillingOptions, CheckoutOrder } from '../contract.ts';
import { AccountError } from '../error.ts';
import { createKey, readKeyValue } from '../keys/key-requests.ts';
import { tokenCatalogue } from './answers.ts';

/** A request for a key that has left none after this long never reached the service. */
const SURELY_LOST_MS = 5000;
/** A request that was held up, or sent twice on its way, can still leave a key this much later. */
const MAY_ARRIVE_MS = 60 * 60 * 1000;
const ENABLED = 1;

const unresolved = (message: string) => new AccountError('token_creation_unknown', message);

/** The one API key that belongs to a paid order. It has a name of its own, by which it is found. */
export interface OrderKeys {
  /** Makes the key unless it is there, and has the agent work with it. Answers its id. */
  provision(order: CheckoutOrder, epoch: number): Promise<number>;
  /** Deletes other keys of the order, which nobody works with, as long as some may turn up. */
  removeSpare(order: CheckoutOrder): Promise<void>;
}

export function createOrderKeys(options: AccountBillingOptions): OrderKeys {
  const { http, ledger, saveKey, isChosenKey } = options;
  /** When a key that had been asked for was first found missing, by order. */
  const missingSince = new Map<string, number>();

  async function search({ tokenName }: CheckoutOrder, epoch: number) {
    const query = `keyword=${encodeURIComponent(tokenName)}&p=1&page_size=100`;
    const items = tokenCatalogue(await http.ask(epoch, `/api/token/search?${query}`));
    return items.flatMap((item) => {
      const key = record(item);
      return key?.name === tokenName ? [key] : [];
    });
  }

  /** Fails while the first key may still come: a second one would be as bad as none. */
  function assertCreationIsLost(order: CheckoutOrder) {
    const since = missingSince.get(order.id) ?? Date.now();
    missingSince.set(order.id, since);
    if (Date.now() - since >= SURELY_LOST_MS) return;
    throw unresolved('Previous key creation is unresolved; do not create a duplicate');
  }

  async function create(order: CheckoutOrder, epoch: number) {
    if (order.creationAttempted) assertCreationIsLost(order);
    missingSince.delete(order.id);
    const spareKeysUntil = Date.now() + MAY_ARRIVE_MS;
    ledger.write({ ...order, creationAttempted: true, spareKeysUntil });
    const { tokenName: name, expectedGroup: group } = order;
    await createKey(http, epoch, { name, group, cross_group_retry: false });
    const found = await search(order, epoch);
    if (found.length > 0) return found;
    throw unresolved('Created key could not be uniquely identified');
  }

  return {
    async provision(order, epoch) {
      let found = await search(order, epoch);
      if (found.length === 0) found = await create(order, epoch);
      // A request that reached the service twice has left two keys. Both are the order's own.
      const id = Math.min(
        ...found.flatMap(({ id, group, user_id, status }) => {
          const fits = group === order.expectedGroup && user_id === order.userId;
          return isId(id) && fits && status === ENABLED ? [id] : [];
        }),
      );
      if (!isId(id)) {
        throw new AccountError(
          'token_conflict',
          'API key identity or non-default group did not match',
        );
      }
      const key = await readKeyValue(http, epoch, id);
      await saveKey(key, { userId: order.userId, tokenId: id });
      http.assertEpoch(epoch);
      return id;
    },

    async removeSpare(order) {
      const { tokenId, spareKeysUntil } = order;
      if (spareKeysUntil === undefined) return;
      const { epoch } = http;
      const isLastLook = Date.now() > spareKeysUntil;
      const found = (await search(order, epoch)).map(({ id }) => id);
      // Without the order's key, the user has made a choice among them.
      const spare = found.includes(tokenId) ? found.filter((id) => id !== tokenId) : [];
      for (const id of spare) {
        if (isId(id) && !isChosenKey(id)) await http.ask(epoch, `/api/token/${id}`, 'DELETE');
      }
      if (isLastLook) ledger.write({ ...order, spareKeysUntil: undefined });
    },
  };
}
