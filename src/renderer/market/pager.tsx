/*
 * Draws the controls that turn a list's pages: a step back and forward, numbered buttons with
 * gaps, and a field to jump to a page. The current page belongs to the caller, and a press only
 * reports the wanted one through `onTurn`. The component's own state is the number being typed.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ChevronIcon, ChevronLeftIcon, TooltipButton } from '#renderer/kit';
import type { TextKey } from '#shared/texts';
import { pageButtons } from './entries.ts';

export interface PagerTexts {
  /** Gets `page`, `pages` and `total`. */
  pageInfo: TextKey;
  pagePrev: TextKey;
  pageNext: TextKey;
  pageJump: TextKey;
}

/** Leads through a long list, page by page. */
export function Pager(props: {
  texts: PagerTexts;
  page: number;
  pages: number;
  total: number;
  /**
   * Gets a page counted from 1. The step buttons are disabled at both ends and `jump` clamps, so
   * it stays within 1 to `pages` as long as `page` does.
   */
  onTurn(page: number): void;
}) {
  const { texts, page, pages, total, onTurn } = props;
  const { t } = useTranslator();
  // Holds digits only, because the field strips everything else on change; `Number` therefore
  // can't give NaN in `jump`. While it is empty, the placeholder shows the current page.
  const [typed, setTyped] = useState('');
  const jump = () => {
    // With 12 pages, 0 turns to 1 and 99 to 12. Enter in an empty field turns nothing, where
    // `Number('')` would have led to page 1.
    if (typed) onTurn(Math.min(pages, Math.max(1, Number(typed))));
    setTyped('');
  };
  return (
    <nav className="market-pager">
      <TooltipButton
        className="icon-btn"
        tooltip={t(texts.pagePrev)}
        disabled={page === 1}
        onClick={() => onTurn(page - 1)}
      >
        <ChevronLeftIcon size={14} />
      </TooltipButton>
      {pageButtons(page, pages).map((number, index) =>
        number === 0 ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: a gap has nothing of its own
          <span key={`gap ${index}`}>…</span>
        ) : (
          <button
            key={number}
            type="button"
            className="market-pager-page"
            aria-current={number === page ? 'page' : undefined}
            onClick={() => onTurn(number)}
          >
            {number}
          </button>
        ),
      )}
      <TooltipButton
        className="icon-btn"
        tooltip={t(texts.pageNext)}
        disabled={page === pages}
        onClick={() => onTurn(page + 1)}
      >
        <ChevronIcon size={14} />
      </TooltipButton>
      <span className="market-pager-info">{t(texts.pageInfo, { page, pages, total })}</span>
      <input
        className="field-input"
        inputMode="numeric"
        aria-label={t(texts.pageJump)}
        placeholder={String(page)}
        value={typed}
        onChange={(event) => setTyped(event.target.value.replace(/\D/g, ''))}
        onKeyDown={(event) => event.key === 'Enter' && jump()}
      />
    </nav>
  );
}
