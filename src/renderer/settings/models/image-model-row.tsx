/*
 * Draws the settings row for the model that makes images, from the stored bindings and the
 * providers they belong to. Each binding becomes an option, disabled if its provider can't serve
 * the model. The row shows plain text when the only usable option is already active, and a menu
 * otherwise. A pick comes back as a key and is turned into its binding again for `onChange`.
 */
import { useTranslator } from '#renderer/foundation';
import { SettingsMenuSelect, SettingsRow } from '#renderer/kit';
import {
  type ImageGenerationBinding,
  imageGenerationBindings,
  modelIdsEqual,
  type ProviderRow,
} from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { canServeModel } from './rules/image-settings.ts';

export interface ImageModelRowProps {
  /** The settings, with the image models that come with the service. */
  settings: Pick<AppSettings, 'imageGeneration' | 'imageGenerationModels'>;
  providers: readonly ProviderRow[];
  busy: boolean;
  onChange(binding: ImageGenerationBinding): void;
}

/**
 * The separator keeps the pair unambiguous: without it, 'a' with 'bc' and 'ab' with 'c' would give
 * the same key.
 */
const imageBindingKey = ({ providerId, modelId }: ImageGenerationBinding) =>
  `${providerId}\0${modelId}`;

/** The model that makes images. Nothing while none can be used. */
export function ImageModelRow({ settings, providers, busy, onChange }: ImageModelRowProps) {
  const { t } = useTranslator();
  const { imageGeneration: active, imageGenerationModels: models } = settings;
  // Without a stored list, the active binding stands in as the only option, and `flatMap` drops it
  // if it is undefined too.
  const options = imageGenerationBindings(models ?? [active].flatMap((one) => one ?? []), null).map(
    (binding) => {
      const provider = providers.find(({ id }) => id === binding.providerId);
      return {
        binding,
        value: imageBindingKey(binding),
        label: `${provider?.name ?? binding.providerId} · ${binding.modelId}`,
        disabled: !canServeModel(provider, binding.modelId),
      };
    },
  );
  const usable = options.filter(({ disabled }) => !disabled);
  if (usable.length === 0) return null;

  const current = options.find(
    ({ binding }) =>
      binding.providerId === active?.providerId && modelIdsEqual(binding.modelId, active.modelId),
  );
  const isUsable = current !== undefined && !current.disabled;
  // One usable option that is active gives false, so only its label is shown. If the active one is
  // disabled, a single usable option is enough for a menu, as the user must be able to switch to
  // it.
  const hasChoice = usable.length > 1 || !isUsable;
  const state = current ? 'settings.imageModelUnavailable' : 'settings.imageModelUnset';
  return (
    <SettingsRow
      titleKey="settings.imageModel"
      // The choice beside it says the same.
      detail={!hasChoice && current?.label}
    >
      {hasChoice && (
        <SettingsMenuSelect
          className="model-image-selector"
          label={t('settings.imageModel')}
          value={isUsable ? current.value : ''}
          options={
            isUsable ? options : [{ value: '', label: t(state), disabled: true }, ...options]
          }
          busy={busy}
          onChange={(value) => {
            const option = options.find((other) => other.value === value);
            if (option) onChange(option.binding);
          }}
        />
      )}
    </SettingsRow>
  );
}
