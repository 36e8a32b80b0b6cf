/*
 * Draws the searchable, sortable list of projects, where a chosen row unfolds its detail in place.
 * Host records are read again whenever the store's sessions change. They are merged with the
 * store's own data into one index, which the query filters and the sort order then arranges into
 * sections. The pane holds the selected path and the open dialog, and hands their setters to the
 * rows. A record saved in a dialog comes back through `keep`, so the index is rebuilt without
 * another request.
 */
import './projects-pane.css';
import {
  type KeyboardEvent,
  lazy,
  memo,
  Suspense,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { runMenuCommand } from '#renderer/commands';
import { api, formatRelativeTime, useTranslator } from '#renderer/foundation';
import {
  Button,
  FolderIcon,
  joinClassNames,
  OpenFolderIcon,
  PinIcon,
  PlusIcon,
  SearchField,
  SegmentedControl,
  SettingsCard,
  Spinner,
} from '#renderer/kit';
import { folderKey, loadRecentProjects, useAppStore } from '#renderer/store';
import type { ProjectGroup } from '#shared/host';
import { optionsOf } from '../rows.tsx';
import { openProject } from './project-actions.ts';
import { ProjectDetail, type ProjectDialog } from './project-detail.tsx';
import {
  buildProjectIndex,
  filterProjectIndex,
  groupProjects,
  type ProjectIndexEntry,
  type ProjectSort,
  shortenHomePath,
} from './project-index.ts';

/**
 * `lazy` wants a module with a default export, so the named one is wrapped. The import starts when
 * a dialog is first drawn, which is why that place needs a `Suspense`.
 */
const ProjectDialogs = lazy(async () => ({
  default: (await import('./project-dialogs.tsx')).ProjectDialogs,
}));

const SORTS = { recent: 'project.sortRecent', name: 'project.sortName' } as const;

/**
 * The keys have to match the section ids that `groupProjects` gives out, since each card looks up
 * its title by id.
 */
const PROJECT_SECTION_LABELS = {
  pinned: 'project.groupPinned',
  projects: 'project.groupProjects',
  archived: 'project.groupArchived',
} as const;

/** Host-core's records of projects; the last answer holds while a new one can't be had. */
function useProjectGroups() {
  // Read only to start the effect below again.
  const sessions = useAppStore((state) => state.sessions);
  const [groups, setGroups] = useState<readonly ProjectGroup[]>([]);
  // True until the first request settles, well or badly. Later requests don't set it again, so the
  // list stays in view while they run.
  const [isLoading, setLoading] = useState(true);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new sessions may bring new projects
  useEffect(() => {
    // Each run has its own flag. When the sessions change before an answer is there, the cleanup
    // turns the old flag off, and a late answer can't overwrite a newer one.
    let isWanted = true;
    // The empty handler settles a failed request, so that `finally` still ends the loading and the
    // groups stay as they were.
    api
      .listProjectGroups()
      .then(
        (answer) => isWanted && setGroups(answer.groups),
        () => {},
      )
      .finally(() => isWanted && setLoading(false));
    return () => {
      isWanted = false;
    };
  }, [sessions]);
  // Puts the saved record first and drops the older one with its id: saving B in [A, B] gives [B,
  // A]. Where two groups name the same folder, `buildProjectIndex` lets the earlier one win, so
  // the saved one does.
  const keep = (saved: ProjectGroup) =>
    setGroups((known) => [saved, ...known.filter(({ id }) => id !== saved.id)]);
  return { groups, isLoading, keep };
}

function useProjectIndex(groups: readonly ProjectGroup[]) {
  const sessions = useAppStore((state) => state.sessions);
  const workspace = useAppStore((state) => state.workspace);
  const projectMeta = useAppStore((state) => state.projectMeta);
  // The recent projects are read by a plain call, which React can't watch. This value stands in as
  // the signal to read them again.
  const openProjectPaths = useAppStore((state) => state.openProjectPaths);
  // An array is truthy even when empty, so `openProjectPaths &&` doesn't choose anything; it only
  // makes the dependency a used one. Each rebuild also takes a new `now`, which becomes the
  // opening time of the current workspace.
  return useMemo(
    () =>
      // Opening, closing and deleting a project all change what was worked in lately.
      buildProjectIndex({
        groups,
        recents: openProjectPaths && loadRecentProjects(),
        sessions,
        workspace,
        projectMeta,
      }),
    [groups, sessions, workspace, projectMeta, openProjectPaths],
  );
}

/** How a project stands in the window at the moment. */
function useTag({ path, archived }: ProjectIndexEntry) {
  const key = folderKey(path);
  // Both selectors answer a boolean, so a row is drawn again only when its own answer flips, not
  // at each change of the workspace or the open paths.
  const isActive = useAppStore(({ workspace }) => folderKey(workspace?.path) === key);
  const isOpen = useAppStore(({ openProjectPaths }) =>
    openProjectPaths.some((open) => folderKey(open) === key),
  );
  // The order decides where several hold: an archived project that is also the current workspace
  // is tagged as archived, and an active one is not tagged as open as well.
  if (archived) return 'project.archivedTag';
  if (isActive) return 'project.active';
  return isOpen ? 'project.openTag' : undefined;
}

/**
 * `memo` compares these one by one by identity. The state setters and the map stay the same
 * between draws, so selecting another project changes `isSelected` for two rows at most.
 */
interface ProjectRowProps {
  entry: ProjectIndexEntry;
  isSelected: boolean;
  /** By path: how many sessions the user has asked to see. */
  shownSessions: Map<string, number>;
  onSelect(path: string | undefined): void;
  onDialog(dialog: ProjectDialog): void;
}

/** Drawn alone when it opens or closes: there may be hundreds. */
const ProjectRow = memo((props: ProjectRowProps) => {
  const { entry, isSelected, shownSessions, onSelect, onDialog } = props;
  const { name, path, pinned, archived, sessions, openedAt } = entry;
  const { t, language } = useTranslator();
  const tag = useTag(entry);
  const RestingIcon = pinned ? PinIcon : FolderIcon;
  // A pinned project keeps its pin even while it is unfolded; only the others switch to the open
  // folder.
  const Mark = isSelected && !pinned ? OpenFolderIcon : RestingIcon;
  return (
    <li className={joinClassNames(archived && 'is-archived')}>
      <button
        type="button"
        className="projects-row"
        data-project={path}
        title={path}
        aria-label={t('project.selectProject', { name })}
        aria-expanded={isSelected}
        aria-current={isSelected || undefined}
        data-steps
        onClick={() => onSelect(isSelected ? undefined : path)}
        onDoubleClick={() => void openProject(entry)}
      >
        <Mark className={joinClassNames('projects-mark', pinned && 'is-pinned')} />
        <strong className="truncate">{name}</strong>
        {tag && <span className="projects-tag">{t(tag)}</span>}
        <bdi className="projects-path truncate">{shortenHomePath(path)}</bdi>
        <span className="projects-count">
          {t('project.sessionsCount', { count: sessions.length })}
        </span>
        <span className="projects-time">
          {openedAt > 0
            ? formatRelativeTime(openedAt, language, t('notifications.justNow'))
            : t('project.updatedNever')}
        </span>
      </button>
      {isSelected && (
        <section className="projects-inspector" aria-label={name}>
          <ProjectDetail entry={entry} shownSessions={shownSessions} onDialog={onDialog} />
        </section>
      )}
    </li>
  );
});

const add = () => void runMenuCommand('openProject');

/** Lists all known projects, also closed and archived ones, with their actions. */
export function ProjectsPane() {
  const { t, language } = useTranslator();
  const [query, setQuery] = useState('');
  const [sort, setSort] = useState<ProjectSort>('recent');
  // A path and not an entry, so the choice outlasts a rebuilt index. A selected project that the
  // search hides unfolds again when it is back in the list.
  const [selected, setSelected] = useState<string>();
  const [dialog, setDialog] = useState<ProjectDialog>();
  const { groups, isLoading, keep } = useProjectGroups();
  const index = useProjectIndex(groups);
  // Searching comes before grouping, so the section counts are those of the hits. An entry that
  // was found by its sessions only is a new object with `found` set, and its row is drawn again.
  const found = useMemo(() => filterProjectIndex(index, query), [index, query]);
  const sections = useMemo(() => groupProjects(found, sort, language), [found, sort, language]);
  const list = useRef<HTMLDivElement>(null);
  // Made once and never replaced here, so the rows get the same map for as long as the pane is
  // mounted, and its counts outlast the folding of a row.
  const [shownSessions] = useState(() => new Map<string, number>());

  /** The arrows go from project to project, and Enter opens the one that is shown. */
  const answerKey = (event: KeyboardEvent) => {
    // Taken from the page in the order shown, so the arrows also cross from one section into the
    // next.
    const rows = [...(list.current?.querySelectorAll<HTMLElement>('.projects-row') ?? [])];
    const at = rows.indexOf(event.target as HTMLElement);
    // Keys pressed inside the unfolded detail bubble up to here too. Their target is no row, so
    // they are left alone.
    if (at < 0) return;
    const by = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Looked up among the hits, so Enter can't open a selected project that the search hides.
    const current = found.find(({ path }) => path === selected);
    if (by) {
      event.preventDefault();
      // There is nothing past either end: ArrowUp on the first row reads index -1 and gets
      // undefined.
      const next = rows[at + by];
      next?.focus();
      // Without the check, an arrow at the end of the list would set undefined and fold the
      // current project.
      if (next) setSelected(next.dataset.project);
    } else if (event.key === 'Enter' && current && rows[at]?.dataset.project === selected) {
      // Otherwise Enter would also click the button and fold the row. On a row that isn't selected
      // this branch is skipped, and that click selects it.
      event.preventDefault();
      // A key that is held down opens the project once.
      if (!event.repeat) void openProject(current);
    }
  };

  // Drawn in one place at a time: in the toolbar when there are projects, or in the empty pane
  // once loading has ended without one.
  const addButton = (
    <Button variant={index.length === 0 ? 'primary' : 'secondary'} onClick={add}>
      <PlusIcon size={14} />
      {t('project.add')}
    </Button>
  );
  const counts = { count: found.length, total: index.length };
  return (
    <>
      <div className="projects-toolbar">
        <SegmentedControl
          label={t('project.sortBy')}
          value={sort}
          options={optionsOf(SORTS, t)}
          onChange={setSort}
        />
        <SearchField
          placeholder={t('project.searchPlaceholder')}
          value={query}
          onChange={setQuery}
        />
        {index.length > 0 && addButton}
      </div>
      <p className="projects-found" aria-live="polite">
        {query.trim() && t('project.resultCount', counts)}
      </p>
      {sections.length === 0 && (
        <div className="projects-empty">
          {index.length === 0 && isLoading ? (
            <>
              <Spinner size={14} /> {t('common.loading')}
            </>
          ) : (
            <p>{t(index.length === 0 ? 'project.noProjects' : 'project.noSearchResults')}</p>
          )}
          {index.length === 0 && !isLoading && addButton}
          {index.length > 0 && (
            <>
              <p className="is-aside">{t('project.noSearchResultsBody')}</p>
              <Button onClick={() => setQuery('')}>{t('project.clearSearch')}</Button>
            </>
          )}
        </div>
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys of the rows in it */}
      <div ref={list} onKeyDown={answerKey}>
        {sections.map(({ id, rows }) => (
          <SettingsCard key={id} titleKey={PROJECT_SECTION_LABELS[id]} count={rows.length}>
            <ul className="projects-list">
              {rows.map((entry) => (
                <ProjectRow
                  key={entry.path}
                  entry={entry}
                  isSelected={entry.path === selected}
                  shownSessions={shownSessions}
                  onSelect={setSelected}
                  onDialog={setDialog}
                />
              ))}
            </ul>
          </SettingsCard>
        ))}
      </div>
      {dialog && (
        <Suspense>
          <ProjectDialogs
            dialog={dialog}
            onClose={() => setDialog(undefined)}
            onGroupSaved={keep}
          />
        </Suspense>
      )}
    </>
  );
}
