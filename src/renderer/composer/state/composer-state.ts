import {
  type AppState,
  completeModelChoice,
  createThinkingProviderView,
  type DraftConfiguration,
  defaultThinkingLevel,
  isKeptHere,
  isPendingProposal,
  isPlanExecutionActive,
  isSessionRunning,
  type SessionRow,
  withModelThinkingSupport,
} from '#renderer/store';
import {
  normalizeMode,
  PERMISSION_MODES,
  type PermissionMode,
  type SessionMode,
  type SessionThinkingLevel,
} from '#shared/chat';
import {
  clampThinkingLevel,
  imageGenerationBindings,
  isImageGenerationModel,
  isPlatformLanguageModel,
  isReadyProvider,
  modelDisplayLabel,
  modelIdsEqual,
  normalizeThinkingLevel,
  type ProviderRow,
} from '#shared/models';

/** Why nothing can be written, or nothing chosen, at the moment. */
export type ComposerBlock = 'approval' | 'native' | 'native-running' | 'read-only';

/** The settings of the next prompt, and the actions that are blocked just now. */
export interface ComposerState {
  /** Absent for the first prompt of a new task. */
  session: SessionRow | undefined;
  mode: SessionMode;
  /** The agent is working out the plan or goal. */
  planningLive: boolean;
  composerPermissionMode: PermissionMode;
  provider: ProviderRow | undefined;
  modelId: string | undefined;
  modelLabel: string | undefined;
  /** The level that the model has, which need not be the one that was asked for. */
  thinkingLevel: SessionThinkingLevel;
  /** The provider, with what the model can do. */
  thinkingProvider: ProviderRow | undefined;
  /** True when there is a model that can be talked to. */
  modelReady: boolean;
  /** A turn runs, or a plan is being carried out. */
  runActive: boolean;
  /** The user has stopped it. */
  isStopping: boolean;
  /** A plan waits for the user's decision. The next prompt can be written, and is sent after that. */
  approvalPending: boolean;
  /** True when nothing can be written. */
  inputBlocked: boolean;
  /** Model, modes and files can't be chosen. */
  controlsBlocked: boolean;
  block: ComposerBlock | undefined;
}

type Source = Pick<
  AppState,
  | 'activeSessionId'
  | 'sessions'
  | 'runningSessions'
  | 'stoppingSessions'
  | 'planningStates'
  | 'planCheckpoints'
  | 'settings'
  | 'draftConfiguration'
  | 'providers'
  | 'providerModels'
>;

function blockOf(
  session: SessionRow | undefined,
  isRunning: boolean,
  approvalPending: boolean,
): ComposerBlock | undefined {
  if (session?.source === 'wexa-native') {
    if (!session.capabilities?.canPrompt) return 'read-only';
    if (isRunning) return 'native-running';
  }
  if (approvalPending) return 'approval';
  return session?.source === 'wexa-native' ? 'native' : undefined;
}

function permissionModeOf(
  mode: SessionMode,
  chosen: string | undefined,
  usual: PermissionMode | undefined,
): PermissionMode {
  if (mode === 'goal') return 'auto';
  return PERMISSION_MODES.find((known) => known === chosen) ?? usual ?? 'ask';
}

function modelOf(source: Source, session: SessionRow | undefined) {
  const { settings, providers, providerModels, draftConfiguration } = source;
  const chosen: Partial<DraftConfiguration> = session ?? draftConfiguration ?? {};
  const choice = completeModelChoice(
    { providerId: chosen.providerId, modelId: chosen.modelId },
    source,
  );
  const { modelId } = choice;
  const provider = providers.find(({ id }) => id === choice.providerId);
  const listed = provider && providerModels[provider.id];
  const thinkingProvider =
    provider &&
    createThinkingProviderView({
      provider,
      modelId,
      activeSession: session,
      catalogThinkingProvider: withModelThinkingSupport(provider, modelId, listed),
    });
  const { supportsReasoning = false, supportedThinkingLevels = [] } = thinkingProvider ?? {};
  const asked =
    chosen.thinkingLevel ?? defaultThinkingLevel(choice, source) ?? settings?.defaultThinkingLevel;
  const images = imageGenerationBindings(
    settings?.imageGenerationModels,
    settings?.imageGeneration,
  );
  const entry = listed?.find((model) => modelIdsEqual(model.modelId, modelId));
  return {
    provider,
    modelId,
    modelLabel: modelId && modelDisplayLabel(provider, modelId, entry?.displayName),
    thinkingProvider,
    thinkingLevel: clampThinkingLevel(
      { supportsReasoning, supportedThinkingLevels },
      normalizeThinkingLevel(asked),
    ),
    modelReady:
      provider?.enabled === true &&
      modelId !== undefined &&
      isPlatformLanguageModel({ modelId }) &&
      !isImageGenerationModel(images, provider.id, modelId) &&
      isReadyProvider(provider),
  };
}

export function composerStateOf(source: Source): ComposerState {
  const { activeSessionId = '', draftConfiguration, settings } = source;
  const session = source.sessions.find(({ id }) => id === activeSessionId);
  const isRunning = isSessionRunning(source);
  const checkpoint = source.planCheckpoints[activeSessionId];
  const approvalPending = isPendingProposal(checkpoint);
  const block = blockOf(session, isRunning, approvalPending);
  const mode = session?.mode ?? draftConfiguration?.mode ?? normalizeMode(settings?.defaultMode);
  const model = modelOf(source, session);
  return {
    session,
    mode,
    planningLive:
      isRunning && mode !== 'agent' && source.planningStates[activeSessionId] === 'planning',
    composerPermissionMode: permissionModeOf(
      mode,
      (session ?? draftConfiguration)?.permissionMode,
      settings?.defaultPermissionMode,
    ),
    ...model,
    // Who keeps the session has a model for it.
    modelReady:
      session?.source === 'wexa-native' || !isKeptHere(session)
        ? session?.capabilities?.canPrompt === true
        : model.modelReady,
    runActive: isRunning || isPlanExecutionActive(checkpoint),
    isStopping: source.stoppingSessions[activeSessionId] === true,
    approvalPending,
    inputBlocked: block === 'read-only' || block === 'native-running',
    controlsBlocked: block !== undefined,
    block,
  };
}
