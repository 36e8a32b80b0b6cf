/*
 * Carries a prompt from a page to the agent and the agent's events back to the page, with the host
 * keeping the record of both. A prompt gathers its settings in launch(), opens a turn at the host,
 * stores and shows the user's message and then calls the sidecar. What the sidecar reports comes
 * in through observe(), which closes that turn. The two halves meet in the turns map: an entry
 * made by agentPrompt stays until end() takes it out, and while it is there the session takes no
 * further prompt.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { AgentSidecar, HostProcess } from '#main/children';
import type { InvokeInternal, IpcRegistrar } from '#main/core';
import type { AgentEventEnvelope, TranscriptMessage } from '#shared/chat';
import { CodedError } from '#shared/errors';
import type { ProviderRow } from '#shared/models';
import type { CommandShellOption } from '#shared/shells';

/**
 * Both processes come through getters that are asked again for each call, so one that was replaced
 * or has gone is noticed at the next call.
 */
export interface PlainRoadOptions {
  dataDir: string;
  getHost(): HostProcess | null;
  getSidecar(): AgentSidecar | null;
  emit(envelope: AgentEventEnvelope): void;
}

/**
 * Null and undefined both throw HOST_UNAVAILABLE, for the sidecar as well as for the host; the
 * text alone tells them apart.
 */
function present<Value>(value: Value | null | undefined, what: string): Value {
  if (value === null || value === undefined) throw new CodedError('HOST_UNAVAILABLE', what);
  return value;
}

/** The shortest way of a prompt: stored, handed to the agent, its events stored and shown. */
export function createPlainRoad({ dataDir, getHost, getSidecar, emit }: PlainRoadOptions) {
  const host = () => present(getHost(), 'host unavailable');
  const sidecar = () => present(getSidecar(), 'agent sidecar unavailable');
  /** Session to its running turn. */
  const turns = new Map<string, string>();

  async function launch(sessionId: string) {
    const [{ session }, { providers }, shells] = await Promise.all([
      host().call('session.get', { id: sessionId, messageLimit: 1 }),
      host().call('providers.list', {}),
      host().call('commandShells.list'),
    ]);
    // The first provider with a secret wins, in the order the host lists them. The secret is
    // fetched last because its request needs the id of that provider.
    const provider = providers.find(({ hasSecret }) => hasSecret);
    if (!session) throw new CodedError('SESSION_NOT_FOUND', 'session not found');
    if (!provider) throw new CodedError('MODEL_NOT_CONFIGURED', 'no provider is set up');
    const secret = await host().call('providers.getSecret', { id: provider.id });
    return {
      providerId: provider.id,
      modelId: modelOf(provider),
      params: {
        sessionId,
        mode: session.mode,
        thinkingLevel: session.thinkingLevel ?? ('medium' as const),
        infiniteProviderRetry: false,
        commandShell: shells.effective as CommandShellOption,
        scratchDir: join(dataDir, 'scratch', sessionId),
        attachmentsDir: join(dataDir, 'attachments'),
        projectPath: session.projectPath,
        provider: {
          ...provider,
          modelId: modelOf(provider),
          apiKey: secret.value ?? '',
          supportsReasoning: true,
          supportsVision: false,
          supportedThinkingLevels: [],
        },
        pluginTools: [],
        pluginSkills: [],
        trustedExtensions: [],
        subagents: [],
        subagentProviders: {},
        subagentModelKeys: [],
      },
    };
  }

  async function store(sessionId: string, message: TranscriptMessage, turnId?: string) {
    await host().call('session.appendMessage', { sessionId, message, turnId });
  }

  async function end(sessionId: string, status: 'completed' | 'aborted' | 'error', code?: string) {
    // The entry goes before the host is asked, so a second end of the same turn finds nothing and
    // sends nothing: an agent_end that follows an error event leaves the status at error.
    const turnId = turns.get(sessionId);
    turns.delete(sessionId);
    if (turnId) await host().call('session.endTurn', { turnId, status, errorCode: code });
  }

  return {
    register(registrar: IpcRegistrar) {
      registrar.handle('agentPrompt', async ({ sessionId, content, messageId }) => {
        if (turns.has(sessionId)) throw new CodedError('AGENT_BUSY', 'this chat is working');
        const { params, providerId, modelId } = await launch(sessionId);
        const { turnId } = await host().call('session.beginTurn', {
          sessionId,
          providerId,
          modelId,
        });
        // Has to stand before the try block: when storing or the sidecar call fails, end() finds
        // the turn id here and closes the turn at the host.
        turns.set(sessionId, turnId);
        const message: TranscriptMessage = {
          id: messageId ?? randomUUID(),
          role: 'user',
          content,
          createdAt: new Date().toISOString(),
          status: 'complete',
        };
        try {
          await store(sessionId, message, turnId);
          // Emitted directly, not through observe(), which would store the message a second time.
          emit({ sessionId, ts: Date.now(), event: { type: 'message_end', message } });
          return await sidecar().call('agent.prompt', {
            ...params,
            turnId,
            content,
            attachments: [],
            userMessageId: message.id,
          });
        } catch (error) {
          await end(sessionId, 'error');
          throw error;
        }
      });
      registrar.handle('agentAbort', (request) => sidecar().call('agent.abort', request));
      registrar.handle('toolResolvePermission', (request) =>
        host().call('permissions.resolve', request),
      );
      registrar.handle('askToolResolve', (request) => sidecar().call('asktool.resolve', request));
      registrar.handle('sessionCreate', (request) => host().call('session.create', request));
      registrar.handle('sessionList', () => host().call('session.list'));
      registrar.handle('sessionGet', (request) => host().call('session.get', request));
    },

    /** What the sidecar tells: shown first, then stored. */
    async observe(envelope: AgentEventEnvelope) {
      emit(envelope);
      const { sessionId, event, turnId, parentToolCallId } = envelope;
      if (event.type === 'message_end') await store(sessionId, event.message, turnId);
      // Messages from within a tool call are stored above, but its agent_end or error must not
      // close the turn of the session around it.
      if (parentToolCallId) return;
      if (event.type === 'agent_end') await end(sessionId, 'completed');
      if (event.type === 'error') {
        const { code } = event.error;
        await end(sessionId, code === 'TURN_ABORTED' ? 'aborted' : 'error', code);
      }
    },

    turns,
  };
}

/**
 * Without a default the first listed model is taken, and an empty string when there is none: no
 * default and models a and b give a.
 */
const modelOf = (provider: ProviderRow) => provider.defaultModelId ?? provider.models[0]?.id ?? '';

export type PlainRoad = ReturnType<typeof createPlainRoad>;
export type { InvokeInternal };
