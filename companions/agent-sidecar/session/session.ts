import {
  type AgentStatus,
  type PermissionMode,
  type PlanProposal,
  submissionText,
} from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { AgentPromptParams, ApprovedPlanParams, SidecarParams } from '#shared/sidecar';
import { AgentEvents } from '../agent/events.ts';
import { contextLimit } from '../context/compaction.ts';
import { Conversation, type UserEntry } from '../context/conversation.ts';
import { contextFromTranscript, storedImages } from '../context/transcript.ts';
import { Extensions } from '../extensions/extensions.ts';
import { promptText } from '../prompts/origin.ts';
import { approvedPrompt } from '../prompts/system.ts';
import { Delegations } from '../subagents/delegations.ts';
import { Questions } from '../tools/questions.ts';
import { compactSession } from './compact-session.ts';
import { Turn, type TurnServices } from './turn.ts';

/** One session in the sidecar: its model context, and the work that runs in it. */
export class AgentSession {
  readonly questions = new Questions();
  readonly extensions: Extensions;
  turn?: Turn;
  private readonly delegations: Delegations;
  private conversation?: Conversation;
  /** Whether the last model could see. One that cannot is sent no pictures, so they lack here. */
  private sees = true;
  private compaction?: { abort: AbortController; since: number; finished: Promise<unknown> };

  constructor(
    private readonly id: string,
    private readonly services: TurnServices,
  ) {
    this.delegations = new Delegations(services);
    this.extensions = new Extensions(id, services.host);
  }

  get busy(): boolean {
    return this.turn !== undefined || this.compaction !== undefined;
  }

  get status(): AgentStatus & { sessionId: string; modelId?: string } {
    const { id: sessionId, compaction } = this;
    if (this.turn) return { sessionId, ...this.turn.status };
    return {
      sessionId,
      isRunning: compaction !== undefined,
      pendingToolConfirmations: 0,
      ...(compaction ? { activity: { phase: 'compacting', since: compaction.since } } : {}),
    };
  }

  async prompt(params: AgentPromptParams): Promise<void> {
    const { content, sessionMessage, attachments, userMessageId, permissionMode } = params;
    const { mode, interrupts } = params;
    const text = promptText(content, sessionMessage);
    const kind = sessionMessage && 'sent';
    const prompt: UserEntry = {
      role: 'user',
      id: userMessageId,
      kind,
      text,
      images: attachments,
      mode,
      interrupts,
    };
    await this.start(params, prompt, permissionMode);
  }

  async executeApprovedPlan(params: ApprovedPlanParams): Promise<void> {
    const { kind, plan } = params.execution;
    // Host-core knows what the approval allows, and what the user has chosen since.
    const text = approvedPrompt(kind, plan);
    await this.start(params, { role: 'user', kind, text, mode: 'agent' });
  }

  /** The user has decided on a proposal, which the result of its submission left open. */
  proposalChanged(proposal: PlanProposal): void {
    this.conversation?.changeResult(proposal.toolCallId, submissionText(proposal));
  }

  /** Replaces the older part of the context by a summary, because the user wants it. */
  async compact(params: SidecarParams): Promise<void> {
    if (this.busy) throw this.isBusy();
    const abort = new AbortController();
    const finished = this.load(params, abort.signal).then((conversation) => {
      conversation.rest();
      return compactSession(
        {
          reason: 'manual',
          conversation,
          target: { provider: params.provider, thinkingLevel: params.thinkingLevel },
          events: new AgentEvents({ sessionId: this.id }, this.services.connection),
          signal: abort.signal,
        },
        this.services,
      );
    });
    this.compaction = { abort, since: Date.now(), finished };
    try {
      await finished;
    } finally {
      this.compaction = undefined;
    }
  }

  /** Ends at once whatever runs; true when something did. */
  async abort(turnId?: string): Promise<boolean> {
    const { turn, compaction } = this;
    if (turnId && turn?.id !== turnId) return false;
    turn?.abort();
    compaction?.abort.abort(new CodedError(ErrorCodes.TURN_ABORTED, 'Stopped'));
    await Promise.allSettled([turn?.finished, compaction?.finished]);
    return turn !== undefined || compaction !== undefined;
  }

  private isBusy(): CodedError {
    return new CodedError(ErrorCodes.AGENT_BUSY, 'The session already runs a turn');
  }

  private async start(
    params: SidecarParams & { turnId: string },
    prompt: UserEntry,
    permissionMode?: PermissionMode,
  ): Promise<void> {
    // A turn that was just stopped may still be putting its things away.
    if (this.turn?.aborted) await this.turn.finished;
    if (this.turn) throw this.isBusy();
    const { questions, delegations, extensions } = this;
    const turn = new Turn(
      {
        params,
        prompt,
        permissionMode,
        questions,
        delegations,
        extensions,
        conversation: async (signal) => {
          await this.compaction?.finished.catch(() => undefined);
          return await this.load(params, signal, prompt.id);
        },
      },
      this.services,
    );
    this.turn = turn;
    void turn.finished.then(() => {
      this.turn = undefined;
    });
  }

  /**
   * The context as it is known here, or as the stored transcript gives it. `before` is the row that
   * the model is about to be asked.
   */
  private async load(
    params: SidecarParams,
    signal: AbortSignal,
    before?: string,
  ): Promise<Conversation> {
    const { supportsVision } = params.provider;
    if (!this.conversation) {
      const { messages, compaction } = await this.stored(signal);
      const end = messages.findIndex(({ id }) => id === before);
      const known = end < 0 ? messages : messages.slice(0, end);
      const { summary: text, details } = compaction ?? {};
      this.conversation = new Conversation(
        await contextFromTranscript(known, params, contextLimit(params)),
        text ? { text, generation: details?.generation ?? 1 } : undefined,
      );
    } else if (supportsVision && !this.sees) {
      const images = await storedImages((await this.stored(signal)).messages, params);
      for (const entry of this.conversation.entries) {
        if (entry.role !== 'user' || !entry.id || entry.images?.length) continue;
        entry.images = images.get(entry.id);
      }
    }
    this.sees = supportsVision;
    return this.conversation;
  }

  private stored(signal: AbortSignal) {
    return this.services.host('session.context', { sessionId: this.id }, signal);
  }
}
