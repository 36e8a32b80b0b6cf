import { addUsage, type SessionThinkingLevel, type TokenUsage } from '#shared/chat';
import { CodedError, ErrorCodes, messageOf } from '#shared/errors';
import type { SubagentDefinition } from '#shared/sidecar';
import type { AgentEvents } from '../agent/events.ts';
import { AgentLoop } from '../agent/loop.ts';
import { type LoopServices, setupTokens } from '../agent/work.ts';
import { compact, contextLimit } from '../context/compaction.ts';
import type { Conversation } from '../context/conversation.ts';
import type { ModelTarget } from '../model/client.ts';
import { pause } from '../model/pause.ts';
import type { AgentTool } from '../tools/tool.ts';

export type SubagentStatus =
  'running' | 'completed' | 'timed_out' | 'aborted' | 'failed' | 'stopped' | 'denied';

/** A delegated task as the transcript shows it. */
export interface DelegationRecord {
  delegationId: string;
  agent: string;
  status: SubagentStatus;
  startedAt: number;
  completedAt?: number;
  modelId: string;
  thinkingLevel: SessionThinkingLevel;
  turns: number;
}

/** A delegated task as the agent that handed it out deals with it. */
export interface Delegation {
  id: string;
  running: boolean;
  record: DelegationRecord;
  lastToolName?: string;
  /** Its last words, or why there are none. */
  report: string;
  /** Whether the parent's model has read the report. */
  reported: boolean;
  finished: Promise<void>;
  /** Ends it on request, at once. */
  stop(): void;
}

/** The report for the parent, made from the last words of a subagent. */
export function reportOf(
  said: string | undefined,
  status: SubagentStatus,
  failure?: string,
): string {
  if (status === 'completed') return said || 'It ended without a report.';
  const why = `It did not finish (${failure ? `${status}: ${failure}` : status}).`;
  return said ? `${why} The last it said:\n\n${said}` : why;
}

export interface SubagentOptions {
  id: string;
  definition: SubagentDefinition;
  conversation: Conversation;
  system: string;
  /** The model to use, and the ones to go on with when it fails. */
  models: [ModelTarget, ...ModelTarget[]];
  tools: readonly AgentTool[];
  events: AgentEvents;
  /** Of the turn that the task belongs to. */
  signal: AbortSignal;
  stop: AbortSignal;
  infiniteRetry: boolean;
  scratchDir: string;
  /** Told of everything that a waiting parent may want to show. */
  changed(): void;
}

/** One agent at work on a task that another one handed to it. */
export class Subagent implements Delegation {
  readonly finished: Promise<void>;
  /** The present phase of its work, for the status of its parent. */
  phase: string | undefined = 'waiting-model';
  lastToolName: string | undefined;
  reported = false;
  private readonly startedAt = Date.now();
  private completedAt?: number;
  private status: SubagentStatus = 'running';
  private failure?: string;
  private turns = 0;
  private usage?: TokenUsage;
  private readonly stopping = new AbortController();
  private readonly silence = new AbortController();
  private readonly silenceTimer: NodeJS.Timeout;
  /** Calls that run, or are held back. */
  private busyCalls = 0;
  /** Aborted when its calls may change things again. */
  private held?: AbortController;

  constructor(
    private readonly options: SubagentOptions,
    private readonly services: LoopServices,
  ) {
    this.silenceTimer = setInterval(() => {
      if (this.busyCalls === 0) this.silence.abort();
    }, services.patience.subagentIdleMs);
    this.finished = this.run();
  }

  get id(): string {
    return this.options.id;
  }

  get running(): boolean {
    return this.status === 'running';
  }

  get conversation(): Conversation {
    return this.options.conversation;
  }

  get definition(): SubagentDefinition {
    return this.options.definition;
  }

  get record(): DelegationRecord {
    const [{ provider, thinkingLevel }] = this.options.models;
    return {
      delegationId: this.id,
      agent: this.definition.name,
      status: this.status,
      startedAt: this.startedAt,
      ...(this.completedAt ? { completedAt: this.completedAt } : {}),
      modelId: provider.modelId,
      thinkingLevel,
      turns: this.turns,
    };
  }

  get report(): string {
    const last = this.conversation.entries.findLast(
      (entry) => entry.role === 'assistant' && entry.text.trim(),
    );
    return reportOf(last?.text.trim(), this.status, this.failure);
  }

  /** The cost since the last call. */
  takeUsage(): TokenUsage | undefined {
    const { usage } = this;
    this.usage = undefined;
    return usage;
  }

  stop(): void {
    this.stopping.abort();
  }

  /** Lets it begin nothing more that may change something, until it is told to go on. */
  hold(): void {
    this.held ??= new AbortController();
  }

  goOn(): void {
    this.held?.abort();
    this.held = undefined;
  }

  private async run(): Promise<void> {
    const { signal, stop } = this.options;
    const end = AbortSignal.any([signal, this.stopping.signal, this.silence.signal]);
    try {
      await this.work(end).run();
      this.status = stop.aborted ? 'stopped' : 'completed';
    } catch (error) {
      this.failure = messageOf(error);
      if (signal.aborted) this.status = 'aborted';
      else if (this.stopping.signal.aborted) this.status = 'stopped';
      else if (this.silence.signal.aborted) this.status = 'timed_out';
      else this.status = 'failed';
      if (this.status !== 'failed') this.failure = undefined;
    } finally {
      clearInterval(this.silenceTimer);
      this.completedAt = Date.now();
      this.options.changed();
    }
  }

  private work(signal: AbortSignal): AgentLoop {
    const { conversation, models, system, events, stop, infiniteRetry, scratchDir, changed } =
      this.options;
    const tools = new Map(this.options.tools.map((tool) => [tool.name, this.watched(tool)]));
    return new AgentLoop(
      {
        conversation,
        events,
        signal,
        stop,
        infiniteRetry: infiniteRetry && models.length === 1,
        scratchDir,
        setup: () => ({ target: models[0], system, tools }),
        activity: (activity) => {
          this.silenceTimer.refresh();
          this.phase = activity ? activity.phase : 'thinking';
          changed();
        },
        makeRoom: async (setup, reason) => {
          const { target } = setup;
          const tokens = conversation.tokens(setupTokens(setup));
          if (reason === 'threshold' && tokens < contextLimit(target)) return true;
          const options = { target, signal, fallback: true };
          if (await compact(conversation, options, this.services)) return true;
          if (reason === 'threshold') return false;
          throw new CodedError(
            ErrorCodes.SUBAGENT_CONTEXT_OVERFLOW,
            `The task of ${this.definition.name} is too large for its model`,
          );
        },
        nextModel: () => {
          if (models.length === 1) return false;
          models.shift();
          return true;
        },
        untilFree: () =>
          this.busy(async () => {
            while (this.held && !signal.aborted) {
              await pause(Number.POSITIVE_INFINITY, AbortSignal.any([signal, this.held.signal]));
            }
          }),
        replied: (usage) => {
          this.turns += 1;
          this.usage = addUsage(this.usage, usage);
        },
      },
      this.services,
    );
  }

  private watched(tool: AgentTool): AgentTool {
    return {
      ...tool,
      run: (args, context) => {
        this.lastToolName = tool.name;
        this.phase = 'tool';
        this.options.changed();
        return this.busy(() => tool.run(args, context));
      },
    };
  }

  /** Runs some work. The subagent's silence counts from its end on. */
  private async busy<T>(work: () => Promise<T>): Promise<T> {
    this.busyCalls += 1;
    try {
      return await work();
    } finally {
      this.busyCalls -= 1;
      this.silenceTimer.refresh();
    }
  }
}
