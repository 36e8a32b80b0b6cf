import { FolderInput } from 'lucide-react';
import { type ReactNode, useState } from 'react';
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
import { mentions } from '#shared/catalogues';
import type { Place } from '#shared/projects';
import type { TextKey } from '#shared/texts';
import { shortenHomePath } from '../projects/project-index.ts';
import {
  CapabilityGroup,
  CapabilityList,
  type CapabilityLook,
  CapabilityRow,
  type CapabilityRowProps,
} from './capability-list.tsx';
import type { Levels } from './levels.ts';
import { type Entries, type Entry, saySuccess } from './use-entries.ts';

const MoveIcon = scaledIcon(FolderInput);

const FILTERS = {
  all: 'settings.capabilityFilterAll',
  global: 'settings.capabilityFilterGlobal',
  project: 'settings.capabilityFilterProject',
} as const;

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
  /** In which texts of an item the user's words are looked for. */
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
  onEdit(entry: Entry<Item>): void;
  onSwitch(entry: Entry<Item>): void;
  /** Answers the item as it is there. */
  move(request: { id: string; from: Place; to: Place }): Promise<Item>;
  remove(id: string, place: Place): Promise<unknown>;
  /** At the end of a group's heading. */
  groupActions?(place: Place): ReactNode;
}

/** What the user has for all projects, and with one of them. */
export function LevelPane<Item extends { id: string }>(props: LevelPaneProps<Item>) {
  const { levels, entries, texts, folder, nameOf, groupActions } = props;
  const { canMove = () => true, canRemove = () => true } = props;
  const { filter, project, newPlace } = levels;
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const found = (entries.all ?? []).filter(({ item }) => mentions(props.textsOf(item), query));
  const ofLevel = (level: Place['level']) => found.filter(({ place }) => place.level === level);
  const [ofAll, ofProject] = [ofLevel('global'), ofLevel('project')];
  const counts = { all: found.length, global: ofAll.length, project: ofProject.length };

  const add = () => {
    if (newPlace) return props.onAdd(newPlace);
    const text = translator.t('settings.selectProjectFirst');
    useAppStore.getState().showToast(text, { variant: 'error' });
  };
  const move = (entry: Entry<Item>, target: { place: Place; name: string }) =>
    entries.change(entry, async () => {
      const { id } = entry.item;
      const moved = await props.move({ id, from: entry.place, to: target.place });
      const values = { name: nameOf(entry.item), target: target.name };
      if (moved.id === id) return saySuccess('settings.capabilityMoved', values);
      saySuccess('settings.capabilityMovedRenamed', { ...values, newName: nameOf(moved) });
    });
  const remove = (entry: Entry<Item>) =>
    entries.change(entry, async () => {
      await props.remove(entry.item.id, entry.place);
      saySuccess('settings.capabilityDeleted', { name: nameOf(entry.item) });
    });

  const menuOf = (entry: Entry<Item>) => (close: () => void) => {
    const target = levels.otherPlace(entry);
    return (
      <>
        {props.menuOf(entry, close)}
        {target && canMove(entry.item) && (
          <MenuItem
            icon={MoveIcon}
            onClick={() => {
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
  const rows = (list: readonly Entry<Item>[]) =>
    list.map((entry) => (
      <CapabilityRow
        key={entry.key}
        entry={entry}
        look={props.lookOf(entry)}
        isBusy={entries.isBusy(entry)}
        onSwitch={() => props.onSwitch(entry)}
        onEdit={() => props.onEdit(entry)}
        menu={menuOf(entry)}
        {...props.rowOf?.(entry)}
      />
    ));

  const isSought = query.trim() !== '';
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
        <Button onClick={props.onMarket}>{t(texts.market)}</Button>
        <TooltipButton
          className="btn btn-primary"
          tooltip={t(
            filter === 'project'
              ? 'settings.capabilityCreateInProject'
              : 'settings.capabilityCreateInGlobal',
          )}
          onClick={add}
        >
          {t(texts.add)}
        </TooltipButton>
      </div>
      <CapabilityList entries={entries}>
        {isSought && found.length === 0 && (
          <div className="capability-empty">
            {t('settings.capabilityNoMatches')}
            <Button size="sm" onClick={() => setQuery('')}>
              {t('settings.clearSearch')}
            </Button>
          </div>
        )}
        {!(isSought && found.length === 0) && filter !== 'project' && (
          <CapabilityGroup
            label={t('settings.capabilityFilterGlobal')}
            setting={texts.globalPath}
            folder={`~/.agents/${folder}`}
            count={ofAll.length}
            actions={groupActions?.({ level: 'global' })}
            empty={
              <>
                {t(texts.empty)}
                <Button size="sm" onClick={() => props.onAdd({ level: 'global' })}>
                  {t(texts.addFirst)}
                </Button>
              </>
            }
          >
            {rows(ofAll)}
          </CapabilityGroup>
        )}
        {!(isSought && found.length === 0) && filter !== 'global' && (
          <CapabilityGroup
            label={t('settings.capabilityFilterProject')}
            setting={texts.projectPath}
            folder={`${project ? shortenHomePath(project.path) : '<project-root>'}/.agents/${folder}`}
            count={ofProject.length}
            actions={project && groupActions?.({ level: 'project', projectPath: project.path })}
            empty={t(project ? texts.empty : 'settings.selectProjectFirst')}
          >
            {rows(ofProject)}
          </CapabilityGroup>
        )}
      </CapabilityList>
    </>
  );
}
