import { useTranslator } from '#renderer/foundation';
import type { AccountKey } from '#shared/account';

/** Names a key; one without a name is called by its number. */
export function useKeyName(): (key: AccountKey) => string {
  const { t } = useTranslator();
  return ({ id, name }) => name || t('accountKeys.unnamed', { id });
}
