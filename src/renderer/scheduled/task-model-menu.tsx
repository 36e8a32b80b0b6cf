/*
 * Lets the user pick a model and a thinking level for a scheduled task, or go back to the default
 * model. The composer's menu is given a target made from the task's stored choice, and what it
 * would configure in a session goes to onChange instead. The label is worked out apart from that,
 * from the providers, their listed models and the settings. The choice itself is held by the
 * caller.
 */
import { ModelThinkingMenu } from '#renderer/composer';
import { useTranslator } from '#renderer/foundation';
import { MenuItem } from '#renderer/kit';
import {
  defaultThinkingLevel,
  providerAccountLabel,
  useAppStore,
  withModelThinkingSupport,
} from '#renderer/store';
import {
  clampThinkingLevel,
  imageGenerationBindings,
  modelDisplayLabel,
  modelIdsEqual,
  type ProviderRow,
  providerModelOptions,
} from '#shared/models';
import type { TaskModel } from './task-draft.ts';

/** The name of a provider, with its id where another one is called the same. */
function distinctName(provider: ProviderRow, providers: readonly ProviderRow[]): string {
  const name = providerAccountLabel(provider);
  // Compares by identity, so the provider must come from the same array. Accounts 'Work' and
  // 'work' with the ids p1 and p2 become 'Work (p1)' and 'work (p2)'.
  const isSame = (other: ProviderRow) =>
    other !== provider && providerAccountLabel(other).toLowerCase() === name.toLowerCase();
  return providers.some(isSame) ? `${name} (${provider.id})` : name;
}

function useModelLabel({ providerId = '', modelId = '' }: TaskModel): string {
  const { t } = useTranslator();
  const providers = useAppStore((state) => state.providers);
  const listed = useAppStore((state) => state.providerModels[providerId]);
  const settings = useAppStore((state) => state.settings);
  // Half a choice counts as none. The hooks stand above this return because they must run in the
  // same order at every render.
  if (!providerId || !modelId) return t('settings.defaultModel');
  const images = imageGenerationBindings(
    settings?.imageGenerationModels,
    settings?.imageGeneration,
  );
  const provider = providers.find(({ id }) => id === providerId);
  const model =
    provider?.enabled &&
    providerModelOptions(provider, listed ?? [], images).find((option) =>
      modelIdsEqual(option.modelId, modelId),
    );
  // Reached when the provider is gone or disabled, or no longer offers the model. The raw ids
  // still tell the user what was chosen.
  if (!provider || !model) {
    return t('scheduled.unavailableModel', { provider: providerId, model: modelId });
  }
  const entry = listed?.find((one) => modelIdsEqual(one.modelId, modelId));
  const name = modelDisplayLabel(provider, modelId, entry?.displayName ?? model.displayName);
  return `${distinctName(provider, providers)} · ${name}`;
}

export interface ScheduledModelMenuProps {
  value: TaskModel;
  disabled: boolean;
  onChange(model: TaskModel): void;
}

/** The composer's menu, for a choice that is kept with the task. */
export function ScheduledModelMenu({ value, disabled, onChange }: ScheduledModelMenuProps) {
  const { t } = useTranslator();
  const { providerId = '', modelId } = value;
  const provider = useAppStore((state) => state.providers.find(({ id }) => id === providerId));
  const listed = useAppStore((state) => state.providerModels[providerId]);
  const thinkingProvider = provider && withModelThinkingSupport(provider, modelId, listed);
  const { supportsReasoning = false, supportedThinkingLevels = [] } = thinkingProvider ?? {};
  // A task without a level of its own runs with what the model usually has.
  const usual = useAppStore((state) => defaultThinkingLevel({ providerId, modelId }, state));
  // The task's own level comes first, then the usual one, then 'off'. Without a provider there is
  // no reasoning support and the list of levels is empty.
  const thinkingLevel = clampThinkingLevel(
    { supportsReasoning, supportedThinkingLevels },
    value.thinkingLevel ?? usual ?? 'off',
  );
  return (
    <ModelThinkingMenu
      modelLabel={useModelLabel(value)}
      target={{
        mode: 'agent',
        provider,
        modelId,
        thinkingProvider,
        thinkingLevel,
        controlsBlocked: disabled,
        // Parts that the menu leaves out are filled from the present choice, so changing only the
        // level keeps provider and model.
        async configureActiveSession(choice) {
          onChange({
            providerId: choice.providerId ?? provider?.id,
            modelId: choice.modelId ?? modelId,
            thinkingLevel: choice.thinkingLevel,
          });
        },
      }}
      rootActions={(close) =>
        provider && (
          <MenuItem
            onClick={() => {
              // The empty choice that follows has no provider and no model, which useModelLabel
              // shows as the default.
              close();
              onChange({});
            }}
          >
            {t('settings.defaultModel')}
          </MenuItem>
        )
      }
    />
  );
}
