import type { LocaleId } from '#shared/locales';
import { translator } from './language.ts';

const UNITS = [
  ['GB', 1024 ** 3],
  ['MB', 1024 ** 2],
  ['KB', 1024],
] as const;

/** How much data that is, as a number of the unit that suits it: "1.5 KB", in German "1,5 KB". */
export function formatBytes(bytes: number, language: LocaleId = translator.language): string {
  const [unit, size] = UNITS.find(([, smallest]) => bytes >= smallest) ?? ['B', 1];
  const digits = size === 1 ? 0 : 1;
  const amount = (bytes / size).toLocaleString(language, {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
  });
  // French counts octets.
  return `${amount} ${language === 'fr' ? unit.replace('B', 'o') : unit}`;
}
