/** The languages of the interface. A tag without a region means the first one of its language. */
export const supportedLocales = [
  { id: 'en', nativeName: 'English', englishName: 'English' },
  { id: 'zh-CN', nativeName: '简体中文', englishName: 'Chinese (Simplified)' },
  { id: 'zh-TW', nativeName: '繁體中文', englishName: 'Chinese (Traditional)' },
  { id: 'de', nativeName: 'Deutsch', englishName: 'German' },
  { id: 'es', nativeName: 'Español', englishName: 'Spanish' },
  { id: 'tr', nativeName: 'Türkçe', englishName: 'Turkish' },
  { id: 'fr', nativeName: 'Français', englishName: 'French' },
  { id: 'ko', nativeName: '한국어', englishName: 'Korean' },
  { id: 'pt-BR', nativeName: 'Português (Brasil)', englishName: 'Portuguese (Brazil)' },
] as const;

export type SupportedLocale = (typeof supportedLocales)[number];
export type LocaleId = SupportedLocale['id'];

export function findSupportedLocale(id: unknown): SupportedLocale | undefined {
  return supportedLocales.find((locale) => locale.id === id);
}

export function isSupportedLocale(id: unknown): id is LocaleId {
  return findSupportedLocale(id) !== undefined;
}

/** In the order of the language picker: English, then the others by their English name. */
export function listSupportedLocales(): SupportedLocale[] {
  const [english, ...others] = supportedLocales;
  return [english, ...others.sort((a, b) => a.englishName.localeCompare(b.englishName, 'en'))];
}

/** The interface language for any locale tag, such as "pt_PT"; English when there is none. */
export function resolveLocale(tag: string | undefined): LocaleId {
  const plain = (tag ?? '').trim().replaceAll('_', '-').toLowerCase();
  if (/^zh-(?:tw|hant|hk|mo)(?:-|$)/.test(plain)) return 'zh-TW';
  const [language] = plain.split('-');
  return supportedLocales.find(({ id }) => id.split('-')[0] === language)?.id ?? 'en';
}
