import { useTranslator } from '#renderer/foundation';
import { Button, ChevronLeftIcon } from '#renderer/kit';
import type { TextKey } from '#shared/texts';

/** Stands above a market that has taken the place of the user's own list, and leads back there. */
export function MarketHead(props: {
  texts: Record<'back' | 'title' | 'hint' | 'sources', TextKey>;
  sourceCount: number;
  onBack(): void;
  onOpenSources(): void;
}) {
  const { texts } = props;
  const { t } = useTranslator();
  return (
    <header className="market-head">
      <button type="button" className="market-back" onClick={props.onBack}>
        <ChevronLeftIcon />
        {t(texts.back)}
      </button>
      <span aria-hidden="true">/</span>
      <h3>{t(texts.title)}</h3>
      <p className="truncate">{t(texts.hint)}</p>
      <Button onClick={props.onOpenSources}>
        {t(texts.sources)} · {props.sourceCount}
      </Button>
    </header>
  );
}
