/*
 * Answers plugins that list models, read the chat around their running tool, or ask a model for
 * one completion. A completion is read and measured first, then counted against the rate, then
 * checked for the permission and session that chat context needs. After that it runs under a time
 * limit: settings and chat come from the backend, `resolveChatModel` picks the provider, and
 * `completeOneShot` asks it. Answers are logged by counts and lengths, not by their text.
 */
import { type Backends, withTimeLimit } from '#main/core';
import {
  asPluginThinkingLevel,
  listReadyPluginModels,
  parsePluginModelKey,
  pluginCompleteContext,
  pluginSessionContextFromSession,
} from '#main/sessions';
import type { SessionRecord, SessionThinkingLevel, TokenUsage } from '#shared/chat';
import { ErrorCodes, stableCode } from '#shared/errors';
import { pluginToolName } from '#shared/plugins';
import type { AppSettings } from '#shared/settings';
import type { LaunchProvider } from '#shared/sidecar';
import { record, stringOf, trimmed } from '#shared/values';
import { apiError, invalid, notAvailable } from './api-error.ts';
import type { Handlers, HostCall } from './handler.ts';
import { createRunLimit } from './limit.ts';
import { type CallWindow, createCallRate } from './rate.ts';

/**
 * Compared with `length`, so it counts UTF-16 units: 32,768 pass, one more is refused.
 */
const MAX_COMPLETE_SYSTEM_CHARS = 32_768;
const MAX_COMPLETE_MESSAGE_CHARS = 200_000;
const COMPLETE_RATE_WINDOW_MS = 60_000;
const MAX_COMPLETES_PER_WINDOW = 8;
const PLUGIN_COMPLETE_TIMEOUT_MS = 90_000;

export interface ModelHandlerOptions {
  backends: Pick<Backends, 'getHost'>;
  /** Finds the model with its key; what is missing is said by the code of the failure. */
  resolveChatModel(
    session: Partial<SessionRecord>,
    settings: AppSettings,
    wanted: { providerId: string; modelId: string; thinkingLevel: SessionThinkingLevel },
  ): Promise<{ provider: LaunchProvider; thinkingLevel: SessionThinkingLevel }>;
  completeOneShot(
    provider: LaunchProvider,
    request: ReturnType<typeof pluginCompleteContext>,
    thinkingLevel: SessionThinkingLevel,
    options: { signal: AbortSignal; emptyErrorCode: string },
  ): Promise<{ text: string; usage?: TokenUsage }>;
  /**
   * In milliseconds; 90 seconds when left out.
   */
  timeoutMs?: number;
}

export type ModelHandlers = Handlers<'models'> &
  Pick<Handlers<'agent' | 'session'>, 'agent.complete' | 'session.getLlmContext'>;

interface Completion {
  modelKey: string;
  system: string;
  messages: { role: string; content: string }[];
  messageChars: number;
  thinkingLevel: unknown;
}

/**
 * Turns whatever the plugin sent into a checked request, before the rate is counted, so a
 * malformed one uses up nothing. Input that is no record is treated as empty and fails for want of
 * a key.
 */
function readCompletion(given: unknown): Completion {
  const input = record(given) ?? {};
  const modelKey = trimmed(input.modelKey) ?? '';
  // A cheap first look; `runCompletion` parses the key properly and can still refuse it.
  if (!modelKey.includes('/')) throw invalid('modelKey must be providerId/modelId');
  const system = typeof input.system === 'string' ? input.system : '';
  if (system.length > MAX_COMPLETE_SYSTEM_CHARS) throw invalid('system prompt exceeds 32 KiB');
  // Anything but a list counts as no messages and is not refused here.
  const entries: unknown[] = Array.isArray(input.messages) ? input.messages : [];
  const messages = entries.map((entry) => {
    const { role, content } = record(entry) ?? {};
    return { role: stringOf(role), content: stringOf(content) };
  });
  // The limit holds for all contents together, without the roles: two messages of 100,001
  // characters are refused although either would pass alone.
  const messageChars = messages.reduce((sum, { content }) => sum + content.length, 0);
  if (messageChars > MAX_COMPLETE_MESSAGE_CHARS) throw invalid('messages exceed 200k characters');
  return { modelKey, system, messages, messageChars, thinkingLevel: input.thinkingLevel };
}

