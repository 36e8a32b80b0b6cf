import { pluginLlmContextFromTranscript, serializePluginLlmContext } from '#main/prompts';
import type { SessionThinkingLevel, SessionWindow } from '#shared/chat';
import { trimmed } from '#shared/values';

type ProjectedTranscript = ReturnType<typeof pluginLlmContextFromTranscript>;

/** A session's conversation as a plugin may hand it to a model. */
export interface PluginSessionContext extends ProjectedTranscript {
  sessionId: string;
  /** "<provider id>/<model id>"; null unless the session has both. */
  modelKey: string | null;
  thinkingLevel?: SessionThinkingLevel;
}

/** `stripToolName` is the tool through which the plugin asks, and which so still runs. */
export function pluginSessionContextFromSession(
  sessionId: string,
  session: Pick<SessionWindow, 'providerId' | 'modelId' | 'thinkingLevel' | 'compaction'> &
    Partial<Pick<SessionWindow, 'messages'>>,
  stripToolName?: string,
): PluginSessionContext {
  const { providerId, modelId, thinkingLevel, compaction, messages = [] } = session;
  return {
    sessionId,
    modelKey: providerId && modelId ? `${providerId}/${modelId}` : null,
    ...(thinkingLevel && { thinkingLevel }),
    ...pluginLlmContextFromTranscript(messages, { compaction, stripToolName }),
  };
}

const PLUGIN_COMPLETE_DEFAULT_TAIL = 'Please respond to the request.';

export interface PluginCompletion {
  system?: string;
  /** Only what users and assistants said is sent. */
  messages?: { role: string; content: string }[];
  includeSessionContext?: boolean;
  sessionContext?: PluginSessionContext;
}

/** Builds a plugin's question to a model: all of it as messages of the user. */
export function pluginCompleteContext({
  system,
  messages = [],
  includeSessionContext = false,
  sessionContext,
}: PluginCompletion): {
  systemPrompt?: string;
  messages: { role: 'user'; content: string }[];
} {
  const context =
    includeSessionContext && sessionContext && serializePluginLlmContext(sessionContext.messages);
  const said = messages.flatMap(({ role, content }) => {
    const text = trimmed(content);
    if (!text || (role !== 'user' && role !== 'assistant')) return [];
    return role === 'assistant' ? `### Assistant\n${text}` : text;
  });
  const contents = [...(trimmed(context) ? [String(context)] : []), ...said];
  if (contents.length === 0 || (includeSessionContext && messages.length === 0)) {
    contents.push(PLUGIN_COMPLETE_DEFAULT_TAIL);
  }
  const systemPrompt = trimmed(system);
  return {
    ...(systemPrompt && { systemPrompt }),
    messages: contents.map((content) => ({ role: 'user', content })),
  };
}
