/*
 * Draws the content of one result, chosen by the `kind` of its item, while the search dialog
 * handles the picking. Names and titles pass through `SearchHighlight`, which marks the searched
 * words, and a message's snippet is made readable before that. The date formats are the one thing
 * the rows share; they are made on demand.
 */
import { memo } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronDownIcon,
  FolderIcon,
  NewTaskIcon,
  RunIcon,
  StatusMark,
} from '#renderer/kit';
import { displayTitle } from '#renderer/store';
import { SettingsIcon } from '../icons.ts';
import { SessionRowStatus } from '../sidebar/session-row.tsx';
import { SearchHighlight } from './search-highlight.tsx';
import { readableSnippet, type SearchItem } from './search-items.ts';

/**
 * Holds one format for each language asked for, as long as the module is loaded.
 */
const formats = new Map<string, Intl.DateTimeFormat>();

/** One format serves all rows: making one takes longer than drawing a row. */
function timeText(time: string, language: string): string {
  const date = new Date(time);
  // `format` throws a `RangeError` for an invalid date, which would break the drawing of the row,
  // so an unreadable time becomes an empty text.
  if (Number.isNaN(date.getTime())) return '';
  let format = formats.get(language);
  if (!format) {
    const number = 'numeric';
    const day = { year: number, month: number, day: number } as const;
    format = new Intl.DateTimeFormat(language, {
      ...day,
      hour: number,
      minute: number,
      second: number,
    });
    formats.set(language, format);
  }
  return format.format(date);
}

export interface SearchRowProps {
  item: SearchItem;
  query: string;
  /**
   * Matters to a command only, where the running mark replaces the usual icon.
   */
  isUnderWay: boolean;
  /**
   * `memo` compares props by identity, so a new function here makes the row draw again.
   */
  onRetry(): void;
}

/** One row of the search, as its kind shows itself. */
export const SearchRow = memo(function SearchRow(props: SearchRowProps) {
  const { item, query, isUnderWay, onRetry } = props;
  const { t, language } = useTranslator();
  // Each kind of `SearchItem` has its case and there is no default, so a new kind needs one here
  // too.
  switch (item.kind) {
    case 'new':
      return (
        <>
          <NewTaskIcon />
          <span className="search-title">{t('nav.newTask')}</span>
        </>
      );
    case 'more':
      return (
        <>
          <ChevronDownIcon />
          <span className="search-snippet-none">{t('search.loadMore')}</span>
        </>
      );
    // Both notes share a kind and are told apart by their key: any key other than `loading` reads
    // as an empty result.
    case 'note':
      return (
        <span role="status">{t(item.key === 'loading' ? 'search.loading' : 'search.empty')}</span>
      );
    // The button is kept out of the tab order. Picking the row itself also retries, through the
    // default case of `run` in the dialog.
    case 'failed':
      return (
        <>
          <span role="alert">{t('search.failed')}</span>
          <Button size="sm" tabIndex={-1} onClick={onRetry}>
            {t('search.retry')}
          </Button>
        </>
      );
    case 'session': {
      // The count goes through a ternary because React would draw the digit 0 if `&&` handed it
      // on. Without a query there is no `hit`, so only the archived mark can appear among the
      // facts.
      const { session, project, hit, isArchived } = item;
      return (
        <>
          <SessionRowStatus sessionId={session.id} />
          <span className="search-title truncate" title={displayTitle(session.title)}>
            <SearchHighlight text={displayTitle(session.title)} query={query} />
          </span>
          <span className="search-aside truncate">
            <SearchHighlight text={project} query={query} />
          </span>
          <span className="search-facts">
            {hit?.metadataMatch && <span>{t('search.metadataMatch')}</span>}
            {hit?.messageCount ? (
              <span>{t('search.messageMatches', { count: hit.messageCount })}</span>
            ) : null}
            {isArchived && <span>{t('search.archived')}</span>}
          </span>
        </>
      );
    }
    case 'message': {
      // The query is used twice: first to choose where the snippet begins, then to mark the words
      // in the text that results, whose positions differ from those in the raw snippet.
      const { role, createdAt, snippet } = item.match;
      return (
        <>
          <span className="search-snippet truncate">
            <SearchHighlight text={readableSnippet(snippet, query)} query={query} />
          </span>
          <span className="search-facts">
            {t(role === 'user' ? 'search.user' : 'search.assistant')} ·{' '}
            {timeText(createdAt, language)}
          </span>
        </>
      );
    }
    // The path is shown without marks, as projects are matched by their name alone.
    case 'project':
      return (
        <>
          <FolderIcon />
          <span className="search-title truncate">
            <SearchHighlight text={item.project.name} query={query} />
          </span>
          <span className="search-aside truncate">{item.project.path}</span>
        </>
      );
    case 'page':
      return (
        <>
          <item.page.icon />
          <span>
            <SearchHighlight text={t(item.page.labelKey)} query={query} />
          </span>
        </>
      );
    // With a `row` its label is the title and the section stands beside it; otherwise the
    // section's name is the title.
    case 'setting':
      return (
        <>
          <SettingsIcon />
          <span className="truncate">
            <SearchHighlight text={t(item.row ?? item.section.labelKey)} query={query} />
          </span>
          {item.row && <span className="search-aside">{t(item.section.labelKey)}</span>}
        </>
      );
    // The title is not passed through `t` here, since the built-in ones were translated when the
    // list was built.
    case 'command':
      return (
        <>
          {isUnderWay ? <StatusMark status="running" label={t('chat.toolRunning')} /> : <RunIcon />}
          <span className="truncate">
            <SearchHighlight text={item.title} query={query} />
          </span>
          {item.isFromPlugin && <span className="search-facts">{t('plugins.title')}</span>}
        </>
      );
  }
});
