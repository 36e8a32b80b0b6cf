/*
 * Adapts the kit's `SearchMenu` to models: pairs of provider and model become items grouped by
 * account label, and the menu gets its texts and its button here. The open state and the list
 * belong to the caller, which receives a picked `modelPairKey` and has to find the pair for it.
 */
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  ChevronDownIcon,
  SearchMenu,
  type SearchMenuItem,
  type SearchMenuProps,
} from '#renderer/kit';
import { providerAccountLabel } from '#renderer/store';
import { type ModelPair, modelPairKey } from './rules/choices.ts';

export const modelSearchItem = (pair: ModelPair): SearchMenuItem => ({
  key: modelPairKey(pair),
  group: providerAccountLabel(pair.provider),
  label: pair.modelId,
  style: MODEL_ID_STYLE,
});

/**
 * Can stand below `modelSearchItem`, since that function reads it when called and not while the
 * module loads.
 */
export const MODEL_ID_STYLE = { font: 'var(--type-code)' };

export interface ModelSearchMenuProps
  extends Pick<
    SearchMenuProps,
    'label' | 'items' | 'current' | 'onPick' | 'open' | 'onToggle' | 'notes'
  > {
  disabled: boolean;
}

/** Changes the model of a row: behind its button are those of all providers. */
export function ModelSearchMenu({ disabled, ...menu }: ModelSearchMenuProps) {
  const { t } = useTranslator();
  return (
    <SearchMenu
      {...menu}
      searchLabel={t('settings.defaultModelSearch')}
      emptyText={t('settings.noModelMatches')}
      trigger={(ref, toggle) => (
        <Button
          ref={ref}
          variant="ghost"
          className="ends-at-edge"
          aria-haspopup="dialog"
          aria-expanded={menu.open}
          disabled={disabled}
          onClick={toggle}
        >
          {t('settings.changeDefaultModel')}
          <ChevronDownIcon size={14} />
        </Button>
      )}
    />
  );
}
