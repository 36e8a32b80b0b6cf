/*
 * Shows the searchable list of models inside the model menu and starts the loading of what
 * providers offer. The store's providers and lists become groups for display, and the same groups
 * are flattened into `options`, where a row's number is its position. `useLitRow` keeps the
 * highlighted number while the focus stays in the search field, so Enter looks its model up in
 * `options`. Clicks and Enter both end in `onSelect`; the caller decides whether the list then
 * goes away.
 */
import { type KeyboardEvent, useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  ChevronLeftIcon,
  type Icon,
  MenuHeading,
  MenuItem,
  MenuSeparator,
  SearchField,
  ShowIcon,
  ThinkingIcon,
} from '#renderer/kit';
import { useAppStore, usePlatformProviderModels } from '#renderer/store';
import {
  findProviderModel,
  formatContextWindow,
  isReadyProvider,
  isTessaryProvider,
  modelBadges,
} from '#shared/models';
import type { TextKey } from '#shared/texts';
import { useLitRow } from './lit-row.ts';
import { isSameModel, modelGroups, type OfferedModel } from './model-groups.ts';

/**
 * Indexed directly with what `modelBadges` returns, so each badge it can give needs an entry here;
 * a missing one would throw when the pair is taken apart.
 */
const BADGES = {
  reasoning: [ThinkingIcon, 'chat.modelBadgeReasoning'],
  vision: [ShowIcon, 'chat.modelBadgeVision'],
} as const satisfies Record<string, [Icon, TextKey]>;

/** The abilities of a model and the size of its context. */
function ModelFacts({ provider, model }: OfferedModel) {
  const { t } = useTranslator();
  return (
    <span className="model-facts">
      {modelBadges(model, provider).map((badge) => {
        const [Picture, key] = BADGES[badge];
        return (
          <span key={badge} role="img" aria-label={t(key)} title={t(key)}>
            <Picture size={14} />
          </span>
        );
      })}
      {Boolean(model.contextWindow) && (
        <span className="model-window">{formatContextWindow(model.contextWindow)}</span>
      )}
    </span>
  );
}

export interface ModelMenuListProps {
  selectedProviderId: string | undefined;
  selectedModelId: string | undefined;
  onSelect(option: OfferedModel): void;
  onBack(): void;
}

/** All models that can be talked to, by provider. The focus stays in the field above them. */
export function ModelMenuList({
  selectedProviderId,
  selectedModelId,
  onSelect,
  onBack,
}: ModelMenuListProps) {
  const { t } = useTranslator();
  // Lives only as long as the list is mounted: going back to the menu and opening the list again
  // starts with an empty search.
  const [query, setQuery] = useState('');
  const stored = useAppStore((state) => state.providers);
  const providerModels = useAppStore((state) => state.providerModels);
  const settings = useAppStore((state) => state.settings);
  const { providers, loading, failed } = usePlatformProviderModels(true, stored);
  // Groups without a match are dropped already, so an empty `options` means that there is nothing
  // to show at all.
  const groups = modelGroups(providers, providerModels, settings, query);
  const options = groups.flatMap(({ provider, models }) =>
    models.map((model): OfferedModel => ({ provider, model })),
  );

  // Part of the list's name below. When a loaded list adds or removes rows, the name changes and
  // the highlight returns to `first`, instead of staying on a number that now belongs to another
  // model.
  const ids = options.map(({ provider, model }) => `${provider.id}/${model.modelId}`);
  // A search lights its first match: `Math.min(0, 3 - 1)` is 0 for three matches, and -1 for none.
  // Without one the chosen model is lit, or nothing (-1) if it is not offered. A query of blanks
  // counts as no search here.
  const { lit, activeDescendant, rowProps, moveByKey } = useLitRow({
    id: 'model-menu',
    count: options.length,
    first: query.trim()
      ? Math.min(0, options.length - 1)
      : options.findIndex((option) => isSameModel(option, selectedProviderId, selectedModelId)),
    list: [query, ...ids].join('\n'),
  });

  const handleKey = (event: KeyboardEvent) => {
    // While an input method composes a word, Enter and the arrows belong to it; 229 is the key
    // code browsers report then. `moveByKey` has already prevented the default of the keys it
    // takes.
    if (event.nativeEvent.isComposing || event.keyCode === 229 || moveByKey(event)) return;
    // Undefined when nothing is lit, as `options[-1]` does not exist; Enter then falls through to
    // the return below.
    const option = options[lit];
    // The entry for going back shares this handler. The check for an input leaves Enter there to
    // the entry itself, rather than picking the lit model.
    if (event.key === 'ArrowLeft') onBack();
    else if (event.key === 'Enter' && option && event.target instanceof HTMLInputElement) {
      // The Enter that opened the list may still be held down when the search field gets the
      // focus. Its repeats are swallowed, or they would pick a model at once.
      if (!event.repeat) onSelect(option);
    } else return;
    event.preventDefault();
  };

  // Counts on across the groups and must follow the order of `options`. After a group of two
  // models, the next group's first row is number 2, the same place that `lit` and Enter use.
  let index = -1;
  return (
    <>
      <div className="model-menu-head">
        <MenuItem icon={ChevronLeftIcon} onClick={onBack} onKeyDown={handleKey}>
          {t('chat.model')}
        </MenuItem>
        <MenuSeparator />
        <SearchField
          isBare
          autoFocus
          placeholder={t('chat.searchModels')}
          aria-activedescendant={activeDescendant}
          value={query}
          onChange={setQuery}
          onKeyDown={handleKey}
        />
      </div>
      {loading && (
        <p role="status" className="menu-note">
          {t('settings.modelsLoading')}
        </p>
      )}
      {failed && (
        <p role="alert" className="menu-note">
          {t('settings.modelsFetchFailed')}
        </p>
      )}
      {options.length === 0 && <p className="menu-note">{t('chat.noModelResults')}</p>}
      {groups.map(({ provider, providerDisplayName, models }) => (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
        <div key={provider.id} role="group" aria-label={providerDisplayName}>
          <MenuHeading>{providerDisplayName}</MenuHeading>
          {models.map((model) => {
            index += 1;
            const place = index;
            const option = { provider, model };
            // A blank alias is trimmed to an empty string, and the `||` below then falls back to
            // the display name.
            const alias = findProviderModel(provider, model.modelId)?.alias?.trim();
            return (
              <MenuItem
                key={model.modelId}
                {...rowProps(place)}
                data-model-index={place}
                title={model.modelId}
                checked={isSameModel(option, selectedProviderId, selectedModelId)}
                trailing={<ModelFacts {...option} />}
                onClick={() => onSelect(option)}
              >
                {alias || model.displayName}
              </MenuItem>
            );
          })}
        </div>
      ))}
    </>
  );
}

/** Reads what other providers than the service's offer, once the menu is open. */
export function useListedModels(): void {
  const providers = useAppStore((state) => state.providers);
  useEffect(() => {
    for (const provider of providers) {
      if (isTessaryProvider(provider) || !provider.enabled || !isReadyProvider(provider)) continue;
      // Not awaited, so one slow provider does not hold up the others. Taking the action from
      // `getState` adds no subscription.
      void useAppStore.getState().loadProviderModels(provider.id);
    }
  }, [providers]);
}
