import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ChevronLeftIcon } from '#renderer/kit';
import type { TextKey } from '#shared/texts';

/** Stands above a market that has taken the place of the user's own list, and leads back there. */
export function MarketHead(props: {
  back: TextKey;
  title: TextKey;
  hint: TextKey;
  onBack(): void;
  /** At the right edge: the button of the sources. */
  children?: ReactNode;
}) {
  const { t } = useTranslator();
  return (
    <header className="market-head">
      <button type="button" className="market-back" onClick={props.onBack}>
        <ChevronLeftIcon />
        {t(props.back)}
      </button>
      <span aria-hidden="true">/</span>
      <h3>{t(props.title)}</h3>
      <p className="truncate">{t(props.hint)}</p>
      {props.children}
    </header>
  );
}
