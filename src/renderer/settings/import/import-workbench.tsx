import { type ReactNode, useCallback, useMemo, useState } from 'react';
import { showErrorToast, useTask } from '#renderer/commands';
import { useTranslator } from '#renderer/foundation';
import { Button, HelpIcon, Notice, SearchField } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import type { ImportCounts, ImportProblem, ImportSelection } from '#shared/ipc';
import { mentions } from '#shared/search';
import type { TextKey } from '#shared/texts';
import type { ImportGroup } from './groups.ts';
import {
  CheckAll,
  ImportGroupRows,
  type ImportItem,
  type ImportLook,
  keyOf,
} from './import-list.tsx';

export interface ImportScan<Item> {
  items: Item[];
  problems?: ImportProblem[];
  /** Something to know about what was found. */
  hint?: string | undefined;
}

export interface ImportWorkbenchProps<Item> {
  /** What is looked for, and where. */
  description: string;
  scan(): Promise<ImportScan<Item>>;
  run(selections: ImportSelection[]): Promise<ImportCounts>;
  /** Told what was chosen, before it is taken over. */
  onStart?(chosen: readonly Item[]): void;
  /** Has the window show what is new. */
  refresh?(): Promise<void>;
  /** These three have to stay the same functions. */
  groupsOf(items: readonly Item[]): ImportGroup<Item>[];
  lookOf(item: Item): ImportLook;
  /** All that a search looks at. */
  textOf(item: Item): string;
  foundText(count: number): string;
  /** How many were found in one group, where that needs other words. */
  countText?(count: number): string;
  emptyText: string;
  selectAllText: string;
  /** The name of the box that chooses all of one group. */
  selectGroupText(name: string): string;
  /** What is said of an import when it is done. The text gets how many were imported and left out. */
  resultKey: TextKey;
  /** A choice that concerns this kind only. */
  option?: ReactNode;
}

/** Names with the reasons why something did not work. */
const reasons = (all: { name: string; error: string }[]) =>
  all.map(({ name, error }) => (
    <span key={name} className="import-reason">
      <bdi>{name}</bdi>: {error}
    </span>
  ));

/** Looks for things of other tools, has the user choose, and takes over what they have chosen. */
export function ImportWorkbench<Item extends ImportItem>(props: ImportWorkbenchProps<Item>) {
  const { scan, run, onStart, refresh, groupsOf, lookOf, textOf, option } = props;
  const { foundText, countText = foundText } = props;
  const { t } = useTranslator();
  const [found, setFound] = useState<ImportScan<Item>>();
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set());
  const [closed, setClosed] = useState<ReadonlySet<string>>(new Set());
  const [failures, setFailures] = useState<ImportCounts['failures']>();
  const [query, setQuery] = useState('');
  const scanning = useTask();
  const importing = useTask();

  const groups = useMemo(() => {
    const shown = (found?.items ?? []).filter((item) => mentions([textOf(item)], query));
    return groupsOf(shown).map((group) => ({
      group,
      keys: group.items
        .filter((item) => !item.isKnown && !item.isUnusable)
        .map((item) => keyOf(item)),
    }));
  }, [found, query, groupsOf, textOf]);
  const allKeys = useMemo(() => groups.flatMap(({ keys }) => keys), [groups]);

  const choose = useCallback((keys: readonly string[], isChosen: boolean) => {
    setChosen((before) => {
      const next = new Set(before);
      for (const key of keys) {
        if (isChosen) next.add(key);
        else next.delete(key);
      }
      return next;
    });
  }, []);
  const toggle = useCallback((id: string) => {
    setClosed((before) => {
      const next = new Set(before);
      if (!next.delete(id)) next.add(id);
      return next;
    });
  }, []);

  async function look() {
    setFound(await scan());
    setChosen(new Set());
  }
  const startScan = () =>
    void scanning.run(async () => {
      await look();
      setClosed(new Set());
      setFailures(undefined);
    });
  const startImport = () =>
    void importing.run(async () => {
      const items = found?.items.filter((item) => chosen.has(keyOf(item))) ?? [];
      onStart?.(items);
      const { failures: failed, ...counts } = await run(
        items.map(({ source, externalId }) => ({ source, externalId })),
      );
      useAppStore.getState().showToast(t(props.resultKey, { ...counts }), {
        variant: counts.failed > 0 ? 'error' : 'success',
      });
      setFailures(failed);
      // What has been imported is, whether or not the lists can be read anew.
      await Promise.all([refresh?.().catch(showErrorToast), look().catch(showErrorToast)]);
    });

  const scanLabel = t(scanning.isBusy ? 'settings.importScanning' : 'settings.importScan');
  if (!found) {
    return (
      <div className="import-idle">
        <p>{props.description}</p>
        <Button variant="primary" busy={scanning.isBusy} onClick={startScan}>
          {scanLabel}
        </Button>
      </div>
    );
  }
  const count = groups.reduce((sum, { group }) => sum + group.items.length, 0);
  const { problems = [], hint } = found;
  return (
    <>
      <div className="import-toolbar">
        <SearchField placeholder={t('nav.search')} value={query} onChange={setQuery} />
        {option}
        <Button busy={scanning.isBusy} onClick={startScan}>
          {scanLabel}
        </Button>
        <Button
          variant="primary"
          busy={importing.isBusy}
          disabled={chosen.size === 0}
          onClick={startImport}
        >
          {importing.isBusy
            ? t('settings.importing')
            : t('settings.importSelected', { count: chosen.size })}
        </Button>
      </div>
      {failures && (
        <Notice tone="warning" title={t('settings.importFailures')}>
          {reasons(failures)}
        </Notice>
      )}
      {problems.length > 0 && (
        <Notice tone="warning" title={t('settings.importUnreadable')}>
          {reasons(problems.map(({ path, error }) => ({ name: path, error })))}
        </Notice>
      )}
      <div className="import-found">
        <CheckAll keys={allKeys} chosen={chosen} label={props.selectAllText} onChange={choose} />
        <span aria-live="polite">{foundText(count)}</span>
        {chosen.size > 0 && (
          <span>{t('settings.importSelectedCount', { count: chosen.size })}</span>
        )}
        {hint && <HelpIcon label={hint} />}
      </div>
      {count === 0 && <p className="import-empty">{props.emptyText}</p>}
      {groups.map(({ group, keys }) => (
        <ImportGroupRows
          key={group.id}
          group={group}
          keys={keys}
          checkLabel={props.selectGroupText(group.name)}
          countLabel={countText(group.items.length)}
          isOpen={!closed.has(group.id)}
          chosen={chosen}
          lookOf={lookOf}
          onChoose={choose}
          onToggle={toggle}
        />
      ))}
    </>
  );
}
