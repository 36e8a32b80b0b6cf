import { messageOf } from '#shared/errors';
import type { StoreAccess } from './store-access.ts';

/** Tells the user of a failure that nothing else on the page shows. */
export function showFailure(store: StoreAccess, error: unknown): void {
  store.get().showToast(messageOf(error), { variant: 'error' });
}
