import { type LocaleId, resolveLocale } from '#shared/locales';
import english from '../../../resources/release-notes/en.json';

/** What a release brought, as its users read it. */
export interface ChangelogEntry {
  /** Without a "v". */
  version: string;
  /** Such as "2026-09-23", in no particular time zone. */
  date: string;
  /** One sentence each, in the order in which they are shown. */
  highlights: readonly string[];
}

/** Newest first. Languages that are missing here are shown the English notes. */
const CHANGELOG: { readonly [Locale in LocaleId]?: readonly ChangelogEntry[] } = { en: english };

/** All releases with notes. `locale` is any tag, such as "pt_PT". */
export function changelogIn(locale: string | undefined): readonly ChangelogEntry[] {
  return CHANGELOG[resolveLocale(locale)] ?? english;
}

/** The version as the notes write it, to compare others with. */
export function normalizeChangelogVersion(version: string | undefined): string {
  return (version ?? '').trim().replace(/^v/i, '');
}

/** The notes of one version as plain text, a line for each change; nothing for one without notes. */
export function formatChangelogNotes(
  version: string | undefined,
  locale: string | undefined,
): string | undefined {
  const wanted = normalizeChangelogVersion(version);
  const isWanted = (entry: ChangelogEntry) => entry.version === wanted;
  const entry = changelogIn(locale).find(isWanted) ?? english.find(isWanted);
  return entry?.highlights.map((highlight) => `• ${highlight}`).join('\n');
}
