import { useTranslator } from '#renderer/foundation';
import {
  SegmentedControl,
  SettingsCard,
  SettingsMenuSelect,
  SettingsRow,
  Swatches,
} from '#renderer/kit';
import {
  DEFAULT_PALETTE_ID,
  FONT_SCALE_PRESETS,
  isPaletteId,
  type PaletteId,
  resolveFontScale,
} from '#shared/settings';
import type { TextKey } from '#shared/texts';
import { useSetting } from '../use-setting.ts';

const THEMES = {
  system: 'settings.themeSystem',
  light: 'settings.themeLight',
  dark: 'settings.themeDark',
} as const;

const PALETTES: Record<PaletteId, TextKey> = {
  ember: 'settings.paletteEmber',
  violet: 'settings.paletteViolet',
  ocean: 'settings.paletteOcean',
  sunset: 'settings.paletteSunset',
  gold: 'settings.paletteGold',
  forest: 'settings.paletteForest',
  rose: 'settings.paletteRose',
};

const SIZES = {
  small: 'settings.fontSizeSmall',
  default: 'settings.fontSizeDefault',
  large: 'settings.fontSizeLarge',
  xl: 'settings.fontSizeXl',
} as const;

function optionsOf<Value extends string>(
  texts: Record<Value, TextKey>,
  t: (key: TextKey) => string,
): { value: Value; label: string }[] {
  return (Object.keys(texts) as Value[]).map((value) => ({ value, label: t(texts[value]) }));
}

export function GeneralPane() {
  const { t } = useTranslator();
  const theme = useSetting('theme');
  const palette = useSetting('palette');
  const scale = useSetting('fontScale');
  const paletteId = isPaletteId(palette.value) ? palette.value : DEFAULT_PALETTE_ID;
  const fontScale = String(resolveFontScale({ fontScale: scale.value }));
  const sizes = (Object.keys(SIZES) as (keyof typeof SIZES)[]).map((size) => ({
    value: String(FONT_SCALE_PRESETS[size]),
    label: t(SIZES[size]),
  }));
  return (
    <SettingsCard title={t('settings.appearance')}>
      <SettingsRow
        title={t('settings.theme')}
        description={t('settings.themeDesc')}
        problem={theme.problem}
      >
        <SettingsMenuSelect
          label={t('settings.theme')}
          value={(theme.value ?? 'system') as keyof typeof THEMES}
          options={optionsOf(THEMES, t)}
          onChange={theme.change}
        />
      </SettingsRow>
      <SettingsRow
        title={t('settings.palette')}
        description={t('settings.paletteDesc')}
        detail={t(PALETTES[paletteId])}
        problem={palette.problem}
      >
        <Swatches
          label={t('settings.palette')}
          value={paletteId}
          options={optionsOf(PALETTES, t)}
          onChange={palette.change}
        />
      </SettingsRow>
      <SettingsRow
        title={t('settings.fontSize')}
        description={t('settings.fontSizeDesc')}
        problem={scale.problem}
      >
        <SegmentedControl
          label={t('settings.fontSize')}
          value={fontScale}
          options={sizes}
          onChange={(value) => scale.change(Number(value))}
        />
      </SettingsRow>
    </SettingsCard>
  );
}
