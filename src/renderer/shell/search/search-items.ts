/*
 * Turns the sources of a search into one flat list of rows, and the snippet of a message into
 * readable text. `searchItems` gets the rows for sessions, settings and commands from three
 * helpers, filters projects and pages itself, and puts the state of the session search between the
 * sessions and the rest. Without a query the latest sessions take the place of the hits, while
 * projects, pages and settings stay out. Apart from today's date, which sets the groups by age,
 * the list depends only on the sources passed in.
 */
import type { PickItem } from '#renderer/kit';
import { type SettingsSection, settingTextsOf } from '#renderer/settings';
import { projectDisplayName, type SessionRow, type SidebarProject } from '#renderer/store';
import { BUILTIN_COMMAND_IDS, BUILTIN_COMMANDS, isBuiltinCommandId } from '#shared/composer';
import type { SessionSearchHit } from '#shared/host';
import type { PaletteCommand } from '#shared/ipc';
import { mentions, searchable } from '#shared/search';
import { isDefaultSessionTitle, type SessionMeta, sessionIsArchived } from '#shared/sessions';
import type { TextKey } from '#shared/texts';
import { recencyBucket, SEARCH_PAGES } from './search-rules.ts';

/** One row of the search. */
export type SearchItem = PickItem &
  (
    | { kind: 'new' | 'more' | 'note' | 'failed' }
    | {
        kind: 'session';
        session: SessionSearchHit['session'];
        project: string;
        isArchived: boolean;
        hit?: SessionSearchHit;
      }
    | {
        kind: 'message';
        session: SessionSearchHit['session'];
        match: SessionSearchHit['matches'][number];
      }
    | { kind: 'project'; project: SidebarProject }
    | { kind: 'page'; page: (typeof SEARCH_PAGES)[number] }
    | { kind: 'setting'; section: SettingsSection; row?: TextKey }
    | { kind: 'command'; id: string; title: string; isFromPlugin: boolean }
  );

export interface SearchSources {
  query: string;
  /** All sessions, for an empty query. */
  sessions: readonly SessionRow[];
  sessionMeta: SessionMeta;
  found: {
    hits: readonly SessionSearchHit[];
    loading: boolean;
    error?: string | undefined;
    /**
     * `null` means that nothing further can be loaded, and then there is no `more` row.
     */
    nextOffset: number | null;
  };
  projects: readonly SidebarProject[];
  /**
   * Listed as they come, without another match against the query.
   */
  commands: readonly PaletteCommand[];
  settings: readonly SettingsSection[];
  /** The name of the project at a path, if it is open. */
  projectNameOf(path: string): string | undefined;
  t(key: TextKey): string;
}

const RECENT_SESSIONS = 30;
const MAX_SETTINGS = 8;

/** The sessions, each followed by the messages that were found in it. */
function sessionItems(sources: SearchSources): SearchItem[] {
  const { query, sessions, sessionMeta, found, t, projectNameOf } = sources;
  const midnight = new Date().setHours(0, 0, 0, 0);
  const recent = sessions.filter(
    ({ title, archived }) => !archived && !isDefaultSessionTitle(title),
  );
  const candidates: { session: SessionSearchHit['session']; hit?: SessionSearchHit }[] = query
    ? found.hits.map((hit) => ({ session: hit.session, hit }))
    : recent.map((session) => ({ session }));
  // An unreadable date would give `NaN` and upset the comparison below; as 0 it sorts behind the
  // dated sessions. The mapping also makes a new array, so sorting in place leaves the sources as
  // they were.
  const changedAt = candidates.map((candidate) => ({
    ...candidate,
    at: Date.parse(candidate.session.updatedAt) || 0,
  }));
  // Newest first, and by id where the times are equal, so that the order does not depend on how
  // the sessions came in.
  const sorted = changedAt.sort((a, b) => b.at - a.at || a.session.id.localeCompare(b.session.id));
  // Only the recent sessions are cut to 30: with a query the end is `undefined`, and `slice` keeps
  // all hits.
  return sorted.slice(0, query ? undefined : RECENT_SESSIONS).flatMap(({ session, hit }) => {
    const path = session.projectPath;
    const group = t(`search.${recencyBucket(session.updatedAt, midnight)}`);
    // The name that came with the hit goes first, and `||` passes over an empty one as well. A
    // session without a path counts as temporary.
    const project = path
      ? hit?.projectName || projectDisplayName(path, projectNameOf(path))
      : t('nav.temporarySessions');
    // A message takes the group of its session, so the two stay together under one heading. Its
    // key joins both ids, as in `s/m`.
    const messages = (hit?.matches ?? []).map((match): SearchItem => {
      return { kind: 'message', key: `${session.id}/${match.messageId}`, group, session, match };
    });
    const isArchived = session.archived === true || sessionIsArchived(session.id, sessionMeta);
    const found = { session, project, isArchived, ...(hit && { hit }) };
    return [{ kind: 'session', key: session.id, group, ...found }, ...messages];
  });
}

