import { useSyncExternalStore } from 'react';
import { isSupportedLocale, type LocaleId, resolveLocale } from '#shared/locales';
import { windowBridge } from './bridge.ts';
import { createTranslator, type Translation } from './translator.ts';

interface SettingsState {
  settings: { language?: string } | null;
}

/** Where the language setting is read: the application's store. */
export interface LanguageSettings {
  getState(): SettingsState;
  subscribe(listener: (state: SettingsState, previous: SettingsState) => void): () => void;
}

/** The tag of the system's language, as the main process told the window. */
export function systemLocale(): string {
  const { language, userLanguage } = (globalThis.navigator ?? {}) as {
    language?: string;
    userLanguage?: string;
  };
  return windowBridge()?.locale || language || userLanguage || 'en-US';
}

/** The language that a setting stands for: itself, or the system's for "auto" and the unknown. */
export function resolveUiLanguage(setting: string | undefined): LocaleId {
  return isSupportedLocale(setting) ? setting : resolveLocale(systemLocale());
}

export const translator = createTranslator(resolveUiLanguage(undefined));

/** A component's texts; it is drawn again when the language changes. */
export function useTranslator(): Translation {
  return useSyncExternalStore(translator.subscribe, translator.current);
}

export function applyUiLanguage(setting: string | undefined): void {
  const language = resolveUiLanguage(setting);
  document.documentElement.lang = language;
  translator.changeLanguage(language);
}

/** Keeps the page in the language of the settings, now and whenever it changes there. */
export function followSettingsLanguage(store: LanguageSettings): () => void {
  applyUiLanguage(store.getState().settings?.language);
  return store.subscribe(({ settings }, previous) => {
    if (settings?.language !== previous.settings?.language) applyUiLanguage(settings?.language);
  });
}
