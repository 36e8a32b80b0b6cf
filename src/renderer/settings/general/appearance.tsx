/*
 * Offers the pickers for theme, palette and language in the general settings. Each reads its value
 * through `useSetting`, turns it into something that can be shown if it is absent or unknown, and
 * hands a choice straight to `change`. Theme and palette are linked: a plugin's theme disables the
 * palette.
 */
import { resolveUiLanguage, useTranslator } from '#renderer/foundation';
import { type SearchMenuItem, SearchSelect, SettingsRow, Swatches } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { findSupportedLocale, listSupportedLocales } from '#shared/locales';
import { DEFAULT_PALETTE_ID, isPaletteId } from '#shared/settings';
import { optionsOf } from '../rows.tsx';
import { useSetting } from '../use-setting.ts';

const THEMES = {
  system: 'settings.themeSystem',
  light: 'settings.themeLight',
  dark: 'settings.themeDark',
} as const;

/**
 * Indexed by the palette ids that `isPaletteId` accepts, so a new palette needs its label here
 * too.
 */
const PALETTE_LABEL_KEYS = {
  ember: 'settings.paletteEmber',
  violet: 'settings.paletteViolet',
  ocean: 'settings.paletteOcean',
  sunset: 'settings.paletteSunset',
  gold: 'settings.paletteGold',
  forest: 'settings.paletteForest',
  rose: 'settings.paletteRose',
} as const;

/**
 * Plugin themes are told apart by the prefix of their stored id alone, which works even before the
 * plugin list is there.
 */
const isPluginTheme = (theme: string | undefined) => theme?.startsWith('plugin:') === true;

/** Light, dark, as the system has it, or the theme of a plugin. */
export function ThemePicker() {
  const { t } = useTranslator();
  const pluginThemes = useAppStore((state) => state.pluginThemes);
  const { value = 'system', problem, change } = useSetting('theme');
  // The untranslated key goes along as search words, so that "dark" can be typed in any language.
  // Only the first plugin theme is parted, which sets the whole group off from the built-in ones.
  const items: SearchMenuItem[] = [
    ...optionsOf(THEMES, t).map(({ value: key, label }) => ({ key, label, words: key })),
    ...pluginThemes.map(({ id, label, pluginId }, index) => ({
      key: id,
      label,
      note: t('settings.themeFromPlugin', { plugin: pluginId }),
      words: id,
      isParted: index === 0,
    })),
  ];
  return (
    <SettingsRow titleKey="settings.theme" description={t('settings.themeDesc')} problem={problem}>
      <SearchSelect
        label={t('settings.theme')}
        searchLabel={t('settings.themeSearchPlaceholder')}
        value={value}
        items={items}
        onChange={change}
      />
    </SettingsRow>
  );
}

/** The colours of the built-in themes. Those of a plugin bring their own. */
export function PalettePicker() {
  const { t } = useTranslator();
  const hasOwnColors = useAppStore((state) => isPluginTheme(state.settings?.theme));
  const { value, problem, change } = useSetting('palette');
  // An absent or unknown palette shows as the default one; nothing is written back until the user
  // chooses.
  const palette = isPaletteId(value) ? value : DEFAULT_PALETTE_ID;
  return (
    <SettingsRow
      titleKey="settings.palette"
      description={t('settings.paletteDesc')}
      detail={t(PALETTE_LABEL_KEYS[palette])}
      problem={problem}
    >
      <Swatches
        label={t('settings.palette')}
        value={palette}
        options={optionsOf(PALETTE_LABEL_KEYS, t)}
        disabled={hasOwnColors}
        onChange={change}
      />
    </SettingsRow>
  );
}

/**
 * Built once on import, which works because these names don't depend on the language of the
 * interface. A locale whose two names are equal, such as "English" and "English", gets no note.
 */
const LANGUAGES: readonly SearchMenuItem[] = listSupportedLocales().map((locale, index) => ({
  key: locale.id,
  label: locale.nativeName,
  note: locale.englishName === locale.nativeName ? undefined : locale.englishName,
  words: locale.id,
  isParted: index === 0,
}));

/**
 * Offers the automatic choice first, then the supported locales under their own names.
 */
export function LanguagePicker() {
  const { t } = useTranslator();
  const { value, problem, change } = useSetting('language');
  // The language that "auto" leads to at present, named in the note of that entry whatever is
  // chosen now.
  const system = findSupportedLocale(resolveUiLanguage('auto'));
  const automatic = {
    key: 'auto',
    label: t('settings.languageAuto'),
    note: t('settings.languageAutoDesc', { state: system?.nativeName ?? '' }),
    words: `auto system ${system?.englishName} ${system?.id}`,
  };
  // A stored value that matches no supported locale, "auto" among them, selects the automatic
  // entry.
  return (
    <SettingsRow titleKey="settings.language" problem={problem}>
      <SearchSelect
        label={t('settings.language')}
        searchLabel={t('settings.languageSearchPlaceholder')}
        value={findSupportedLocale(value)?.id ?? 'auto'}
        items={[automatic, ...LANGUAGES]}
        onChange={change}
      />
    </SettingsRow>
  );
}
