import { useTranslator } from '#renderer/foundation';
import type { AccountKey } from '#shared/account';

/** What a key is called: its number, where nobody has named it. */
export function useKeyName(): (key: AccountKey) => string {
  const { t } = useTranslator();
  return ({ id, name }) => name || t('accountKeys.unnamed', { id });
}
