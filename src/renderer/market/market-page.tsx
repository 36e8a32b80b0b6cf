import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, ChevronLeftIcon } from '#renderer/kit';
import type { MarketPageTexts } from './market-texts.ts';
import { SourcesDialog, type SourcesDialogProps } from './sources-dialog.tsx';

export interface MarketPageProps<Kind extends string>
  extends Omit<SourcesDialogProps<Kind>, 'texts' | 'onClose'> {
  texts: MarketPageTexts;
  onBack(): void;
  /** The market's view, and the sheet of an entry. */
  children: ReactNode;
}

/**
 * A market that has taken the place of the user's own list. It leads back there, and to its
 * sources.
 */
export function MarketPage<Kind extends string>(props: MarketPageProps<Kind>) {
  const { texts, onBack, children, ...sources } = props;
  const { t } = useTranslator();
  const [showsSources, setShowsSources] = useState(false);
  const title = useRef<HTMLHeadingElement>(null);
  // The button that led here went with the list.
  useEffect(() => title.current?.focus({ preventScroll: true }), []);
  return (
    <>
      <header className="market-head">
        <button type="button" className="market-back" onClick={onBack}>
          <ChevronLeftIcon />
          {t(texts.head.back)}
        </button>
        <span aria-hidden="true">/</span>
        <h3 ref={title} tabIndex={-1}>
          {t(texts.head.title)}
        </h3>
        <p className="truncate">{t(texts.head.hint)}</p>
        <Button onClick={() => setShowsSources(true)}>
          {t(texts.sources.title)} · {sources.sources.length}
        </Button>
      </header>
      {children}
      {showsSources && (
        <SourcesDialog {...sources} texts={texts.sources} onClose={() => setShowsSources(false)} />
      )}
    </>
  );
}
