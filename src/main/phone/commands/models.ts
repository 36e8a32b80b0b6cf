/*
 * Tells which provider and model the phone's conversation uses, lists the models it can choose,
 * and changes the model. The requests take time and the settings can change meanwhile, so the
 * state is read anew around them and compared by provider, revision and model. A snapshot from
 * discover goes back into select as the expected state, and any difference ends the selection
 * before it is written.
 */
import {
  isPlatformLanguageModel,
  isTessaryProvider,
  selectPlatformChatModel,
  selectPlatformChatProvider,
} from '#shared/models';
import {
  assertAtRest,
  type CommandBackend,
  guarded,
  isPlanWaiting,
  type PhoneContext,
  readPhoneSession,
} from './session.ts';

const MAX_MODELS = 2000;
/** An id that can be typed, and shown in a line. */
const MODEL_ID = /^[^\s\p{Cc}]{1,256}$/u;

/** The model of the phone's conversation, and where it is asked for. */
interface ModelInUse {
  providerId: string;
  /** Another one after each change of the provider. */
  providerRevision: string | undefined;
  modelId: string | undefined;
}

export interface PhoneModelSnapshot extends ModelInUse {
  /** The models to choose from, sorted. */
  candidates: string[];
}

type OfPhone = PhoneContext & { sessionId?: string | undefined };

/** The service's language models, as a phone sees and chooses them. */
export interface PhoneModelPort {
  status(context: OfPhone): Promise<{
    running: boolean;
    approvalRequired: boolean;
    modelId: string | undefined;
  }>;
  /** Asks the service which models there are. */
  discover(context: OfPhone): Promise<PhoneModelSnapshot>;
  /** Fails when anything is no longer as `expected`, or the conversation is busy. */
  select(
    context: PhoneContext & { sessionId: string },
    expected: PhoneModelSnapshot,
    modelId: string,
  ): Promise<void>;
}

/**
 * Comparing the revision as well catches a provider that was edited but kept its id.
 */
function assertSame(left: ModelInUse, right: ModelInUse): void {
  const members = ['providerId', 'providerRevision', 'modelId'] as const;
  if (members.some((member) => left[member] !== right[member])) {
    throw new Error('Model context changed');
  }
}

export function createPhoneModelPort({ invoke, changed }: CommandBackend): PhoneModelPort {
  async function inUse(context: OfPhone): Promise<ModelInUse> {
    const { sessionId } = context;
    context.guard();
    // Without a conversation this stays empty, and the choice of provider and model rests on the
    // settings alone.
    const session = sessionId && (await readPhoneSession(invoke, { ...context, sessionId }));
    const { providerId: wanted = undefined, modelId = undefined } = session || {};
    const { providers } = await guarded(context, invoke('providersList'));
    const settings = await guarded(context, invoke('settingsGet'));
    const usable = providers.filter((row) => row.enabled && isTessaryProvider(row));
    // A conversation whose provider is no longer usable fails below, instead of quietly moving to
    // another provider.
    const isKnown = !wanted || usable.some(({ id }) => id === wanted);
    const provider = isKnown ? selectPlatformChatProvider(usable, wanted, settings) : undefined;
    if (!provider?.hasSecret) throw new Error('Phone provider unavailable');
    return {
      providerId: provider.id,
      providerRevision: provider.updatedAt,
      modelId: selectPlatformChatModel(provider, wanted, modelId, settings),
    };
  }

  async function discover(context: OfPhone): Promise<PhoneModelSnapshot> {
    const before = await inUse(context);
    const request = { providerId: before.providerId, source: 'refresh' as const };
    const { models, source } = await guarded(context, invoke('providersListModels', request));
    // A list from any other source is refused, as it need not match what the service offers now.
    if (source !== 'remote') throw new Error('Live model discovery unavailable');
    // The provider or model may have changed while the service was answering, and the list would
    // then belong to the old state.
    assertSame(await inUse(context), before);
    const ids = models
      .filter(isPlatformLanguageModel)
      .map(({ modelId }) => modelId)
      .filter((id) => MODEL_ID.test(id));
    // Duplicates go and the order is fixed, so a number means the same model whatever order the
    // service uses. Sorting is by text: "model-10" comes before "model-2".
    const candidates = [...new Set(ids)].sort();
    if (candidates.length > MAX_MODELS) throw new Error('Model catalog too large');
    return { ...before, candidates };
  }

  return {
    async status(context) {
      const { modelId } = await inUse(context);
      const { sessionId } = context;
      if (!sessionId) return { running: false, approvalRequired: false, modelId };
      const session = await readPhoneSession(invoke, { ...context, sessionId });
      const { status } = await guarded(context, invoke('agentGetStatus', sessionId));
      const { isRunning: running, pendingToolConfirmations } = status;
      // Either a tool confirmation or a plan can keep the conversation waiting for the user.
      const approvalRequired = pendingToolConfirmations > 0 || isPlanWaiting(session);
      return { running, approvalRequired, modelId };
    },

    discover,

    async select(context, expected, modelId) {
      const { sessionId } = context;
      const { providerId } = expected;
      // Asks the service again, so a model that has gone since the list was shown cannot be
      // chosen.
      const now = await discover(context);
      assertSame(now, expected);
      if (!now.candidates.includes(modelId)) throw new Error('Model no longer available');
      // One more look, since discover returns the state from before its request for the models.
      assertSame(await inUse(context), expected);
      await assertAtRest(invoke, context);
      // Sets more than the model: the conversation also goes to agent mode and asks for
      // permission.
      const { session } = await guarded(
        context,
        invoke('sessionConfigure', sessionId, {
          mode: 'agent',
          providerId,
          modelId,
          permissionMode: 'ask',
        }),
      );
      // Both must come back as requested; otherwise the command fails and no change is announced.
      if (session.modelId !== modelId || session.providerId !== providerId) {
        throw new Error('Model change not confirmed');
      }
      changed();
    },
  };
}
