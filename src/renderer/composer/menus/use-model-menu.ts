import { useLayoutEffect, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { translator } from '#renderer/foundation';
import {
  addRemoteModelToProvider,
  defaultThinkingLevel,
  useAppStore,
  withModelThinkingSupport,
} from '#renderer/store';
import type { SessionMode, SessionThinkingLevel } from '#shared/chat';
import { messageOf } from '#shared/errors';
import {
  clampThinkingLevel,
  imageGenerationBindings,
  isImageGenerationModel,
  isPlatformLanguageModel,
  isTessaryProvider,
  modelIdsEqual,
  type ProviderRow,
} from '#shared/models';
import { createLatestCommitQueue } from './commit-queue.ts';
import type { OfferedModel } from './model-groups.ts';

export interface ModelTargetChoice {
  mode: SessionMode;
  providerId?: string;
  modelId?: string;
  thinkingLevel: SessionThinkingLevel;
}

/**
 * The thing that a model is chosen for: a session, the next task, or anything else that keeps a
 * choice.
 */
export interface ModelTarget {
  mode: SessionMode;
  activeSessionId?: string | undefined;
  provider: ProviderRow | undefined;
  modelId: string | undefined;
  /** The provider, with what the model can do. */
  thinkingProvider?: ProviderRow | undefined;
  thinkingLevel: SessionThinkingLevel;
  controlsBlocked: boolean;
  configureActiveSession(choice: ModelTargetChoice): Promise<unknown>;
}

const isSameTarget = (left: ModelTarget, right: ModelTarget) =>
  left.activeSessionId === right.activeSessionId &&
  left.provider?.id === right.provider?.id &&
  left.modelId === right.modelId &&
  left.mode === right.mode;

function canBeTalkedTo(providerId: string, modelId: string): boolean {
  const { settings } = useAppStore.getState();
  const { imageGenerationModels, imageGeneration } = settings ?? {};
  const images = imageGenerationBindings(imageGenerationModels, imageGeneration);
  return (
    isPlatformLanguageModel({ modelId }) && !isImageGenerationModel(images, providerId, modelId)
  );
}

/** How much the model is to think: as before where it was chosen already, else as it usually does. */
function levelFor(target: ModelTarget, providerId: string, modelId: string) {
  const state = useAppStore.getState();
  const provider = state.providers.find(({ id }) => id === providerId);
  const isChosen = target.provider?.id === providerId && modelIdsEqual(target.modelId, modelId);
  if (!provider || !target.activeSessionId || !isChosen) {
    return defaultThinkingLevel({ providerId, modelId }, state) ?? 'off';
  }
  const view = withModelThinkingSupport(provider, modelId, state.providerModels[providerId]);
  const { supportsReasoning = false, supportedThinkingLevels = [] } = view;
  return clampThinkingLevel({ supportsReasoning, supportedThinkingLevels }, target.thinkingLevel);
}

const FETCH_FAILED = 'settings.modelsFetchFailed';

/** Chooses a model, one at a time, and levels of thinking, of which the last one counts. */
export function useModelMenu(target: ModelTarget, isOpen: boolean) {
  const { activeSessionId, provider, modelId, controlsBlocked } = target;
  const providerId = provider?.id;
  const latest = useRef(target);
  const selection = useRef(0);
  const isSelecting = useRef(false);
  const [levels] = useState(() =>
    createLatestCommitQueue<SessionThinkingLevel>({
      send(thinkingLevel) {
        const { mode, provider: row, modelId: id, configureActiveSession } = latest.current;
        return configureActiveSession({ mode, providerId: row?.id, modelId: id, thinkingLevel });
      },
      onError: showErrorToast,
    }),
  );

  useLayoutEffect(() => {
    latest.current = target;
  });
  // A level was chosen for the model that was shown with it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them makes it another choice
  useLayoutEffect(() => levels.invalidate, [levels, activeSessionId, providerId, modelId]);
  useLayoutEffect(() => {
    if (controlsBlocked) levels.invalidate();
  }, [levels, controlsBlocked]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice is given up with the menu
  useLayoutEffect(
    () => () => {
      selection.current += 1;
    },
    [activeSessionId, isOpen, controlsBlocked],
  );

  /** True when the model was taken. */
  const selectModel = async ({ provider: row, model }: OfferedModel): Promise<boolean> => {
    const from = latest.current;
    if (isSelecting.current || from.controlsBlocked) return false;
    selection.current += 1;
    const number = selection.current;
    const isCurrent = () => selection.current === number && isSameTarget(from, latest.current);

    levels.invalidate();
    await levels.idle();
    if (!isCurrent() || isSelecting.current || !canBeTalkedTo(row.id, model.modelId)) return false;
    isSelecting.current = true;
    try {
      if (isTessaryProvider(row)) {
        await addRemoteModelToProvider(row, model.modelId);
        if (!isCurrent()) return false;
        await useAppStore.getState().refreshProviders();
        if (!isCurrent()) return false;
      }
      await from.configureActiveSession({
        mode: from.mode,
        providerId: row.id,
        modelId: model.modelId,
        thinkingLevel: levelFor(latest.current, row.id, model.modelId),
      });
      return true;
    } catch (error) {
      const isFetch = messageOf(error) === FETCH_FAILED;
      if (isCurrent()) showErrorToast(isFetch ? new Error(translator.t(FETCH_FAILED)) : error);
      return false;
    } finally {
      isSelecting.current = false;
    }
  };
  return { selectModel, commitThinkingLevel: levels.commit };
}
