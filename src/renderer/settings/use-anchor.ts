import { type RefObject, useEffect } from 'react';
import { useTranslator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { ROWS_BY_CONTENT } from './sections.ts';

/** A pane may have to be fetched, and to ask for what it shows. */
const ATTEMPTS = 25;
const BETWEEN_ATTEMPTS_MS = 120;

const textOf = (element: Element) => element.textContent.trim();

/** The row with this title, the card with this heading, or else the row that holds these words. */
function findPlace(content: HTMLElement, words: string): Element | undefined {
  const names = [...content.querySelectorAll('.settings-row-name, .settings-card-heading')];
  const named = names.find((name) => textOf(name) === words);
  if (named) return named.closest('.settings-row, .settings-card-block') ?? named;
  const rows = [...content.querySelectorAll('.settings-row')];
  return rows.find((row) =>
    [...row.querySelectorAll('button')].some(
      (button) => textOf(button) === words || button.getAttribute('aria-label') === words,
    ),
  );
}

/** Leads to the row that another screen has asked for, as soon as that is drawn. */
export function useAnchor(content: RefObject<HTMLElement | null>): void {
  const anchor = useAppStore((state) => state.settingsAnchor);
  const { t } = useTranslator();
  useEffect(() => {
    if (anchor === null) return;
    const wanted = [anchor, ROWS_BY_CONTENT[anchor] ?? anchor].map((key) => t(key).trim());
    let attempts = 0;
    const attempt = () => {
      attempts += 1;
      const [own = '', around = ''] = wanted;
      const { current: page } = content;
      const place = page && (findPlace(page, own) ?? findPlace(page, around));
      if (!place && attempts < ATTEMPTS) return;
      useAppStore.getState().setSettingsAnchor(null);
      if (!place) return;
      place.scrollIntoView({ block: 'center' });
      place.classList.add('settings-anchor-flash');
      place.addEventListener(
        'animationend',
        () => place.classList.remove('settings-anchor-flash'),
        { once: true },
      );
    };
    const retry = setInterval(attempt, BETWEEN_ATTEMPTS_MS);
    attempt();
    return () => clearInterval(retry);
  }, [anchor, content, t]);
}
