import './global-search.css';
import {
  type CSSProperties,
  memo,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { focusComposer, runBuiltinCommand, showErrorToast, useProjects } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronDownIcon,
  Dialog,
  FolderIcon,
  NewTaskIcon,
  PickList,
  RunIcon,
  SearchField,
  StatusMark,
  usePickList,
} from '#renderer/kit';
import { visibleSettingsSections } from '#renderer/settings';
import { displayTitle, folderKey, useAppStore } from '#renderer/store';
import { SettingsIcon } from '../icons.ts';
import { SessionRowStatus } from '../sidebar/session-row.tsx';
import { SearchHighlight } from './search-highlight.tsx';
import { readableSnippet, type SearchItem, searchItems } from './search-items.ts';
import { useGlobalSearchQuery } from './search-rules.ts';
import { useCommandSearch, useSessionSearch } from './use-session-search.ts';

const MAX_QUERY_LENGTH = 500;
const WIDTH = 760;
const LEAST_MARGIN = 20;

const store = useAppStore.getState;

/** The left edge of the conversation's column. */
function useColumnLeft(): number {
  const [left, setLeft] = useState(LEAST_MARGIN);
  useLayoutEffect(() => {
    const measure = () => {
      const pane = document.querySelector('.main-pane')?.getBoundingClientRect();
      if (pane) setLeft(Math.floor(pane.left + Math.max(LEAST_MARGIN, (pane.width - WIDTH) / 2)));
    };
    measure();
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, []);
  return left;
}

/** The results for the words. */
function useSearchItems(query: string) {
  const { t } = useTranslator();
  const found = useSessionSearch(query);
  const commands = useCommandSearch(query);
  const sessions = useAppStore((state) => state.sessions);
  const sessionMeta = useAppStore((state) => state.sessionMeta);
  const isDeveloper = useAppStore((state) => state.settings?.developerMode === true);
  const projects = useProjects();
  const { hits, loading, error, nextOffset } = found;
  const items = useMemo(() => {
    const names = new Map(projects.map(({ key, name }) => [key, name]));
    return searchItems({
      query,
      // Sessions are only listed while there is no query.
      sessions: query ? [] : sessions,
      sessionMeta,
      found: { hits, loading, error, nextOffset },
      projects,
      commands,
      settings: visibleSettingsSections(isDeveloper),
      projectNameOf: (path) => names.get(folderKey(path) ?? ''),
      t,
    });
  }, [
    query,
    sessions,
    sessionMeta,
    hits,
    loading,
    error,
    nextOffset,
    projects,
    commands,
    isDeveloper,
    t,
  ]);
  return { ...found, items };
}

/** Shows a session, at the message that was found. */
async function openSearchSession(
  sessionId: string,
  messageId: string | undefined,
  query: string,
  isWanted: () => boolean,
): Promise<boolean> {
  const { activeSessionId, selectingSessionId, setPage, selectSession } = store();
  if (activeSessionId === sessionId && !selectingSessionId) setPage('chat');
  else await selectSession(sessionId);
  if (!isWanted() || store().activeSessionId !== sessionId || store().page !== 'chat') return false;
  if (messageId) await store().navigateTranscript({ sessionId, messageId, query });
  return true;
}

/** One field that finds sessions, messages, projects, pages, settings and commands. */
export default function GlobalSearch({ onClose }: { onClose(): void }) {
  const { t } = useTranslator();
  const { query: typed, setQuery } = useGlobalSearchQuery();
  const query = typed.trim();
  const { items, loading, loadMore, retry } = useSearchItems(query);
  const left = useColumnLeft();
  /** Typing on or closing the search cancels an opening that is under way. */
  const activation = useRef(0);
  useEffect(() => {
    // The list as it is known will do.
    store()
      .refreshSessions()
      .catch(() => {});
    return () => {
      activation.current += 1;
    };
  }, []);

  const run = async (item: SearchItem, isWanted: () => boolean): Promise<boolean> => {
    switch (item.kind) {
      case 'new':
        await store().newSession();
        return true;
      case 'session':
        return openSearchSession(item.session.id, item.hit?.matches[0]?.messageId, query, isWanted);
      case 'message':
        return openSearchSession(item.session.id, item.match.messageId, query, isWanted);
      case 'project':
        return (await store().activateProject(item.project.path)) !== null;
      case 'page':
        store().setPage(item.page.page);
        return true;
      case 'setting':
        store().setSettingsAnchor(item.row ?? null);
        store().setSettingsTab(item.section.id);
        return true;
      case 'command':
        await runBuiltinCommand(item.id);
        return true;
      case 'more':
        loadMore();
        setSeen(new Set(items.map(({ key }) => key)));
        return false;
      default:
        retry();
        return false;
    }
  };
  /** The results that were there when more were asked for. */
  const [seen, setSeen] = useState<ReadonlySet<string>>();
  /** The command that runs: one of a plugin may take its time. */
  const [underWay, setUnderWay] = useState<string>();
  const pick = async (item: SearchItem) => {
    if (item.key === underWay) return;
    activation.current += 1;
    const own = activation.current;
    const isWanted = () => activation.current === own;
    if (item.kind === 'command') setUnderWay(item.key);
    try {
      if (!(await run(item, isWanted)) || !isWanted()) return;
      onClose();
      if (store().page === 'chat') focusComposer();
    } catch (error) {
      showErrorToast(error);
    } finally {
      setUnderWay((current) => (current === item.key ? undefined : current));
    }
  };
  const list = usePickList({ items, onPick: pick, id: 'global-search-results' });

  // The highlight waits on "Load more results", and goes on with the first of them.
  if (seen && (!loading || list.active?.kind !== 'more')) {
    setSeen(undefined);
    const first = items.find(({ kind, key }) => kind === 'session' && !seen.has(key));
    if (!loading && first) list.setActive(first.key);
  }

  // While it searches, the dialog stays as tall as it was.
  const height = useRef(0);
  useLayoutEffect(() => {
    const results = document.getElementById('global-search-results');
    if (!loading && results) height.current = results.offsetHeight;
  });
  const style = {
    '--search-left': `${left}px`,
    '--search-height': loading ? `${height.current}px` : undefined,
  } as CSSProperties;
  return (
    <Dialog title={t('nav.search')} bare onClose={onClose} className="global-search" style={style}>
      <SearchField
        {...list.fieldProps}
        value={typed}
        placeholder={t('search.placeholder')}
        maxLength={MAX_QUERY_LENGTH}
        onFocus={(event) => event.target.select()}
        onChange={(next) => {
          activation.current += 1;
          setQuery(next);
          list.setActive();
        }}
      />
      <PickList {...list.listProps} label={t('nav.search')}>
        {(item) => (
          <SearchRow item={item} query={query} isUnderWay={item.key === underWay} onRetry={retry} />
        )}
      </PickList>
    </Dialog>
  );
}

const formats = new Map<string, Intl.DateTimeFormat>();

/** One format serves all rows: making one takes longer than drawing a row. */
function timeText(time: string, language: string): string {
  const date = new Date(time);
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

interface SearchRowProps {
  item: SearchItem;
  query: string;
  isUnderWay: boolean;
  onRetry(): void;
}

const SearchRow = memo(function SearchRow(props: SearchRowProps) {
  const { item, query, isUnderWay, onRetry } = props;
  const { t, language } = useTranslator();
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
    case 'note':
      return (
        <span role="status">{t(item.key === 'loading' ? 'search.loading' : 'search.empty')}</span>
      );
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
      const { session, project, hit, isArchived } = item;
      return (
        <>
          <SessionRowStatus sessionId={session.id} />
          <span className="search-title truncate">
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