/** Lets plugins ask the user's models, and read the chat in which one of their tools runs. */
export function createModelHandlers(options: ModelHandlerOptions): ModelHandlers {
  const {
    backends,
    resolveChatModel,
    completeOneShot,
    timeoutMs = PLUGIN_COMPLETE_TIMEOUT_MS,
  } = options;
  /** By the plugin's id, so that a reload does not let it ask anew. */
  const completeRateExceeded = createCallRate(
    new Map<string, CallWindow>(),
    MAX_COMPLETES_PER_WINDOW,
    COMPLETE_RATE_WINDOW_MS,
    () => performance.now(),
  );
  // One chat read at a time for each run; completions do not go through it.
  const limit = createRunLimit(1);

  // Asks for the backend at each use, since it can come and go between two steps of one request.
  function host(name: string) {
    const current = backends.getHost();
    if (current?.isAvailable()) return current;
    throw notAvailable(name);
  }

  // Without a backend the answer is an empty list, where the other requests fail.
  async function listModels(): Promise<ReturnType<typeof listReadyPluginModels>> {
    const current = backends.getHost();
    if (!current?.isAvailable()) return [];
    try {
      const { providers } = await current.call('providers.list', { includeDisabled: false });
      return listReadyPluginModels(providers, await current.call('settings.get'));
    } catch (error) {
      // The backend can also go away after the check above, in the middle of a call; that gives
      // the same empty list. Other failures are passed on.
      if (stableCode(error) === ErrorCodes.HOST_UNAVAILABLE) return [];
      throw error;
    }
  }

  function toolSession({ tool }: HostCall): string {
    const sessionId = trimmed(tool?.sessionId);
    if (sessionId) return sessionId;
    throw invalid('session context is only available during tool execution');
  }

  /** The chat without the row of the tool that asks, which still runs. */
  async function readSessionContext(call: HostCall, sessionId: string, name: string) {
    const { session } = await host(name).call('session.get', { id: sessionId });
    if (!session) throw apiError('SESSION_NOT_FOUND', `there is no session ${sessionId}`);
    // Stays undefined for a call without a tool, which has no row of its own to leave out.
    const ownTool = call.tool && pluginToolName(call.run.id, call.tool.toolName);
    return { session, context: pluginSessionContextFromSession(sessionId, session, ownTool) };
  }

  async function runCompletion(
    call: HostCall,
    request: Completion,
    includeSessionContext: boolean,
    signal: AbortSignal,
  ) {
    const wanted = parsePluginModelKey(request.modelKey);
    if (!wanted) throw invalid('modelKey must be providerId/modelId');
    const settings = await host('agent.complete').call('settings.get');
    const sessionId = trimmed(call.tool?.sessionId);
    // Read for any tool call within a session, even if no context was asked for, because
    // `resolveChatModel` gets the session as well. Without one it gets an empty object.
    const found = sessionId && (await readSessionContext(call, sessionId, 'agent.complete'));
    const { provider, thinkingLevel } = await resolveChatModel(
      found ? found.session : {},
      settings,
      { ...wanted, thinkingLevel: asPluginThinkingLevel(request.thinkingLevel) },
    );
    const question = pluginCompleteContext({
      ...request,
      includeSessionContext,
      ...(found && { sessionContext: found.context }),
    });
    const { text, usage } = await completeOneShot(provider, question, thinkingLevel, {
      signal,
      emptyErrorCode: 'INVALID_ARGUMENT',
    });
    // Names the model and level that were resolved, which need not be those the plugin sent.
    return { text, modelKey: `${provider.id}/${provider.modelId}`, thinkingLevel, usage };
  }

  return {
    async 'models.list'(call) {
      const models = await listModels();
      call.audit({ ok: true, count: models.length });
      return models;
    },

    async 'session.getLlmContext'(call) {
      // Checked before the limiter, so a call without a session fails at once and takes no place.
      const sessionId = toolSession(call);
      const { context } = await limit(call.run, () =>
        readSessionContext(call, sessionId, 'session.getLlmContext'),
      );
      const { messages, truncated } = context;
      call.audit({ ok: true, sessionId, count: messages.length, truncated });
      return context;
    },

    async 'agent.complete'(call, given) {
      const request = readCompletion(given);
      // Asking also counts, so a call that is refused or fails further down has still used one of
      // the eight.
      if (completeRateExceeded(call.run.id)) {
        call.audit({ ok: false, errorCode: 'RATE_LIMITED' });
        throw apiError('RATE_LIMITED', 'plugin completion rate exceeded');
      }
      // Only a real `true` counts; "true" or 1 leaves the chat out.
      const includeSessionContext = record(given)?.includeSessionContext === true;
      if (includeSessionContext) {
        // The gate has checked the permission for the name alone; reading the chat needs this
        // second one.
        call.assertPermission('session.read');
        toolSession(call);
      }
      // Called just for its refusal: without a backend the request fails here, before the time
      // limit starts.
      host('agent.complete');

      // Every answer costs the user money, so one that nobody waits for is given up.
      const signal = withTimeLimit(call.signal, timeoutMs);
      try {
        const result = await runCompletion(call, request, includeSessionContext, signal);
        call.audit({
          ok: true,
          modelKey: result.modelKey,
          systemChars: request.system.length,
          messageChars: request.messageChars,
          outputChars: result.text.length,
          usage: result.usage,
        });
        return result;
      } catch (error) {
        // `signal` aborts for the time limit or with the call, so TIMEOUT is right only if the
        // call's own signal is still quiet. With a cancelled tool, or a failure before any abort,
        // the original error goes on unchanged.
        if (!signal.aborted || call.signal.aborted) throw error;
        call.audit({ ok: false, errorCode: 'TIMEOUT' });
        throw apiError('TIMEOUT', 'plugin completion timed out');
      }
    },
  };
}
