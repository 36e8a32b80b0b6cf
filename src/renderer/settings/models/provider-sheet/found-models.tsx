/*
 * Draws the pane of models that a provider offers: a search field, a box for all visible rows, and
 * one box per row. The pane itself keeps only the search text and the id of the row focused last.
 * Which rows are ticked comes in with the props, and a tick goes out through toggle as a complete
 * new selection, which the owner hands back on the next render. The rows are one stop of the Tab
 * key, with arrow keys between the boxes, and are drawn in blocks as they come near the window.
 */
import { type KeyboardEvent, type MouseEvent, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  Checkbox,
  HelpIcon,
  joinClassNames,
  RefreshIcon,
  SearchField,
} from '#renderer/kit';
import { formatContextWindow, type ModelBinding, platformMediaKind } from '#shared/models';
import { mentions } from '#shared/search';
import type { TextKey } from '#shared/texts';
import { type ModelRow, withoutRows, withRows } from '../rules/selection.ts';
import type { ModelDiscovery } from '../use-model-discovery.ts';
import { ModelFetchErrorNote } from './fetch-error-note.tsx';
import { LazyRows } from './lazy-rows.tsx';

export interface FoundModelsProps {
  discovery: ModelDiscovery;
  /** Absent while there is nothing to ask, or an answer is waited for. */
  onReload: (() => void) | undefined;
  rows: readonly ModelRow[];
  /**
   * The present selection. Each change is worked out from this list, so it must be the newest one
   * at every render.
   */
  chosen: readonly ModelBinding[];
  /**
   * Gets the whole next selection, not just what was added; onRemove likewise gets everything that
   * is left.
   */
  onAdd(chosen: ModelBinding[]): void;
  onRemove(chosen: ModelBinding[]): void;
  busy: boolean;
}

const LIST_NOTES: Partial<Record<string, TextKey>> = {
  catalog: 'settings.modelsFromCatalogNote',
  fallback: 'settings.modelsFallbackNote',
};

/** The models that the provider offers, to tick. */
export function FoundModels(props: FoundModelsProps) {
  const { discovery, onReload, rows, chosen, onAdd, onRemove, busy } = props;
  const { t } = useTranslator();
  const [query, setQuery] = useState('');
  const [focusedId, setFocusedId] = useState<string>();
  // Everything below works on the rows that match the search, so the box in the head ticks or
  // unticks only what is visible and leaves hidden rows as they are.
  const shown = rows.filter(({ id, displayName }) => mentions([id, displayName], query));
  // The row focused last keeps the tab stop while it matches the search; otherwise the first row
  // that can be ticked takes it. If only platform media rows are visible, there is no stop.
  const tabStop = (shown.find(({ id }) => id === focusedId) ?? shown.find(isFree))?.id;
  // A row has a binding exactly when it is chosen. With 3 of 5 visible rows bound, ticked is 3 and
  // isAll false: the head box shows the mixed state, and pressing it adds the other two.
  const ticked = shown.filter(({ binding }) => binding).length;
  const isAll = ticked === shown.length;
  // A source other than the two in LIST_NOTES, or none at all, gives no note and so no help icon.
  const note = LIST_NOTES[discovery.source ?? ''];
  const isLoading = discovery.status === 'loading';
  // One row and all visible rows take the same path, as a list of rows and the state wanted for
  // them.
  const toggle = (some: readonly ModelRow[], isOn: boolean) =>
    isOn ? onAdd(withRows(chosen, some)) : onRemove(withoutRows(chosen, some));
  return (
    <section className="provider-models-pane" aria-label={t('settings.serviceModels')}>
      <header className="provider-models-head">
        {shown.length > 0 && (
          <Checkbox
            className="is-alone"
            label={t(
              isAll ? 'settings.deselectAllVisibleModels' : 'settings.selectAllVisibleModels',
            )}
            ref={(box) => {
              // The mixed state exists only as a DOM property, so it is set through the ref. The
              // function is new at each render, which makes React call it again and keeps the box
              // up to date.
              if (box) box.indeterminate = ticked > 0 && !isAll;
            }}
            checked={isAll}
            disabled={busy}
            onChange={() => toggle(shown, !isAll)}
          />
        )}
        <h3>{t('settings.serviceModels')}</h3>
        {note && <HelpIcon label={t(note)} />}
        <Button
          variant="ghost"
          size="sm"
          className={joinClassNames('ends-at-edge', isLoading && 'is-loading')}
          disabled={busy || !onReload}
          onClick={onReload}
        >
          <RefreshIcon size={14} />
          {t(isLoading ? 'settings.modelsLoading' : 'settings.fetchModelList')}
        </Button>
      </header>
      <SearchField value={query} onChange={setQuery} placeholder={t('settings.searchModelId')} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the boxes in it have the keyboard */}
      <div className="provider-models-list" onKeyDown={moveByArrow}>
        {discovery.status === 'error' && rows.length > 0 && (
          <ModelFetchErrorNote form="banner" error={discovery.error} />
        )}
        {shown.length === 0 && <EmptyList discovery={discovery} isSearch={rows.length > 0} />}
        <LazyRows rows={shown} rowHeight="var(--ds-row)">
          {(row) => (
            <FoundModel
              key={row.id}
              row={row}
              busy={busy}
              isTabStop={row.id === tabStop}
              onFocus={() => setFocusedId(row.id)}
              onToggle={toggle}
            />
          )}
        </LazyRows>
      </div>
    </section>
  );
}

