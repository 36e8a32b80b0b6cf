/*
 * Draws the search dialog and carries out what is picked in it. The typed text lives in a store
 * outside the component; its trimmed form goes to the session and command searches, and
 * `useSearchItems` merges their results with projects, pages and settings into one list of rows. A
 * pick goes through `pick` to `run`, and the counter in `activation` tells a pick that is still
 * wanted from one overtaken by typing, another pick or closing.
 */
import './global-search.css';
import { type CSSProperties, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { focusComposer, runBuiltinCommand, showErrorToast, useProjects } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Dialog, PickList, SearchField, usePickList } from '#renderer/kit';
import { visibleSettingsSections } from '#renderer/settings';
import { folderKey, useAppStore } from '#renderer/store';
import { type SearchItem, searchItems } from './search-items.ts';
import { SearchRow } from './search-row.tsx';
import { useGlobalSearchQuery } from './search-rules.ts';
import { useCommandSearch, useSessionSearch } from './use-session-search.ts';

const MAX_QUERY_LENGTH = 500;
const WIDTH = 760;
const MIN_MARGIN = 20;

/**
 * Reads the state at the moment of the call and does not subscribe, so code behind an `await` has
 * to call it again to see what has changed.
 */
const store = useAppStore.getState;

/** The left edge of the conversation's column. */
function useColumnLeft(): number {
  const [left, setLeft] = useState(MIN_MARGIN);
  // A layout effect sets the edge before the browser paints, so the dialog does not first show at
  // the bare margin and then jump.
  useLayoutEffect(() => {
    const measure = () => {
      const pane = document.querySelector('.main-pane')?.getBoundingClientRect();
      // A pane that starts at 300 and is 1000 wide gives 300 + 120 = 420. At a width of 780 the
      // half would be 10, so the margin of 20 applies and the result is 320.
      if (pane) setLeft(Math.floor(pane.left + Math.max(MIN_MARGIN, (pane.width - WIDTH) / 2)));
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
  // The fields of `found` are dependencies one by one, so a new wrapper object around the same
  // values does not build the list again.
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
  // A session that is already active, with no other selection under way, only needs the chat page
  // in front.
  if (activeSessionId === sessionId && !selectingSessionId) setPage('chat');
  else await selectSession(sessionId);
  // The selection may have been overtaken while it was awaited. Then the transcript is not moved,
  // and `false` keeps the dialog from being closed by this pick.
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
  /** The results that were there when more were asked for. */
  const [seen, setSeen] = useState<ReadonlySet<string>>();
  /** The command that runs: one of a plugin may take its time. */
  const [underWay, setUnderWay] = useState<string>();
  /** Typing on or closing the search cancels an opening that is under way. */
  const activation = useRef(0);
  useEffect(() => {
    // The list as it is known will do.
    store()
      .refreshSessions()
      .catch(() => {});
    // Raising the counter makes `isWanted` false for a pick that is still awaited, so it does not
    // take the focus after the dialog has gone.
    return () => {
      activation.current += 1;
    };
  }, []);

  // Carries out one row and tells whether the dialog may close. Loading more and retrying answer
  // `false`, as they only change the list.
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
        // The keys listed so far are kept so that the first session added by the next load can be
        // told from them.
        setSeen(new Set(items.map(({ key }) => key)));
        return false;
      default:
        retry();
        return false;
    }
  };
  const pick = async (item: SearchItem) => {
    // Picking the running command again would start it a second time.
    if (item.key === underWay) return;
    activation.current += 1;
    // Each pick holds its own number: if this one is 3 and the user types, the counter goes to 4
    // and `isWanted` answers false from then on. A command is not stopped by that; its end just no
    // longer closes the dialog.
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
      // Another command may have been picked in the meantime, and its mark has to stay.
      setUnderWay((current) => (current === item.key ? undefined : current));
    }
  };
  const list = usePickList({ items, onPick: pick, id: 'global-search-results' });

  // The highlight waits on "Load more results", and goes on with the first of them.
  if (seen && (!loading || list.active?.kind !== 'more')) {
    // State is set while drawing, so `seen` must be cleared here or the condition would hold again
    // at once. If the highlight left the row before the load was done, it stays where the user put
    // it.
    setSeen(undefined);
    const first = items.find(({ kind, key }) => kind === 'session' && !seen.has(key));
    if (!loading && first) list.setActive(first.key);
  }

  // While it searches, the dialog stays as tall as it was.
  const height = useRef(0);
  useLayoutEffect(() => {
    const results = document.getElementById('global-search-results');
    // The effect has no dependency list and runs after each render, so the height kept is the last
    // one measured while nothing was loading.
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
