import './import-list.css';
import { type CSSProperties, memo, type ReactNode, useMemo, useRef } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ChevronIcon, joinClassNames, useNearWindow } from '#renderer/kit';
import type { ImportSelection } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import { shortenHomePath } from '../projects/project-index.ts';
import type { ImportGroup } from './groups.ts';

/** What can be chosen. */
export interface ImportItem extends ImportSelection {
  isKnown?: true;
  /** Can't be imported, as the detail of its look says. */
  isUnusable?: boolean;
}

/** What one sees of an item. Texts may come from strangers. */
export interface ImportLook {
  title: string;
  /** Behind the title: what is worth knowing at once. */
  fact?: string | undefined;
  detail?: ReactNode;
}

export const keyOf = ({ source, externalId }: ImportSelection) => `${source}:${externalId}`;

/** A box for several: half checked while only some of them are. */
export function CheckAll(props: {
  keys: readonly string[];
  chosen: ReadonlySet<string>;
  label: string;
  onChange(keys: readonly string[], isChosen: boolean): void;
}) {
  const { keys, chosen, label, onChange } = props;
  const count = keys.reduce((sum, key) => sum + (chosen.has(key) ? 1 : 0), 0);
  const isAll = count > 0 && count === keys.length;
  return (
    <input
      ref={(box) => {
        if (box) box.indeterminate = count > 0 && !isAll;
      }}
      type="checkbox"
      className="ui-check import-check"
      aria-label={label}
      checked={isAll}
      disabled={keys.length === 0}
      onChange={(event) => onChange(keys, event.target.checked)}
    />
  );
}

interface RowsProps<Item> {
  items: readonly Item[];
  chosen: ReadonlySet<string>;
  lookOf(item: Item): ImportLook;
  onChoose(keys: readonly string[], isChosen: boolean): void;
}

/** So many rows are drawn or left out together. */
const RUN_LENGTH = 24;

/** Rows of one height, which are drawn near the window only. */
function Run<Item extends ImportItem>({ items, chosen, lookOf, onChoose }: RowsProps<Item>) {
  const { t } = useTranslator();
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(place);
  return (
    <div
      ref={place}
      className="import-run"
      style={{ '--import-rows': items.length } as CSSProperties}
    >
      {isNear &&
        items.map((item) => {
          const key = keyOf(item);
          const { title, fact, detail } = lookOf(item);
          return (
            <label key={key} className={joinClassNames('import-row', item.isKnown && 'is-known')}>
              <input
                type="checkbox"
                className="ui-check import-check"
                checked={chosen.has(key)}
                disabled={item.isKnown || item.isUnusable}
                onChange={(event) => onChoose([key], event.target.checked)}
              />
              <span className="import-title">
                <bdi className="truncate">{legibleName(title)}</bdi>
                {fact && <small>{fact}</small>}
                {item.isKnown && <small>{t('settings.imported')}</small>}
              </span>
              <span className="import-detail truncate">{detail}</span>
            </label>
          );
        })}
    </div>
  );
}

export interface ImportGroupRowsProps<Item> extends Omit<RowsProps<Item>, 'items'> {
  group: ImportGroup<Item>;
  /** The keys of those that can be chosen. */
  keys: readonly string[];
  isOpen: boolean;
  /** The name of the box that chooses all of them. */
  checkLabel: string;
  /** Says what is counted. */
  countLabel: string;
  onToggle(id: string): void;
}

function GroupRows<Item extends ImportItem>(props: ImportGroupRowsProps<Item>) {
  const { group, keys, isOpen, checkLabel, countLabel, onToggle, ...rows } = props;
  const { id, name, path, items } = group;
  const runs = useMemo(
    () =>
      Array.from({ length: Math.ceil(items.length / RUN_LENGTH) }, (_, run) =>
        items.slice(run * RUN_LENGTH, (run + 1) * RUN_LENGTH),
      ),
    [items],
  );
  return (
    <section className="import-group" aria-label={name}>
      <header>
        <CheckAll keys={keys} chosen={rows.chosen} label={checkLabel} onChange={rows.onChoose} />
        <button type="button" aria-expanded={isOpen} onClick={() => onToggle(id)}>
          <h3 className="truncate">{name}</h3>
          <span className="tabular" title={countLabel}>
            {items.length}
          </span>
          <ChevronIcon size={14} />
        </button>
        {path && (
          <code className="truncate" title={path}>
            {shortenHomePath(path)}
          </code>
        )}
      </header>
      {isOpen && runs.map((run) => <Run key={run[0] ? keyOf(run[0]) : ''} items={run} {...rows} />)}
    </section>
  );
}

/** Drawn anew only when something in it is different. */
export const ImportGroupRows = memo(GroupRows) as typeof GroupRows;
