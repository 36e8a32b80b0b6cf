/*
 * Shows a searchable list of entries in two groups, those for all projects and those of the chosen
 * project, with a toolbar to filter, add and open the market. What an item is called, how it looks
 * and how it is moved or removed comes from the caller through the pane's props, so the list works
 * for any item with an id. The query narrows the entries first; the result feeds both the counts
 * in the toolbar and the groups, and the level filter then decides which groups are drawn. Moving
 * and removing run through `entries.change`.
 */
import { FolderInput } from 'lucide-react';
import {
  memo,
  type ReactNode,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { translator, useTranslator } from '#renderer/foundation';
import {
  Button,
  ConfirmMenuItem,
  DeleteIcon,
  MenuItem,
  SearchField,
  SegmentedControl,
  SettingsMenuSelect,
  scaledIcon,
  TooltipButton,
} from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { Place } from '#shared/projects';
import { mentions } from '#shared/search';
import type { TextKey } from '#shared/texts';
import { shortenHomePath } from '../projects/project-index.ts';
import {
  CapabilityGroup,
  CapabilityListPanel,
  type CapabilityLook,
  CapabilityRow,
  type CapabilityRowProps,
  NothingFound,
} from './capability-list.tsx';
import type { Levels } from './levels.ts';
import { type Entries, type Entry, saySuccess } from './use-capability-data.ts';

const MoveIcon = scaledIcon(FolderInput);

/**
 * The keys serve twice: as the values of the filter, and as the levels of entries when a row's
 * hidden text is looked up.
 */
const FILTERS = {
  all: 'settings.capabilityFilterAll',
  global: 'settings.capabilityFilterGlobal',
  project: 'settings.capabilityFilterProject',
} as const;

/**
 * The id is what moving and removing send, and a changed id after a move tells that the item was
 * renamed.
 */
export interface LevelPaneProps<Item extends { id: string }> {
  levels: Levels;
  entries: Entries<Item>;
  /** The name of their folder below ".agents". */
  folder: string;
  texts: Record<
    'search' | 'add' | 'addFirst' | 'market' | 'empty' | 'remove' | 'globalPath' | 'projectPath',
    TextKey
  >;
  nameOf(item: Item): string;
  /** In which texts of an item the user's words are looked for. Keep the same function. */
  textsOf(item: Item): readonly (string | undefined)[];
  lookOf(entry: Entry<Item>): CapabilityLook;
  /** What is particular about the row of one. */
  rowOf?(entry: Entry<Item>): Pick<CapabilityRowProps, 'control' | 'onEdit'>;
  /** The first items of a row's menu. */
  menuOf(entry: Entry<Item>, close: () => void): ReactNode;
  /** Everything can be moved and removed, unless these say no. */
  canMove?(item: Item): boolean;
  canRemove?(item: Item): boolean;
  onAdd(place: Place): void;
  onMarket(): void;
  /**
   * Every row gets this as its edit action unless `rowOf` gives another `onEdit`.
   */
  onEdit(entry: Entry<Item>): void;
  onSwitch(entry: Entry<Item>): void;
  /** Answers the item as it is there. */
  move(request: { id: string; from: Place; to: Place }): Promise<Item>;
  /**
   * Has to reject when nothing was removed, since the message of success follows as soon as it
   * fulfils.
   */
  remove(id: string, place: Place): Promise<unknown>;
  /** Another way to add something, beside the usual one. */
  otherWay?: ReactNode;
  /** Below the entries of a group. */
  groupNote?(place: Place): ReactNode;
  /** At the end of a group's heading. */
  groupActions?(place: Place): ReactNode;
}

/**
 * Keeps the order of the entries, so each group lists them as the search result does.
 */
const entriesIn = <Item,>(level: Place['level'], entries: readonly Entry<Item>[]) =>
  entries.filter(({ place }) => place.level === level);

interface LevelGroupsProps<Item extends { id: string }> {
  pane: LevelPaneProps<Item>;
  found: readonly Entry<Item>[];
  /** The user has typed something, and `found` is what there is of it. */
  isSought: boolean;
  /**
   * The parameter is the literal empty string, so the setter of the query can be passed as it is,
   * yet the groups can do no more than clear it.
   */
  onClear(query: ''): void;
}

function LevelGroups<Item extends { id: string }>(props: LevelGroupsProps<Item>) {
  const { pane, found, isSought } = props;
  const { levels, entries, texts, folder, nameOf, groupActions, groupNote } = pane;
  // Without these functions every entry can be moved and removed; a caller names only the
  // exceptions.
  const { canMove = () => true, canRemove = () => true } = pane;
  const { filter, project } = levels;
  const { t } = useTranslator();
  const [ofAll, ofProject] = [entriesIn('global', found), entriesIn('project', found)];

  // The work is handed over as a callback, so `entries` can tie it to this entry; the same
  // `entries` tells each row whether it is busy.
  const move = (entry: Entry<Item>, target: { place: Place; name: string }) =>
    entries.change(entry, async () => {
      const { id } = entry.item;
      const moved = await pane.move({ id, from: entry.place, to: target.place });
      const values = { name: nameOf(entry.item), target: target.name };
      // The place it moves to may give it another id. If "notes" comes back as "notes-2", the
      // second message tells the new name as well; with the same id, the plain one is enough.
      if (moved.id === id) return saySuccess('settings.capabilityMoved', values);
      saySuccess('settings.capabilityMovedRenamed', { ...values, newName: nameOf(moved) });
    });
  const remove = (entry: Entry<Item>) =>
    entries.change(entry, async () => {
      // The message waits for the removal, so a rejection skips it. The name is still at hand,
      // because it comes from the entry and not from the store.
      await pane.remove(entry.item.id, entry.place);
      saySuccess('settings.capabilityDeleted', { name: nameOf(entry.item) });
    });

  // Takes the entry first and `close` later, as the row's menu supplies `close` only when it draws
  // its items. Without another place to go to, the item for moving is left out.
  const menuOf = (entry: Entry<Item>) => (close: () => void) => {
    const target = levels.otherPlace(entry);
    return (
      <>
        {pane.menuOf(entry, close)}
        {target && canMove(entry.item) && (
          <MenuItem
            icon={MoveIcon}
            onClick={() => {
              // The menu closes before the work starts and doesn't wait for its end.
              close();
              void move(entry, target);
            }}
          >
            {target.place.level === 'project'
              ? t('settings.capabilityMoveToProject', { project: project?.name ?? '' })
              : t('settings.capabilityMoveToGlobal')}
          </MenuItem>
        )}
        {canRemove(entry.item) && (
          <ConfirmMenuItem
            icon={DeleteIcon}
            question={t('settings.capabilityRemoveConfirm')}
            onConfirm={() => {
              close();
              void remove(entry);
            }}
          >
            {t(texts.remove)}
          </ConfirmMenuItem>
        )}
      </>
    );
  };
  const lookOf = (entry: Entry<Item>) => {
    // The level goes in front of the caller's own hidden facts, so that it is read out first. It
    // is added here since the group's heading shows it only to those who see it.
    const look = pane.lookOf(entry);
    const level = t(FILTERS[entry.place.level ?? 'global']);
    return { ...look, hiddenFacts: [level, ...(look.hiddenFacts ?? [])] };
  };
  // What `rowOf` returns is spread last and so overrides the props before it: an `onEdit` of
  // undefined there takes the edit button away from that row.
  const rows = (list: readonly Entry<Item>[]) =>
    list.map((entry) => (
      <CapabilityRow
        key={entry.key}
        entry={entry}
        look={lookOf(entry)}
        isBusy={entries.isBusy(entry)}
        onSwitch={() => pane.onSwitch(entry)}
        onEdit={() => pane.onEdit(entry)}
        menu={menuOf(entry)}
        {...pane.rowOf?.(entry)}
      />
    ));

  // Only a search replaces both groups at once. Without one, an empty list keeps its groups, each
  // with its own text and, for the global one, a button to add the first entry. The panel stays
  // around it, because before the entries are loaded nothing is found either, and then its
  // skeleton or problem must show instead.
  if (isSought && found.length === 0) {
    return (
      <CapabilityListPanel entries={entries}>
        <NothingFound onClear={() => props.onClear('')} />
      </CapabilityListPanel>
    );
  }
  // The filter "all" passes both conditions, so both groups are drawn. With no project chosen, the
  // project group still stands there, with a placeholder for its path and a request to select one.
  return (
    <CapabilityListPanel entries={entries}>
      {filter !== 'project' && (
        <CapabilityGroup
          label={t('settings.capabilityFilterGlobal')}
          setting={texts.globalPath}
          folder={`~/.agents/${folder}`}
          count={ofAll.length}
          actions={groupActions?.({ level: 'global' })}
          note={groupNote?.({ level: 'global' })}
          empty={
            <>
              {t(texts.empty)}
              <Button size="sm" onClick={() => pane.onAdd({ level: 'global' })}>
                {t(texts.addFirst)}
              </Button>
            </>
          }
        >
          {rows(ofAll)}
        </CapabilityGroup>
      )}
      {filter !== 'global' && (
        <CapabilityGroup
          label={t('settings.capabilityFilterProject')}
          setting={texts.projectPath}
          folder={`${project ? shortenHomePath(project.path) : '<project-root>'}/.agents/${folder}`}
          count={ofProject.length}
          actions={project && groupActions?.({ level: 'project', projectPath: project.path })}
          note={groupNote?.({ level: 'project' })}
          empty={t(project ? texts.empty : 'settings.selectProjectFirst')}
        >
          {rows(ofProject)}
        </CapabilityGroup>
      )}
    </CapabilityListPanel>
  );
}

/** A letter in the search draws the rows once only: with what it has found. */
const KeptGroups = memo(LevelGroups) as typeof LevelGroups;

/** What the user has for all projects, and with one of them. */
export function LevelPane<Item extends { id: string }>(props: LevelPaneProps<Item>) {
  const { levels, entries, texts, textsOf } = props;
  const { filter, project, newPlace } = levels;
  const { t } = useTranslator();
  // Kept in this component, so a keystroke leaves `props` the same object. With `found` and
  // `isSought` unchanged too, the memoized groups skip that render and follow once the deferred
  // query has caught up.
  const [query, setQuery] = useState('');
  // What was typed stands in its field before the list follows.
  const sought = useDeferredValue(query);
  const { all } = entries;
  // The memo keeps the array itself the same between renders, which the groups depend on to be
  // skipped. A `textsOf` created anew at each render would defeat that. Entries not loaded yet
  // count as none.
  const found = useMemo(
    () => (all ?? []).filter(({ item }) => mentions(textsOf(item), sought)),
    [all, sought, textsOf],
  );
  // Counted after the search but before the filter: with one global and two project matches, the
  // control shows 3, 1 and 2 whichever filter is set.
  const counts = {
    all: found.length,
    global: entriesIn('global', found).length,
    project: entriesIn('project', found).length,
  };

  const market = useRef<HTMLButtonElement>(null);
  // Runs once after mounting, and moves the focus only if no element holds it, so a field that
  // already has it is left alone.
  useEffect(() => {
    // Back from the market, whose controls are gone.
    if (document.activeElement === document.body) market.current?.focus({ preventScroll: true });
  }, []);

  const add = () => {
    // Without a place for a new entry, the button stays usable and a toast says why nothing opens.
    if (newPlace) return props.onAdd(newPlace);
    const text = translator.t('settings.selectProjectFirst');
    useAppStore.getState().showToast(text, { variant: 'error' });
  };
  const addTooltip = t(
    filter === 'project'
      ? 'settings.capabilityCreateInProject'
      : 'settings.capabilityCreateInGlobal',
  );
  // Without a project, the menu is disabled and gets a single option whose empty value matches its
  // own, so it still has a label to show. A query of spaces alone doesn't count as a search, so
  // the groups remain.
  return (
    <>
      <div className="capability-toolbar">
        <SegmentedControl
          label={t('settings.capabilityFilterLabel')}
          value={filter}
          options={(['all', 'global', 'project'] as const).map((value) => ({
            value,
            label: t(FILTERS[value]),
            count: counts[value],
          }))}
          onChange={levels.setFilter}
        />
        <SearchField placeholder={t(texts.search)} value={query} onChange={setQuery} />
        <div className="capability-actions">
          <SettingsMenuSelect
            label={t('settings.selectProject')}
            value={project?.path ?? ''}
            disabled={!project}
            options={
              project
                ? levels.options.map(({ path, name }) => ({ value: path, label: name }))
                : [{ value: '', label: t('settings.noProjects') }]
            }
            onChange={levels.chooseProject}
          />
          <Button ref={market} onClick={props.onMarket}>
            {t(texts.market)}
          </Button>
          {props.otherWay}
          <TooltipButton
            className="btn btn-primary"
            tooltip={addTooltip}
            ariaLabel={t(texts.add)}
            aria-description={addTooltip}
            onClick={add}
          >
            {t(texts.add)}
          </TooltipButton>
        </div>
      </div>
      <KeptGroups pane={props} found={found} isSought={sought.trim() !== ''} onClear={setQuery} />
    </>
  );
}
