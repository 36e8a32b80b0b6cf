/*
 * Shows the stored default language model and lets the user pick another from a searchable menu.
 * What the row displays comes from the settings and the `providers` prop, while the menu's entries
 * come from the list that `usePlatformProviderModels` returns, so the two can differ. A pick
 * travels as a `modelPairKey` string, is resolved back to its choice and handed to `onChoose`, and
 * the menu closes once that promise has resolved.
 */
import { useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { SettingsRow } from '#renderer/kit';
import { usePlatformProviderModels } from '#renderer/store';
import { type ImageGenerationBinding, modelIdsEqual, type ProviderRow } from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { ModelName } from './model-name.tsx';
import { ModelSearchMenu, modelSearchItem } from './model-search-menu.tsx';
import {
  isProviderReady,
  languageModelChoices,
  type ModelPair,
  modelPairKey,
} from './rules/choices.ts';

export interface DefaultModelRowProps {
  settings: AppSettings;
  providers: readonly ProviderRow[];
  imageModels: readonly ImageGenerationBinding[];
  /** The model that is being made the default. */
  busyId: string | undefined;
  onChoose(choice: ModelPair): Promise<void>;
}

/** The model that new sessions start with. Its menu has all that the service offers now. */
export function DefaultModelRow(props: DefaultModelRowProps) {
  const { settings, providers, imageModels, busyId, onChoose } = props;
  const { t } = useTranslator();
  const [isOpen, setOpen] = useState(false);
  const latest = usePlatformProviderModels(isOpen, providers);
  const isReady = (provider: ProviderRow) => isProviderReady(provider, imageModels);
  const choices = languageModelChoices(latest.providers.filter(isReady), imageModels);

  const provider = providers.find(({ id }) => id === settings.defaultProviderId);
  // `||` is needed here, because a stored id of spaces trims to an empty string and has to count
  // as unset. With such an id and provider models [a, b], the result is a; the provider's own
  // `defaultModelId` is used only if its list is empty.
  const modelId =
    settings.defaultModelId?.trim() || provider?.models[0]?.id || provider?.defaultModelId;
  // Undefined if the provider is gone or not ready, or if the model isn't among its choices. The
  // row then shows the stored id with a marker, or just a text.
  const current =
    provider && isReady(provider)
      ? languageModelChoices([provider], imageModels).find((choice) =>
          modelIdsEqual(choice.modelId, modelId),
        )
      : undefined;
  const items = choices.map((choice) => ({
    ...modelSearchItem(choice),
    disabled: choice.provider.id === busyId,
  }));

  // A key that matches no present choice is ignored, and so is any pick while something is busy,
  // even for a provider whose entries look enabled.
  const choose = async (key: string) => {
    const choice = choices.find((other) => modelPairKey(other) === key);
    if (!choice || busyId) return;
    await onChoose(choice);
    setOpen(false);
  };
  const isAnyReady = providers.some(isReady);
  return (
    <SettingsRow
      titleKey="settings.defaultModel"
      detail={
        current ? (
          <ModelName provider={current.provider} modelId={current.modelId} />
        ) : provider && settings.defaultModelId ? (
          <>
            <ModelName provider={provider} modelId={settings.defaultModelId} />
            <span className="model-marker">{t('settings.noDefaultProvider')}</span>
          </>
        ) : (
          t(isAnyReady ? 'settings.noDefaultProvider' : 'settings.defaultModelNone')
        )
      }
    >
      <ModelSearchMenu
        label={t('settings.defaultModel')}
        items={items}
        current={current && modelPairKey(current)}
        open={isOpen}
        onToggle={setOpen}
        onPick={(key) => void choose(key)}
        notes={
          <>
            {latest.loading && (
              <p role="status" className="menu-note">
                {t('settings.modelsLoading')}
              </p>
            )}
            {latest.failed && (
              <p role="alert" className="menu-note">
                {t('settings.modelsFetchFailed')}
              </p>
            )}
          </>
        }
        disabled={!isAnyReady}
      />
    </SettingsRow>
  );
}
