/*
 * Lists the models chosen for a provider, with a search field, reordering by drag, removal and a
 * settings panel that unfolds under a row. The parent holds all of the state: an edit builds a new
 * `chosen` array and passes it to `onChange`, and `shown` is the part of it that gets drawn.
 * `ChosenModels` creates one sortable and shares it with its rows, which make the other edits
 * themselves. Media models appear as fixed rows without handle, settings or remove button.
 */
import { GripVertical } from 'lucide-react';
import { useTranslator } from '#renderer/foundation';
import {
  ChevronDownIcon,
  ChevronIcon,
  CloseIcon,
  joinClassNames,
  moveInList,
  SearchField,
  scaledIcon,
  TooltipButton,
  useSortable,
} from '#renderer/kit';
import {
  type ModelBinding,
  type ModelInfo,
  modelIdsEqual,
  platformMediaKind,
} from '#shared/models';
import { countedLimits, type ModelRow } from '../rules/selection.ts';
import { ModelLimits } from './found-models.tsx';
import { LazyRows } from './lazy-rows.tsx';
import { ModelSettings } from './model-settings.tsx';

const GripIcon = scaledIcon(GripVertical);

export interface ChosenModelsProps {
  rows: readonly ModelRow[];
  /**
   * The full list, with media models and those that the search hides. Edits start from this one,
   * never from `shown`, or hidden models would be lost.
   */
  chosen: readonly ModelBinding[];
  /** The models that the search leaves. */
  shown: readonly ModelBinding[];
  onChange(chosen: ModelBinding[]): void;
  /**
   * The text is only displayed and reported here; `shown` has to arrive already filtered by it.
   */
  query: string;
  onQuery(query: string): void;
  /**
   * One id for the whole list, so opening a model's settings closes those of another.
   */
  openId: string | undefined;
  onOpen(id: string | undefined): void;
  isAutoPicked: boolean;
  apiStyle: string;
  imageModelIds: readonly string[];
  onImageModel(modelId: string, isOn: boolean): void;
  busy: boolean;
}

/** The chosen models of a provider, in the order in which menus show them. */
export function ChosenModels(props: ChosenModelsProps) {
  const { rows, chosen, shown, onChange, query, busy } = props;
  const { t } = useTranslator();
  // Models of the service for other media stand at the end, and can't be moved.
  const movable = shown.filter(({ id }) => !platformMediaKind(id));
  // Switched off with fewer than two movable rows. `canMove` on the rows repeats this test in
  // reverse, so the two have to change together.
  const sortable = useSortable({
    items: movable,
    disabled: busy || movable.length < 2,
    // Refusing a media model as the target keeps a dragged model from landing among those at the
    // end.
    canDrop: (_, target) => !platformMediaKind(target),
    // The move is applied to `chosen`, although the drag happens among the shown rows, so models
    // outside the search result stay in the list.
    onMove: (moved, to) => onChange([...moveInList(chosen, moved, to)]),
    chip: ([id]) => <span className="model-id">{id}</span>,
  });
  return (
    <>
      <header className="provider-models-head">
        <h3>
          {t('settings.modelConfigurations')} <span>{chosen.length}</span>
        </h3>
      </header>
      <SearchField
        value={query}
        onChange={props.onQuery}
        placeholder={t('settings.searchChosenModels')}
        disabled={busy || chosen.length === 0}
      />
      <div className="provider-models-list">
        {props.isAutoPicked && (
          <p className="provider-models-note">{t('settings.modelsAutoPicked')}</p>
        )}
        {shown.length === 0 && (
          <p className="provider-models-placeholder">
            {t(chosen.length === 0 ? 'settings.noModelsChosen' : 'settings.noChosenModelMatches')}
          </p>
        )}
        <LazyRows rows={shown} rowHeight="calc(32px * var(--font-scale))">
          {(binding) => (
            <ChosenModelRow
              key={binding.id}
              {...props}
              binding={binding}
              info={rows.find((row) => modelIdsEqual(row.id, binding.id))?.info}
              sortable={sortable}
              canMove={!busy && movable.length > 1}
            />
          )}
        </LazyRows>
      </div>
      {sortable.chip}
    </>
  );
}

/**
 * Takes the list's props whole, because a row's edits replace the entire `chosen` array.
 */
interface ChosenModelRowProps extends ChosenModelsProps {
  binding: ModelBinding;
  info: ModelInfo | undefined;
  sortable: ReturnType<typeof useSortable>;
  canMove: boolean;
}

/** A chosen model. Those for other media come with the service, and can't be changed. */
function ChosenModelRow(props: ChosenModelRowProps) {
  // Removal compares binding objects, so `shown` must hold the very objects that are in `chosen`.
  // A change from the settings panel is matched by id instead, so the panel has to return the
  // binding with its id unchanged.
  const { binding, info, sortable, canMove, chosen, onChange, openId, onOpen, busy } = props;
  const { t } = useTranslator();
  const { id } = binding;
  // An alias of spaces trims to an empty string, for which React draws nothing.
  const alias = binding.alias?.trim();
  const isMedia = platformMediaKind(id) !== undefined;
  // The media check comes first, so such a row stays closed even if `openId` names it.
  const isOpen = !isMedia && openId === id;
  return (
    <div
      {...sortable.itemProps(id)}
      className={joinClassNames(
        'provider-chosen-row',
        isMedia && 'is-media',
        sortable.classNameOf(id),
      )}
    >
      <div className="chosen-model">
        {!isMedia && (
          <button
            type="button"
            {...sortable.handleProps(id)}
            className="chosen-model-handle"
            aria-label={t('settings.reorderModel', { name: id })}
            title={t('settings.reorderModel', { name: id })}
            disabled={!canMove}
          >
            <GripIcon size={14} />
          </button>
        )}
        <span className="model-id truncate selectable" title={id}>
          {id}
        </span>
        {alias && <span className="truncate">{alias}</span>}
        <ModelLimits id={id} {...countedLimits(binding, info)} />
        {!isMedia && (
          <>
            <button
              type="button"
              className="chosen-model-more"
              aria-expanded={isOpen}
              aria-controls={isOpen ? `model-advanced-${id}` : undefined}
              onClick={() => onOpen(isOpen ? undefined : id)}
            >
              {t('settings.advanced')}
              {isOpen ? <ChevronDownIcon size={14} /> : <ChevronIcon size={14} />}
            </button>
            <TooltipButton
              className="icon-btn"
              tooltip={t('settings.removeModel')}
              disabled={busy}
              onClick={() => onChange(chosen.filter((other) => other !== binding))}
            >
              <CloseIcon size={14} />
            </TooltipButton>
          </>
        )}
      </div>
      {isOpen && (
        <ModelSettings
          id={`model-advanced-${id}`}
          binding={binding}
          info={info}
          onChange={(next) =>
            onChange(chosen.map((other) => (other.id === next.id ? next : other)))
          }
          apiStyle={props.apiStyle}
          isImageModel={props.imageModelIds.some((other) => modelIdsEqual(other, id))}
          onImageModel={(isOn) => props.onImageModel(id, isOn)}
          busy={busy}
        />
      )}
    </div>
  );
}