/** Settings that match: the whole section if its name does, otherwise its matching rows. */
function searchSettings({ settings, query, t }: SearchSources): SearchItem[] {
  if (!query) return [];
  const holds = (key: TextKey) => mentions([t(key)], query);
  // A help is not shown in a list, but the setting that it explains.
  const foundIn = (section: SettingsSection) =>
    settingTextsOf(section)
      .filter(({ text }) => holds(text))
      .map(({ text, row }) => (text.endsWith('Desc') ? row : text));
  const group = t('nav.settings');
  // A row can be found by its label and by its help, which `foundIn` maps to the same row. The
  // `Set` keeps it once, so no key is given twice within a section.
  const items = settings.flatMap((section): SearchItem[] => [
    ...(holds(section.labelKey)
      ? [{ kind: 'setting' as const, key: `setting/${section.id}`, group, section }]
      : []),
    ...[...new Set(foundIn(section))].map((row) => {
      return { kind: 'setting' as const, key: `setting/${section.id}/${row}`, group, section, row };
    }),
  ]);
  // The limit counts over all sections together, so earlier sections take their places first.
  return items.slice(0, MAX_SETTINGS);
}

/** The application's own commands are found by their names in the user's language, too. */
function commandItems(
  { commands, t }: SearchSources,
  holds: (text: string) => boolean,
): SearchItem[] {
  // An own command is listed if its translated title matches or if the command search returned its
  // id. If both hold it is still one row, because `others` leaves out the built-in ids.
  const own = BUILTIN_COMMAND_IDS.map((id) => {
    return { id, title: t(BUILTIN_COMMANDS[id].titleKey), source: 'builtin' };
  }).filter(({ id, title }) => holds(title) || commands.some((command) => command.id === id));
  const others = commands.filter(({ id }) => !isBuiltinCommandId(id));
  return [...own, ...others].map(({ id, title, source }) => ({
    kind: 'command',
    key: id,
    group: t('search.commands'),
    id,
    title,
    isFromPlugin: source === 'plugin',
  }));
}

/** Everything that was found, in the order of the list. */
export function searchItems(sources: SearchSources): SearchItem[] {
  const { query, found, projects, t } = sources;
  // A query that is empty or only blanks matches nothing here.
  const holds = (text: string) => query.trim() !== '' && mentions([text], query);
  const sessions = sessionItems(sources);
  const others: SearchItem[] = [
    ...projects
      .filter(({ name }) => holds(name))
      .map((project): SearchItem => {
        return {
          kind: 'project',
          key: `project/${project.key}`,
          group: t('nav.projects'),
          project,
        };
      }),
    ...SEARCH_PAGES.filter(({ labelKey }) => holds(t(labelKey))).map((page): SearchItem => {
      return { kind: 'page', key: `page/${page.page}`, group: t('search.pages'), page };
    }),
    ...searchSettings(sources),
    ...commandItems(sources, holds),
  ];
  // At most one of these states is shown: loading goes before an error, and an error before the
  // note that nothing was found. That note needs all lists to be empty, so a single matching
  // project is enough to leave it out.
  const state: SearchItem[] = [];
  if (query && found.loading) state.push({ kind: 'note', key: 'loading', isNote: true });
  else if (query && found.error) state.push({ kind: 'failed', key: 'failed' });
  else if (query && sessions.length + others.length === 0) {
    state.push({ kind: 'note', key: 'empty', isNote: true });
  }
  // The row stays while the next hits load, marked as busy, because the dialog keeps its highlight
  // on it until they are there.
  if (query && found.nextOffset !== null) {
    state.push({ kind: 'more', key: 'more', isBusy: found.loading });
  }
  return [{ kind: 'new', key: 'new' }, ...sessions, ...state, ...others];
}

/** A hit behind so many characters might be cut off: then the snippet begins nearer to it. */
const FITTING = 70;
const BEFORE_HIT = 40;

/** The words of a message, without what the markdown around them is written with. */
export function readableSnippet(snippet: string, query: string): string {
  // Links and images are reduced to their label, then signs that touch a word are removed. Markers
  // at the start of a line have to go before the blanks are joined, since after that only one line
  // is left.
  const plain = snippet
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/(\*\*|__|~~|`+)(?=\S)|(?<=\S)(\*\*|__|~~|`+)/g, '')
    .replace(/^\s*(?:#{1,6}|>|[-*+])\s+/gm, '')
    .replace(/\s+/g, ' ')
    .trim();
  const wanted = searchable(query);
  // A search for the formatting signs themselves must show them.
  const text = searchable(plain).includes(wanted) ? plain : snippet.replace(/\s+/g, ' ').trim();
  const at = searchable(text).indexOf(wanted);
  // Words that are not found give -1, which also ends here with the whole text.
  if (at <= FITTING) return text;
  // With a hit at 100 the search for a space starts at 60; one at 63 makes the text begin at 64.
  // If no space comes before the hit, the text begins at 60, even within a word.
  const start = text.indexOf(' ', at - BEFORE_HIT);
  return `…${text.slice(start > 0 && start < at ? start + 1 : at - BEFORE_HIT)}`;
}
