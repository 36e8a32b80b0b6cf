import { type LocaleId, resolveLocale } from '#shared/locales';
import german from '../../../resources/release-notes/de.json';
import enEntries from '../../../resources/release-notes/en.json';
import spanish from '../../../resources/release-notes/es.json';
import french from '../../../resources/release-notes/fr.json';
import korean from '../../../resources/release-notes/ko.json';
import brazilianPortuguese from '../../../resources/release-notes/pt-BR.json';
import turkish from '../../../resources/release-notes/tr.json';
import simplifiedChinese from '../../../resources/release-notes/zh-CN.json';
import traditionalChinese from '../../../resources/release-notes/zh-TW.json';

// The notes of all languages come with this module, so a page imports it only when it shows them.

/** The news of a release, for its users. */
export interface ChangelogEntry {
  /** Without a "v". */
  version: string;
  /** Such as "2026-09-23", in no particular time zone. */
  date: string;
  /** One sentence each, in the order in which they are shown. */
  highlights: readonly string[];
}

/** The highlights of each version in another language; its dates are those of the English notes. */
type Translation = Readonly<Record<string, readonly string[]>>;

const translated = (translation: Translation): readonly ChangelogEntry[] =>
  enEntries.map((entry) => ({
    ...entry,
    highlights: translation[entry.version] ?? entry.highlights,
  }));

/** Newest first. Languages that are missing here are shown the English notes. */
const CHANGELOG: { readonly [Locale in LocaleId]?: readonly ChangelogEntry[] } = {
  en: enEntries,
  'zh-CN': translated(simplifiedChinese),
  'zh-TW': translated(traditionalChinese),
  tr: translated(turkish),
  de: translated(german),
  es: translated(spanish),
  fr: translated(french),
  ko: translated(korean),
  'pt-BR': translated(brazilianPortuguese),
};

/** All releases with notes. `locale` is any tag, such as "pt_PT". */
export function changelogIn(locale: string | undefined): readonly ChangelogEntry[] {
  return CHANGELOG[resolveLocale(locale)] ?? enEntries;
}

/** The version as the notes write it, to compare others with. */
export function normalizeChangelogVersion(version: string | undefined): string {
  return (version ?? '').trim().replace(/^v/i, '');
}

/** The news of one version; nothing for a version without notes. */
export function getChangelogEntry(
  version: string | undefined,
  locale?: string,
): ChangelogEntry | undefined {
  const wanted = normalizeChangelogVersion(version);
  return changelogIn(locale).find((entry) => entry.version === wanted);
}

/** The notes of one version as plain text, a line for each change. */
export function formatChangelogNotes(
  version: string | undefined,
  locale: string | undefined,
): string | undefined {
  const entry = getChangelogEntry(version, locale);
  return entry?.highlights.map((highlight) => `• ${highlight}`).join('\n');
}
