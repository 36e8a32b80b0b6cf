/*
 * Shows two settings rows for improving drafts: one picks a model or follows that of the chat, the
 * other picks a thinking level. Both values come from the stored settings and go back through
 * `saveSettings`. What the chosen model supports is derived on each render from the provider row
 * and its model list, which an effect asks the store to load. That result narrows the levels on
 * offer, and fits the level again whenever another model is picked.
 */
import { useEffect, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { SettingsMenuSelect, SettingsRow, useKeptValue } from '#renderer/kit';
import { useAppStore, withModelThinkingSupport } from '#renderer/store';
import { type SessionThinkingLevel, THINKING_LEVELS, type ThinkingLevel } from '#shared/chat';
import {
  canonicalThinkingLevel,
  clampThinkingLevel,
  isReadyProvider,
  type ModelInfo,
  type ProviderRow,
} from '#shared/models';
import type { AppSettings } from '#shared/settings';
import { ModelName } from '../models/model-name.tsx';
import { ModelSearchMenu, modelSearchItem } from '../models/model-search-menu.tsx';
import { languageModelChoices, type ModelPair, modelPairKey } from '../models/rules/choices.ts';

/** The thinking levels of a model; undefined while the model of the chat is followed. */
type Thinking =
  { supportsReasoning: boolean; supportedThinkingLevels: ThinkingLevel[] } | undefined;

/**
 * Gives undefined without a provider row or a model id. The callers take that as "no limits
 * known": `levelFor` then leaves a level as it is, and all levels are offered.
 */
function thinkingOf(
  provider: ProviderRow | undefined,
  modelId: string,
  listedModels: readonly ModelInfo[] | undefined,
): Thinking {
  if (!provider || !modelId) return undefined;
  // Missing facts count as no reasoning and no levels, so a model that nothing is known about gets
  // only "off".
  const { supportsReasoning = false, supportedThinkingLevels = [] } = withModelThinkingSupport(
    provider,
    modelId,
    listedModels,
  );
  return { supportsReasoning, supportedThinkingLevels };
}

/**
 * Fits a level to what the model supports, then brings it to its canonical form. Without a known
 * model the level passes through untouched.
 */
const levelFor = (thinking: Thinking, level: SessionThinkingLevel) =>
  thinking ? canonicalThinkingLevel(clampThinkingLevel(thinking, level)) : level;

/** Which model improves drafts, and how hard it thinks about them. */
export function PromptEnhancementModelRows({ settings }: { settings: AppSettings }) {
  const { t } = useTranslator();
  const providers = useAppStore((state) => state.providers);
  const providerModels = useAppStore((state) => state.providerModels);
  const { saveSettings } = useAppStore.getState();
  const [isOpen, setOpen] = useState(false);

  const level = useKeptValue(
    settings.promptEnhancementThinkingLevel ?? 'off',
    (promptEnhancementThinkingLevel) => saveSettings({ promptEnhancementThinkingLevel }),
  );
  // Provider and model form one value, because an id of one without the other names no model.
  // Empty strings stand for "follow the chat".
  const choice = useKeptValue(
    {
      providerId: settings.promptEnhancementProviderId ?? '',
      modelId: settings.promptEnhancementModelId ?? '',
    },
    ({ providerId, modelId }) =>
      saveSettings(({ promptEnhancementThinkingLevel: stored = 'off' }) => {
        // The model list is read from the store at the time of saving, since it may have arrived
        // after the render that made this callback. The level comes from the settings handed to
        // the callback, and is saved in the same step as the model, so that the two fit each
        // other.
        const thinking = thinkingOf(
          providers.find(({ id }) => id === providerId),
          modelId,
          useAppStore.getState().providerModels[providerId],
        );
        return {
          promptEnhancementProviderId: providerId,
          promptEnhancementModelId: modelId,
          promptEnhancementThinkingLevel: levelFor(thinking, stored),
        };
      }),
  );

  const { providerId, modelId } = choice.value;
  // Undefined when the stored id belongs to no known provider. The row then shows the bare id, and
  // the levels stay unrestricted.
  const provider = providers.find(({ id }) => id === providerId);
  const choices = languageModelChoices(providers.filter(({ enabled }) => enabled));
  const current = provider && modelPairKey({ provider, modelId });
  // A pinned model counts as offered only while its provider is enabled and ready. Otherwise it
  // stays pinned, and the row adds that it is unavailable.
  const isOffered = choices.some(
    (pair) => isReadyProvider(pair.provider) && modelPairKey(pair) === current,
  );
  const isPinned = providerId !== '' && modelId !== '';

  // How hard a model can think is known once its provider's list has been read.
  useEffect(() => {
    // The chosen provider's list is needed even if that provider is disabled, as the level row
    // depends on it. The lists of the other enabled providers wait until the menu is opened.
    for (const { id, enabled } of providers) {
      const isNeeded = id === providerId || (isOpen && enabled);
      if (isNeeded) void useAppStore.getState().loadProviderModels(id);
    }
  }, [providers, providerId, isOpen]);

  const thinking = thinkingOf(provider, modelId, providerModels[providerId]);
  // Filtering the shared list, not the model's own, keeps the levels in the same order for each
  // model.
  const levels = thinking
    ? THINKING_LEVELS.filter((one) => thinking.supportedThinkingLevels.includes(one))
    : THINKING_LEVELS;
  // With `supportsReasoning` false, or true but with no level in common, only "off" remains. While
  // no model is known, `thinking` is undefined and the full list stays.
  const offered = thinking && (!thinking.supportsReasoning || levels.length === 0) ? OFF : levels;

  const follow = t('settings.promptEnhancementModelFollow');
  const items = [{ key: '', label: follow, isFixed: true }, ...choices.map(modelSearchItem)];
  // The entry for following has the key "", which is looked up like the others. Finding no pair
  // saves two empty ids, and that is the state of following.
  const pick = (key: string) => {
    setOpen(false);
    const pair: ModelPair | undefined = choices.find((other) => modelPairKey(other) === key);
    void choice.change({ providerId: pair?.provider.id ?? '', modelId: pair?.modelId ?? '' });
  };
  // The level shown is fitted to the model for display only; storage changes when the user picks a
  // level or a model.
  return (
    <>
      <SettingsRow
        titleKey="settings.promptEnhancementModel"
        detail={
          isPinned ? (
            <>
              <ModelName provider={provider ?? providerId} modelId={modelId} />
              {!isOffered && ` ${t('settings.promptEnhancementModelUnavailable')}`}
            </>
          ) : (
            follow
          )
        }
        problem={choice.problem}
      >
        <ModelSearchMenu
          label={t('settings.promptEnhancementModel')}
          items={items}
          current={providerId === '' ? '' : current}
          onPick={pick}
          open={isOpen}
          onToggle={setOpen}
          disabled={choices.length === 0 && !isPinned}
        />
      </SettingsRow>
      <SettingsRow
        titleKey="settings.promptEnhancementThinking"
        description={t('settings.promptEnhancementThinkingDesc')}
        problem={level.problem}
      >
        <SettingsMenuSelect
          label={t('settings.promptEnhancementThinking')}
          value={canonicalThinkingLevel(levelFor(thinking, level.value))}
          options={offered.map((one) => ({
            value: one,
            label: one === 'off' ? t('settings.promptEnhancementThinkingOff') : one,
          }))}
          disabled={thinking?.supportsReasoning === false}
          onChange={(one) => void level.change(levelFor(thinking, one))}
        />
      </SettingsRow>
    </>
  );
}

/**
 * Read only while rendering, so it may stand below the component that uses it.
 */
const OFF: readonly ThinkingLevel[] = ['off'];
