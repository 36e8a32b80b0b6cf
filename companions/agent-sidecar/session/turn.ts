import type { AgentEvent, AgentStatus, PermissionMode } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { SidecarParams, SteeringContext } from '#shared/sidecar';
import { AgentEvents, ReplyMessage } from '../agent/events.ts';
import { hearUser, Inbox, type SteeringMessage } from '../agent/inbox.ts';
import { AgentLoop, appErrorOf } from '../agent/loop.ts';
import type { Activity, LoopServices } from '../agent/work.ts';
import type { Conversation, UserEntry } from '../context/conversation.ts';
import type { Extensions } from '../extensions/extensions.ts';
import type { Connection } from '../protocol/connection.ts';
import type { Delegations } from '../subagents/delegations.ts';
import type { HostToolServices } from '../tools/host-tools.ts';
import type { Questions } from '../tools/questions.ts';
import { MainAgent } from './main-agent.ts';

export interface TurnServices extends LoopServices, HostToolServices {
  connection: Connection;
}

export interface TurnRequest {
  params: SidecarParams & { turnId: string };
  permissionMode?: PermissionMode;
  /** The turn's first message to the model. */
  prompt: UserEntry;
  conversation(signal: AbortSignal): Promise<Conversation>;
  questions: Questions;
  delegations: Delegations;
  extensions: Extensions;
}

const STOPPED = new CodedError(ErrorCodes.TURN_ABORTED, 'The turn was stopped');

/** One turn of a session, from its first request to its one terminal event. */
export class Turn {
  readonly finished: Promise<void>;
  private readonly inbox = new Inbox();
  private readonly aborting = new AbortController();
  private readonly stopping = new AbortController();
  private readonly events: AgentEvents;
  private activity?: AgentStatus['activity'];
  private conversation?: Conversation;
  /** The agent is at work, and tells the transcript of its own failures. */
  private begun = false;
  private open = true;

  constructor(
    private readonly request: TurnRequest,
    private readonly services: TurnServices,
  ) {
    const { sessionId, turnId } = request.params;
    this.events = new AgentEvents({ sessionId, turnId }, services.connection);
    // The answer to the request goes out before the first event.
    this.finished = new Promise((resolve) => {
      setImmediate(() => void this.run().finally(resolve));
    });
  }

  get id(): string {
    return this.request.params.turnId;
  }

  get aborted(): boolean {
    return this.aborting.signal.aborted;
  }

  /** False once nothing can be put into the turn any more. */
  get takesMessages(): boolean {
    return this.open && !this.aborted && !this.stopping.signal.aborted;
  }

  get status(): AgentStatus & { modelId: string } {
    return {
      isRunning: true,
      pendingToolConfirmations: this.request.questions.size,
      currentTurnId: this.id,
      modelId: this.request.params.provider.modelId,
      ...(this.activity ? { activity: this.activity } : {}),
    };
  }

  get steeringContext(): SteeringContext {
    const { projectPath, provider } = this.request.params;
    return { projectPath, supportsVision: provider.supportsVision };
  }

  /** Takes what the user says to the working agent. */
  steer(message: SteeringMessage): void {
    this.inbox.add(message);
    this.request.delegations.hold();
  }

  abort(): void {
    this.aborting.abort(STOPPED);
  }

  stop(): void {
    this.stopping.abort(STOPPED);
  }

  private async run(): Promise<void> {
    const { events } = this;
    events.emit({ type: 'agent_start' });
    this.report({ phase: 'starting' });
    let end: AgentEvent = { type: 'agent_end' };
    try {
      await this.work();
    } catch (error) {
      end = { type: 'error', error: appErrorOf(error) };
      // A failure before the agent's first event still gets a reply in the transcript.
      if (!this.aborted && !this.begun) {
        const message = new ReplyMessage(events, this.request.params.provider);
        message.end('error', { error: end.error });
      }
    }
    this.open = false;
    // Messages that were taken in but never read still belong to the conversation.
    hearUser(this.inbox, this.conversation, events);
    await this.request.delegations.endTurn({ pause: this.stopping.signal.aborted });
    // A stop may also have come while the subagents came to their pause.
    if (this.aborted) end = { type: 'error', error: appErrorOf(STOPPED) };
    events.emit(end);
  }

  private async work(): Promise<void> {
    const { params, permissionMode, prompt, questions, delegations, extensions } = this.request;
    const { signal } = this.aborting;
    const conversation = await this.request.conversation(signal);
    // The transcript has it, also when the turn was stopped by now.
    conversation.begin(prompt);
    this.conversation = conversation;
    signal.throwIfAborted();
    const agent = await MainAgent.create(
      {
        params,
        permissionMode,
        conversation,
        questions,
        delegations,
        extensions,
        events: this.events,
        inbox: this.inbox,
        signal,
        stop: this.stopping.signal,
        report: (activity) => this.report(activity),
      },
      this.services,
    );
    this.begun = true;
    await new AgentLoop(agent, this.services).run();
  }

  private report(activity?: Activity): void {
    if (!activity && !this.activity) return;
    const waitsOn =
      activity?.phase === 'waiting-subagents' && this.activity?.phase === activity.phase;
    const since = waitsOn ? this.activity?.since : undefined;
    this.activity = activity && { ...activity, since: since ?? Date.now() };
    const { modelId: _, ...status } = this.status;
    this.events.emit({ type: 'status', status });
  }
}
