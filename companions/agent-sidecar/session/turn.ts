import type { AgentStatus, PermissionMode, SessionMode } from '#shared/chat';
import { CodedError, ErrorCodes } from '#shared/errors';
import type { SidecarParams } from '#shared/sidecar';
import { AgentEvents } from '../agent/events.ts';
import { Inbox } from '../agent/inbox.ts';
import { type Activity, AgentLoop, appErrorOf, type LoopServices } from '../agent/loop.ts';
import type { ContextEntry, Conversation } from '../context/conversation.ts';
import { systemPrompt } from '../prompts/system.ts';
import type { Connection } from '../protocol/connection.ts';
import type { HostCall } from '../protocol/host.ts';
import { hostTool, launchTool } from '../tools/host-tools.ts';
import type { AgentTool } from '../tools/tool.ts';

export interface TurnServices extends LoopServices {
  connection: Connection;
  host: HostCall;
}

export interface TurnRequest {
  params: SidecarParams & { turnId: string };
  permissionMode?: PermissionMode;
  /** What the model is asked. */
  prompt: ContextEntry;
  conversation(): Promise<Conversation>;
}

const STOPPED = new CodedError(ErrorCodes.TURN_ABORTED, 'The turn was stopped');

/** One turn of a session, from its first request to its one terminal event. */
export class Turn {
  readonly inbox = new Inbox();
  readonly finished: Promise<void>;
  private readonly aborting = new AbortController();
  private readonly stopping = new AbortController();
  private readonly events: AgentEvents;
  private readonly mode: SessionMode;
  private activity?: AgentStatus['activity'];
  private tools: ReadonlyMap<string, AgentTool> = new Map();
  private open = true;

  constructor(
    private readonly request: TurnRequest,
    private readonly services: TurnServices,
  ) {
    const { sessionId, turnId, mode } = request.params;
    this.mode = mode;
    this.events = new AgentEvents({ sessionId, turnId }, services.connection);
    // The answer to the request goes out before the first event.
    this.finished = new Promise((resolve) => {
      setImmediate(() => void this.run().finally(resolve));
    });
  }

  get id(): string {
    return this.request.params.turnId;
  }

  /** False once nothing can be put into the turn any more. */
  get takesSteering(): boolean {
    return this.open && !this.aborting.signal.aborted && !this.stopping.signal.aborted;
  }

  get status(): AgentStatus & { modelId: string } {
    return {
      isRunning: true,
      pendingToolConfirmations: 0,
      currentTurnId: this.id,
      modelId: this.request.params.provider.modelId,
      ...(this.activity ? { activity: this.activity } : {}),
    };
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
    let failure: unknown;
    try {
      await this.work();
    } catch (error) {
      failure = this.aborting.signal.aborted ? STOPPED : error;
    }
    this.open = false;
    if (failure) events.emit({ type: 'error', error: appErrorOf(failure) });
    else events.emit({ type: 'agent_end' });
  }

  private async work(): Promise<void> {
    const { params, prompt } = this.request;
    const { signal } = this.aborting;
    const [conversation, tools] = await Promise.all([
      this.request.conversation(),
      this.loadTools(),
    ]);
    signal.throwIfAborted();
    this.tools = tools;
    conversation.add(prompt);
    const loop = new AgentLoop(
      {
        conversation,
        events: this.events,
        signal,
        stop: this.stopping.signal,
        infiniteRetry: params.infiniteProviderRetry,
        inbox: this.inbox,
        setup: () => ({
          target: { provider: params.provider, thinkingLevel: params.thinkingLevel },
          system: systemPrompt(params, this.mode),
          tools: this.tools,
        }),
        activity: (activity) => this.report(activity),
        makeRoom: async () => undefined,
      },
      this.services,
    );
    try {
      await loop.run();
    } finally {
      loop.hearUser();
    }
  }

  private async loadTools(): Promise<ReadonlyMap<string, AgentTool>> {
    const { params, permissionMode } = this.request;
    const { sessionId, turnId, commandShell, pluginTools } = params;
    const { host } = this.services;
    const options = {
      host,
      origin: () => ({
        sessionId,
        turnId,
        mode: this.mode,
        permissionMode,
        commandShell: commandShell.id,
      }),
    };
    const { tools } = await host(
      'tools.list',
      { sessionId, mode: this.mode },
      this.aborting.signal,
    );
    const all = [
      ...tools.map((tool) => hostTool(tool, options)),
      ...pluginTools.map((tool) => launchTool(tool, options)),
    ];
    return new Map(all.map((tool) => [tool.name, tool]));
  }

  private report(activity?: Activity): void {
    if (!activity && !this.activity) return;
    this.activity = activity && { ...activity, since: Date.now() };
    const { modelId: _, ...status } = this.status;
    this.events.emit({ type: 'status', status });
  }
}
