import { useSyncExternalStore } from 'react';
import { isSupportedLocale, type LocaleId, resolveLocale } from '#shared/locales';
import { MODEL_CATALOG_ORIGIN, TESSARY_ORIGIN } from '#shared/models';
import { windowBridge } from './bridge.ts';
import { loadTranslations } from './translations.ts';
import { createTranslator, type Translation } from './translator.ts';

interface SettingsState {
  settings: { language?: string } | null;
}

/** The application's store, from which the language setting is read. */
export interface LanguageSettings {
  getState(): SettingsState;
  subscribe(listener: (state: SettingsState, previous: SettingsState) => void): unknown;
}

/** The tag of the system's language, as the main process told the window. */
export function systemUiLocale(): string {
  const { language, userLanguage } = (globalThis.navigator ?? {}) as {
    language?: string;
    userLanguage?: string;
  };
  return windowBridge()?.locale || language || userLanguage || 'en-US';
}

/** The language that a setting stands for: itself, or the system's for "auto" and the unknown. */
export function resolveUiLanguage(setting: string | undefined): LocaleId {
  return isSupportedLocale(setting) ? setting : resolveLocale(systemUiLocale());
}

export const translator = createTranslator({
  loadTranslations,
  always: {
    websiteHost: new URL(TESSARY_ORIGIN).host,
    catalogDomain: new URL(MODEL_CATALOG_ORIGIN).host,
  },
});

/** A component's texts; it is drawn again when the language changes. */
export function useTranslator(): Translation {
  return useSyncExternalStore(translator.subscribe, translator.current);
}

export async function applyUiLanguage(setting: string | undefined): Promise<void> {
  await translator.changeLanguage(resolveUiLanguage(setting));
  document.documentElement.lang = translator.language;
}

/**
 * Keeps the page in the language of the settings, now and whenever it changes there. Done when the
 * page has its first texts.
 */
export function followUiLanguage(store: LanguageSettings): Promise<void> {
  store.subscribe(({ settings }, previous) => {
    if (settings?.language !== previous.settings?.language) {
      void applyUiLanguage(settings?.language);
    }
  });
  return applyUiLanguage(store.getState().settings?.language);
}
