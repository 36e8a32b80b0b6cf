import type { PluginLocalizedText } from './manifest.ts';
import { firstFault, isFilled, isPlainObject } from './rules.ts';

/** The fault of a `PluginLocalizedText`. An absent one is fine, and so is an empty string. */
export function localizedStringError(value: unknown, field: string): string | undefined {
  if (value === undefined || typeof value === 'string') return undefined;
  return firstFault(value, [
    ['', isPlainObject, `${field} must be a string or { en, "zh-CN" }`],
    ['en', isFilled, `${field}.en is required for localized titles`],
    ['zh-CN', isFilled, `${field}.zh-CN is required for localized titles`],
  ]);
}

/**
 * The text for a locale such as "zh_Hans_SG". Whoever does not read Simplified Chinese gets
 * English.
 */
export function resolvePluginLocalizedString(
  value: PluginLocalizedText | undefined,
  locale: string | undefined,
  fallback = '',
): string {
  if (!value || typeof value === 'string') return value || fallback;
  const isSimplified = /^zh(?:-(?:cn|hans|sg)(?:-.*)?)?$/i.test(locale?.replaceAll('_', '-') ?? '');
  return (isSimplified && value['zh-CN']) || value.en || value['zh-CN'] || fallback;
}
