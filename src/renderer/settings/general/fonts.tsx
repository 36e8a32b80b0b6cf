/*
 * Offers the pickers for the interface's font family and text size. The installed fonts are asked
 * for once per window and shared through a module variable, then merged with the stored family
 * into menu items. For the size, presets and slider are two views of one scale: both go through
 * `choose`, which normalizes the number before it is saved.
 */
import { useEffect, useMemo, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { SearchSelect, SegmentedControl, SettingsRow, Slider } from '#renderer/kit';
import {
  FONT_SCALE_PRESETS,
  FONT_SCALE_STEP,
  MAX_FONT_SCALE,
  MIN_FONT_SCALE,
  normalizeFontScale,
  resolveFontScale,
} from '#shared/settings';
import { optionsOf } from '../rows.tsx';
import { useSetting } from '../use-setting.ts';
import { fontFamilyOptions } from './font-families.ts';

let installedFonts: Promise<string[]> | undefined;

/** Asked for once. A failure is forgotten, so that the next one to ask tries again. */
function loadSystemFonts(): Promise<string[]> {
  // The promise itself is kept, so callers that come while the request is running share it.
  installedFonts ??= api.listSystemFonts().catch((error: unknown) => {
    installedFonts = undefined;
    // Thrown again so that the waiting picker learns of the failure; otherwise it would receive
    // undefined as its list.
    throw error;
  });
  return installedFonts;
}

/** The face of everything but code. */
export function FontFamilyPicker() {
  const { t } = useTranslator();
  const { value = '', problem, change } = useSetting('fontFamily');
  const [families, setFamilies] = useState<readonly string[]>([]);
  const [hasFailed, setFailed] = useState(false);
  // `void` makes the effect return nothing, since React takes a returned value for a cleanup
  // function.
  useEffect(() => void loadSystemFonts().then(setFamilies, () => setFailed(true)), []);
  // Until the fonts arrive the list is empty, so a stored family shows as a saved one and moves to
  // the installed group later.
  const items = useMemo(() => {
    const texts = {
      systemDefault: t('settings.fontSystemDefault'),
      installed: t('settings.fontSystem'),
      saved: t('settings.fontCustom'),
    };
    // Appended as a note: the system default and the stored family can still be chosen.
    const failed = { key: 'failed', label: t('settings.fontLoadError'), isNote: true };
    return [...fontFamilyOptions(families, value, texts), ...(hasFailed ? [failed] : [])];
  }, [families, value, hasFailed, t]);
  return (
    <SettingsRow titleKey="settings.font" problem={problem}>
      <SearchSelect
        label={t('settings.font')}
        searchLabel={t('settings.fontSearchPlaceholder')}
        value={value}
        items={items}
        onChange={change}
      />
    </SettingsRow>
  );
}

const FONT_SIZE_PRESETS = {
  small: 'settings.fontSizeSmall',
  default: 'settings.fontSizeDefault',
  large: 'settings.fontSizeLarge',
  xl: 'settings.fontSizeXl',
} as const;

export function FontSizeRow() {
  const { t } = useTranslator();
  const { value, problem, change } = useSetting('fontScale');
  const scale = resolveFontScale({ fontScale: value });
  // Rounded because of floating point: 1.1 * 100 gives 110.00000000000001, shown as 110.
  const percent = t('settings.fontSizePercent', { value: Math.round(scale * 100) });
  // Compared after normalizing, so a movement that ends on the present scale saves nothing.
  const choose = (next: number) => {
    const nearest = normalizeFontScale(next);
    if (nearest !== scale) void change(nearest);
  };
  // Segments are compared as strings, hence `String` here and for the current value. A scale
  // between the presets selects none of them.
  const presets = optionsOf(FONT_SIZE_PRESETS, t).map(({ value: size, label }) => ({
    value: String(FONT_SCALE_PRESETS[size]),
    label,
  }));
  return (
    <SettingsRow
      titleKey="settings.fontSize"
      description={t('settings.fontSizeDesc')}
      problem={problem}
    >
      <SegmentedControl
        label={t('settings.fontSize')}
        value={String(scale)}
        options={presets}
        onChange={(preset) => choose(Number(preset))}
      />
      <Slider
        label={t('settings.fontSizeScale')}
        min={MIN_FONT_SCALE}
        max={MAX_FONT_SCALE}
        step={FONT_SCALE_STEP}
        value={scale}
        valueText={percent}
        onChange={choose}
      />
      <span className="settings-percent">{percent}</span>
    </SettingsRow>
  );
}
