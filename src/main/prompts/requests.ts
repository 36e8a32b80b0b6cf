/*
 * Answers the IPC requests that enhance a draft or name a session. Each handler first obtains the
 * account test, then checks its input, reads the session and the settings from the host, and has a
 * model chosen. The account test runs once more directly before the model is asked, because the
 * account may have changed during these steps. Enhancement may use a model of its own from the
 * settings and is limited in time; a title uses the model of the request or the session, without
 * thinking. What was done is logged with the ids of provider and model.
 */
import type { ChatModel, ResolveChatModel } from '#main/agent';
import type { Backends, IpcRegistrar } from '#main/core';
import type { Logger } from '#main/log';
import type { SessionRecord } from '#shared/chat';
import { CodedError, messageOf } from '#shared/errors';
import type { PromptEnhanceRequest, SessionTitleSummaryRequest } from '#shared/ipc';
import { canonicalThinkingLevel, normalizeThinkingLevel } from '#shared/models';
import { trimmed } from '#shared/values';
import type { OneShotRequests } from './one-shot-requests.ts';

const PROMPT_ENHANCEMENT_TIMEOUT_MS = 60_000;

/** Gives up work that takes too long; what becomes of it then is nobody's concern. */
export async function withPromptEnhancementTimeout<Result>(
  start: (signal: AbortSignal) => Promise<Result>,
  timeoutMs = PROMPT_ENHANCEMENT_TIMEOUT_MS,
): Promise<Result> {
  const controller = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  // Can only reject, so it never wins the race with a result.
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      const seconds = Math.round(timeoutMs / 1000);
      const message = `Prompt enhancement timed out after ${seconds}s. Try again, or pick a faster enhancement model in Settings.`;
      // Rejecting comes before aborting, because listeners of the signal run at once and may make
      // the work fail with an error of its own. In this order the caller gets TIMEOUT.
      reject(new CodedError('TIMEOUT', message));
      controller.abort();
    }, timeoutMs);
  });
  try {
    // The race also handles a later rejection of the loser, which therefore does not surface as an
    // unhandled one.
    return await Promise.race([start(controller.signal), late]);
  } finally {
    // Without this the timer would still fire after a quick answer and abort a signal whose work
    // is done.
    clearTimeout(timer);
  }
}

export interface OneShotIpcOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  /** Answers a test that fails as soon as another account has signed in. */
  assertChatAccount(): Promise<() => void>;
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  resolveChatModel: ResolveChatModel;
  oneShotRequests: OneShotRequests;
}

const invalid = (message: string) => new CodedError('INVALID_ARGUMENT', message);

/** Registers the requests in which a model is asked one question, beside all conversations. */
export function registerOneShotIpc(options: OneShotIpcOptions): void {
  const { registrar, assertChatAccount, backends, logger, resolveChatModel, oneShotRequests } =
    options;

  // The host is asked for anew at each use and not kept, here and in the handlers below.
  const { host } = backends;
  const readSession = async (id: string): Promise<SessionRecord> => {
    // Only the session record is needed, so the messages are limited to one.
    const { session } = await host().call('session.get', { id, messageLimit: 1 });
    if (session) return session;
    throw new CodedError('NOT_FOUND', 'Session not found');
  };
  // Picks the two ids for the log, so that the rest of the provider, such as its key, stays out of
  // it.
  const modelOf = ({ provider: { id: providerId, modelId } }: ChatModel) => ({
    providerId,
    modelId,
  });

  async function enhance(request: PromptEnhanceRequest, assertCurrentAccount: () => void) {
    // Anything but a string counts as empty and is refused below. The draft itself is kept
    // untrimmed, since it is sent as it was written.
    const draft = typeof request?.draft === 'string' ? request.draft : '';
    host();
    if (!draft.trim()) throw invalid('Prompt draft must not be empty');
    if (draft.trim().startsWith('/')) throw invalid('Slash command drafts cannot be enhanced');
    const sessionId = trimmed(request.sessionId);
    // A draft may be written before there is a session; the model is then chosen from an empty
    // one.
    const session = sessionId ? await readSession(sessionId) : {};
    const settings = await host().call('settings.get');

    // Applies to the pinned model and to the one that may replace it.
    const thinkingLevel = normalizeThinkingLevel(trimmed(settings.promptEnhancementThinkingLevel));
    const resolve = (providerId: unknown, modelId: unknown) => {
      const model = { providerId: trimmed(providerId), modelId: trimmed(modelId) };
      return resolveChatModel(session, settings, { ...model, thinkingLevel });
    };
    // A function, so that this model is resolved only if no pinned one is available.
    const composer = () => resolve(request.providerId, request.modelId);
    /** The model that the settings name for this, and no other in its place. */
    const pinned = async (providerId: string) => {
      const model = await resolve(providerId, settings.promptEnhancementModelId);
      // The choice may answer with another provider when the wanted one does not exist, which
      // shows only in the id.
      if (model.provider.id === providerId) return model;
      throw new Error(`there is no provider ${providerId}`);
    };
    const providerId = trimmed(settings.promptEnhancementProviderId);
    // Whatever goes wrong with the pinned model costs no more than a warning. A failure of the
    // composer's model, in contrast, reaches the caller.
    const model = providerId
      ? await pinned(providerId).catch((error) => {
          const modelId = trimmed(settings.promptEnhancementModelId);
          const data = { providerId, modelId, error: messageOf(error) };
          logger.app('session', 'warn', 'prompt enhancement model unavailable', { data });
          return composer();
        })
      : await composer();
    // Throws if another account has signed in during the reads above, before the draft goes to a
    // model.
    assertCurrentAccount();

    // The time limit covers the question to the model alone, not the reads before it.
    const enhancedDraft = await withPromptEnhancementTimeout((signal) =>
      oneShotRequests.enhancePromptDraft(
        model.provider,
        draft,
        canonicalThinkingLevel(model.thinkingLevel),
        {
          signal,
          customTemplate: settings.promptEnhancementCustomTemplate,
          userTemplate: settings.promptEnhancementUserTemplate,
        },
      ),
    );
    logger.app('session', 'info', 'prompt enhanced', { sessionId, data: modelOf(model) });
    return { enhancedDraft };
  }

  async function summarizeTitle(
    request: SessionTitleSummaryRequest,
    assertCurrentAccount: () => void,
  ) {
    host();
    const sessionId = trimmed(request?.sessionId);
    const userPrompt = trimmed(request?.userPrompt);
    // A request that is undefined ends here too, so the lines below can read its members without a
    // check.
    if (!sessionId || !userPrompt) throw invalid('sessionId and userPrompt required');
    const session = await readSession(sessionId);
    const settings = await host().call('settings.get');
    const model = await resolveChatModel(session, settings, {
      providerId: trimmed(request.providerId),
      modelId: trimmed(request.modelId),
      thinkingLevel: 'off',
    });
    // The same test as for a draft, again after the last read and before anything is sent.
    assertCurrentAccount();
    const title = await oneShotRequests.summarizeSessionTitle(
      model.provider,
      userPrompt,
      trimmed(request.assistantReply),
      'off',
    );
    const data = { title, ...modelOf(model) };
    logger.app('session', 'info', 'session title summarized', { sessionId, data });
    return { title };
  }

  // The account test is obtained before the handler starts, so that it refers to the account that
  // was signed in when the request came.
  registrar.handle('promptEnhance', async (request) => enhance(request, await assertChatAccount()));
  registrar.handle('sessionSummarizeTitle', async (request) =>
    summarizeTitle(request, await assertChatAccount()),
  );
}