function EmptyList(props: { discovery: ModelDiscovery; isSearch: boolean }) {
  const { t } = useTranslator();
  const { status, error } = props.discovery;
  // With rows present, the banner above the list already tells the error, so an empty result is
  // then put down to the search.
  if (status === 'error' && !props.isSearch) {
    return <ModelFetchErrorNote form="placeholder" error={error} />;
  }
  const words: TextKey = props.isSearch
    ? 'settings.noModelMatches'
    : status === 'loading'
      ? 'settings.modelsLoading'
      : status === 'idle'
        ? 'settings.modelsEmptyHint'
        : 'settings.modelsNoneFromService';
  return <p className="provider-models-placeholder">{t(words)}</p>;
}

/** Marking a part of the id means to copy it: the press that ends there ticks nothing. */
function keepSelection(event: MouseEvent<HTMLElement>) {
  // A click made by the keyboard has a detail of 0 and passes, so Space still ticks while text is
  // marked. The second argument of containsNode counts a row that is only partly marked.
  const selection = document.getSelection();
  const isMarked =
    event.detail > 0 &&
    !selection?.isCollapsed &&
    selection?.containsNode(event.currentTarget, true);
  // A press on the box itself is let through, since nobody marks text there.
  if (isMarked && !(event.target instanceof HTMLInputElement)) event.preventDefault();
}

/** The others come with the service, and can't be left out. */
const isFree = ({ id }: ModelRow) => platformMediaKind(id) === undefined;

/** The list is one stop of the Tab key: from box to box lead the arrows. */
function moveByArrow(event: KeyboardEvent<HTMLElement>) {
  // Other keys give undefined here and keep their usual effect.
  const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
  if (!step) return;
  // Read anew at each press, because rows that are not drawn have no box in the document. Disabled
  // boxes are skipped, as they can't take the focus.
  const boxes = [...event.currentTarget.querySelectorAll('input:not(:disabled)')];
  // Past either end the index finds nothing and the focus stays: with three boxes, ArrowDown on
  // the last one looks up index 3.
  const next = boxes[boxes.indexOf(event.target as Element) + step];
  // Done even when there is no next box, so that the arrow doesn't scroll the list at its ends.
  event.preventDefault();
  // The focus fires the onFocus of that box, which makes its row the new tab stop.
  if (next instanceof HTMLElement) next.focus();
}

interface FoundModelProps {
  row: ModelRow;
  busy: boolean;
  isTabStop: boolean;
  onFocus(): void;
  onToggle(rows: readonly ModelRow[], isOn: boolean): void;
}

function FoundModel({ row, busy, isTabStop, onFocus, onToggle }: FoundModelProps) {
  const { id, displayName, binding } = row;
  return (
    <div className="found-model" onClickCapture={keepSelection}>
      <Checkbox
        checked={binding !== undefined}
        disabled={busy || !isFree(row)}
        tabIndex={isTabStop ? 0 : -1}
        onFocus={onFocus}
        onChange={() => onToggle([row], !binding)}
        label={
          <>
            <span className="model-id truncate" title={id}>
              {id}
            </span>
            {displayName !== id && <span className="truncate">{displayName}</span>}
            <ModelLimits {...row} />
          </>
        }
      />
    </div>
  );
}

/** How much a model can have in view and how much it can say; of others, what they make. */
export function ModelLimits(props: Pick<ModelRow, 'id' | 'contextWindow' | 'maxTokens'>) {
  const { t } = useTranslator();
  const { id, contextWindow, maxTokens } = props;
  // An id without a media kind shows two token counts, the context window and then the output. A
  // media model shows a word for its kind instead.
  const kind = platformMediaKind(id);
  return (
    <span className="model-limits">
      {kind
        ? t(kind === 'image' ? 'settings.imageModel' : 'settings.platformVideoModel')
        : `${formatContextWindow(contextWindow)} · ${formatContextWindow(maxTokens)}`}
    </span>
  );
}
