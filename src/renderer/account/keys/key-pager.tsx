import { useTranslator } from '#renderer/foundation';
import { Button } from '#renderer/kit';
import type { AccountKeyPage } from '#shared/account';
import { pageCount } from '../state/key-pages.ts';

export interface KeyPagerProps {
  data: AccountKeyPage;
  disabled: boolean;
  onLoad(page: number): void;
  /** Says on which page one is. */
  isCounted?: boolean;
}

/** Leads through the pages of keys, where there is more than one. */
export function KeyPager({ data, disabled, onLoad, isCounted = false }: KeyPagerProps) {
  const { t } = useTranslator();
  const { page } = data;
  const total = pageCount(data);
  // Keys that were deleted elsewhere may have left nothing on this page.
  if (total === 1 && page === 1) return null;
  return (
    <nav className="key-pager" aria-label={t('accountKeys.pages')}>
      <Button size="sm" disabled={disabled || page === 1} onClick={() => onLoad(page - 1)}>
        {t('accountKeys.previous')}
      </Button>
      {isCounted && <span className="tabular">{t('accountKeys.page', { page, total })}</span>}
      <Button size="sm" disabled={disabled || page >= total} onClick={() => onLoad(page + 1)}>
        {t('accountKeys.next')}
      </Button>
    </nav>
  );
}
