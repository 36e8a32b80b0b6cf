import { type RefObject, useEffect } from 'react';
import { useAppStore } from '#renderer/store';
import { SETTINGS_SECTIONS, settingTextsOf } from './sections.ts';

/** A pane may have to be fetched, and to ask for what it shows. */
const ATTEMPTS = 25;
const BETWEEN_ATTEMPTS_MS = 120;

/** Leads to the row that another screen has asked for, as soon as that is drawn. */
export function useAnchor(content: RefObject<HTMLElement | null>): void {
  const anchor = useAppStore((state) => state.settingsAnchor);
  useEffect(() => {
    if (anchor === null) return;
    const holder = SETTINGS_SECTIONS.flatMap(settingTextsOf).find(({ text }) => text === anchor);
    const placeOf = (title: string) => content.current?.querySelector(`[data-setting="${title}"]`);
    let attempts = 0;
    const attempt = () => {
      attempts += 1;
      const place = placeOf(anchor) ?? (holder && placeOf(holder.row));
      if (!place && attempts < ATTEMPTS) return;
      useAppStore.getState().setSettingsAnchor(null);
      if (!(place instanceof HTMLElement)) return;
      place.scrollIntoView({ block: 'center' });
      // From the row, the keyboard goes on to its controls.
      place.tabIndex = -1;
      place.focus({ preventScroll: true });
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
  }, [anchor, content]);
}
