/*
 * Turns a task that the parent's model hands out into a subagent at work. The starter is made once
 * around its parent and can then be called for many tasks. A call first holds the definition
 * against the parent's present mode, then settles the models and the conversation, and at last
 * passes everything to `Delegations.start`, which sets the subagent going. The conversation has to
 * be there before the tools are asked for, since they are made for it.
 */
import type { SessionMode, SessionThinkingLevel, TranscriptMessage } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type {
  LaunchProvider,
  ModelPin,
  SidecarParams,
  SubagentDefinition,
  SubagentProviderRecord,
} from '#shared/sidecar';
import { INHERIT_TOOLS, SUBAGENT_DEFAULT_TOOLS } from '#shared/subagents';
import { factsOf } from '#shared/tools';
import { record, stringOf } from '#shared/values';
import type { AgentEvents } from '../agent/events.ts';
import { contextLimit } from '../context/compaction.ts';
import { Conversation } from '../context/conversation.ts';
import { contextFromTranscript } from '../context/transcript.ts';
import type { ModelTarget } from '../model/client.ts';
import { subagentPrompt } from '../prompts/subagent.ts';
import type { HostCall } from '../protocol/host.ts';
import type { AgentTool } from '../tools/tool.ts';
import type { Delegations } from './delegations.ts';
import { delegationRows } from './earlier.ts';
import type { Subagent } from './subagent.ts';
import type { TaskRequest } from './task-tools.ts';

export interface SubagentParent {
  params: SidecarParams;
  target: ModelTarget;
  delegations: Delegations;
  events: AgentEvents;
  signal: AbortSignal;
  stop: AbortSignal;
  /** Whether the parent plans now. */
  mode(): SessionMode;
  /** The project's tools under a permission mode of the subagent's own. */
  tools(
    permissionMode: SubagentDefinition['permissionMode'],
    conversation: Conversation,
  ): AgentTool[];
  changed(): void;
}

/** The tools that a definition grants out of all there are. */
function grantedTools(
  { tools = [...SUBAGENT_DEFAULT_TOOLS], inheritTools }: SubagentDefinition,
  all: readonly AgentTool[],
): AgentTool[] {
  if (inheritTools || tools.includes(INHERIT_TOOLS)) return [...all];
  // Names without a tool drop out silently, and the order is that of `all`. An empty `tools`
  // grants nothing here; only a missing one brings the defaults.
  return all.filter(({ name }) => tools.includes(name));
}

/** The level itself where the model knows it, else what the model does by itself. */
function levelFor(
  wanted: SessionThinkingLevel,
  { supportsReasoning, supportedThinkingLevels }: LaunchProvider,
): SessionThinkingLevel {
  if (!supportsReasoning) return 'off';
  // There is no step to the nearest level: one that isn't in the list becomes 'omit'.
  return supportedThinkingLevels.some((level) => level === wanted) ? wanted : 'omit';
}

export function createSubagentStarter(
  parent: SubagentParent,
  host: HostCall,
): (request: TaskRequest) => Promise<Subagent> {
  const { params, target, delegations, events, signal, stop, tools, changed } = parent;

  const targetOf = (
    provider: SubagentProviderRecord,
    { thinkingLevel, maxTokens }: SubagentDefinition,
  ): ModelTarget => {
    const { baseUrl, authKind, apiStyle } = target.provider;
    // The provider's own fields come last and win; the parent's connection fills in what its
    // record lacks.
    const whole = { baseUrl, authKind, apiStyle, supportsVision: false, ...provider };
    return {
      provider: whole,
      thinkingLevel: levelFor(thinkingLevel ?? target.thinkingLevel, whole),
      ...(maxTokens ? { maxTokens } : {}),
    };
  };

  /** The models that the definition names, as far as they can be reached; else the parent's. */
  const modelsOf = async (
    definition: SubagentDefinition,
    wanted: string | undefined,
  ): Promise<[ModelTarget, ...ModelTarget[]]> => {
    const { subagentProviders } = params;
    if (wanted) {
      // A model asked for by key stands alone: the definition's pins and fallbacks are passed
      // over. A rejected lookup ends the start before any subagent exists.
      const provider =
        subagentProviders[wanted] ??
        (await host('provider.resolveSubagentModel', { key: wanted }, signal));
      return [targetOf(provider, definition)];
    }
    const pins: ModelPin[] = [definition.model ?? [], definition.fallbackModels ?? []].flat();
    const reachable = pins.flatMap(({ providerId, modelId }) => {
      const provider = subagentProviders[`${providerId}/${modelId}`];
      return provider ? [targetOf(provider, definition)] : [];
    });
    const own = targetOf(target.provider, definition);
    // With a `model` in the definition, the parent's comes in only when no pin can be reached;
    // without one it goes first. Say the pinned A can't be reached but fallback B can: [B]. With
    // no `model` at all: [own, B].
    const [first, ...others] = definition.model ? reachable : [own, ...reachable];
    return first ? [first, ...others] : [own];
  };

  /**
   * The conversation of an earlier delegation: from memory, or from the transcript after a restart.
   */
  const conversationOf = async (id: string): Promise<Conversation> => {
    const known = delegations.conversationOf(id);
    // The array is copied so that entries of the new task don't end up in the earlier one. Memory
    // covers the present turn, as `endTurn` clears it; older delegations go through the transcript
    // too.
    if (known) return new Conversation([...known.entries], known.summary);
    const messages = await delegationRows(id, { host, sessionId: params.sessionId, signal });
    // The row of the call that ran it tells what it was asked.
    const rows = messages.map((row): TranscriptMessage => {
      if (row.parentToolCallId) return row;
      return { ...row, role: 'user', content: stringOf(record(row.toolArgs)?.task) };
    });
    return new Conversation(await contextFromTranscript(rows, params, contextLimit(target)));
  };

  return async ({ definition, task, toolCallId, model, resume }) => {
    const mode = parent.mode();
    if (
      mode !== 'agent' &&
      definition.tools?.some((name) => factsOf(name).does === 'changes files')
    ) {
      const text = `${definition.name} is there to change things. While you plan, ask one that only looks.`;
      throw new CodedError(ErrorCodes.TOOL_DISABLED_IN_PLAN, text);
    }
    const models = await modelsOf(definition, model);
    const conversation = resume ? await conversationOf(resume) : new Conversation();
    // The task must be in before `start`, since a subagent begins its loop as soon as it is
    // constructed.
    conversation.begin({ role: 'user', kind: 'task', text: task });
    // Throws when ten are running already. Count and registration happen without an await between
    // them, so parallel Task calls can't slip past the limit together.
    return delegations.start({
      definition,
      conversation,
      models,
      system: subagentPrompt(params, definition, mode),
      tools: grantedTools(definition, tools(definition.permissionMode, conversation)),
      events: events.forSubagent(toolCallId, definition.name),
      signal,
      stop,
      infiniteRetry: params.infiniteProviderRetry,
      scratchDir: params.scratchDir,
      changed,
    });
  };
}
