import { randomUUID } from 'node:crypto';
import type { RunActivity, TokenUsage } from '#shared/chat';
import { type AppError, CodedError, ErrorCodes, messageOf, stableCode } from '#shared/errors';
import { record } from '#shared/values';
import type { Conversation, ToolRequest } from '../context/conversation.ts';
import { contextText } from '../context/results.ts';
import type { ModelClient, ModelReply, ModelTarget } from '../model/client.ts';
import { ModelFailure } from '../model/failure.ts';
import { pause } from '../model/pause.ts';
import type { Patience } from '../model/retry.ts';
import type { AgentTool } from '../tools/tool.ts';
import { runToolCalls } from './calls.ts';
import { type AgentEvents, ReplyMessage } from './events.ts';
import type { Inbox } from './inbox.ts';
import { MutationBudget } from './mutations.ts';

export type Activity = Omit<RunActivity, 'since'>;

/** What the next request to the model uses. */
export interface AgentSetup {
  target: ModelTarget;
  system: string;
  tools: ReadonlyMap<string, AgentTool>;
}

/** One agent at work: that of a turn, or a helper that it handed a task to. */
export interface AgentWork {
  conversation: Conversation;
  events: AgentEvents;
  /** Ends the work at once. */
  signal: AbortSignal;
  /** Ends the work at its next pause. */
  stop: AbortSignal;
  infiniteRetry: boolean;
  inbox?: Inbox;
  /** Asked anew for every request, so that a change of mode or model counts from the next one. */
  setup(): AgentSetup;
  /** Tells what the agent waits for; nothing once the model speaks. */
  activity(activity?: Activity): void;
  /**
   * Makes room before a request that comes near the limit of the window, or after one that passed
   * it. False when there is none to make.
   */
  makeRoom(setup: AgentSetup, reason: 'threshold' | 'overflow'): Promise<boolean>;
  /** Puts another model in the place of one that failed for good. */
  nextModel?(): boolean;
  /** Called when the model is done; true when there is news that it must hear. */
  settle?(): Promise<boolean>;
  /** Told of every reply, and what it cost. */
  replied?(usage?: TokenUsage): void;
  /** What helpers have cost since it was last asked. */
  helperUsage?(): TokenUsage | undefined;
}

export interface LoopServices {
  model: ModelClient;
  patience: Patience;
}

const MAX_OVERFLOWS = 2;
const MAX_CONTINUATIONS = 3;
const CONTINUE = 'Your reply reached its longest length. Go on exactly where it broke off.';
const SPEAK = 'You ended without a word. Go on with the task, or say what came of it.';

/** A failure as the transcript keeps it. */
export function appErrorOf(error: unknown): AppError {
  const code = stableCode(error) ?? ErrorCodes.INTERNAL;
  const message = messageOf(error);
  if (!(error instanceof ModelFailure)) return { code, message };
  const { retriable, networkCode, providerStatus } = error.data;
  return { code, message, retriable, details: { networkCode, providerStatus } };
}

/** Asks the model, runs the tools that it calls, and goes on until it calls none. */
export class AgentLoop {
  private readonly mutations = new MutationBudget();
  /** The reply that is being written. */
  private message?: ReplyMessage;
  private silentReplies = 0;
  private continuations = 0;

  constructor(
    private readonly work: AgentWork,
    private readonly services: LoopServices,
  ) {}

  /** Ends well, or fails after it has told the transcript why. */
  async run(): Promise<void> {
    const { work } = this;
    try {
      while (!work.stop.aborted && (await this.step()));
    } catch (error) {
      const { provider } = work.setup().target;
      if (work.signal.aborted) this.message?.end('aborted');
      else {
        const message = this.message ?? new ReplyMessage(work.events, provider);
        message.end('error', { error: appErrorOf(error) });
      }
      throw error;
    }
  }

  /** Takes in what the user said meanwhile; `cut` is the reply that it interrupted. */
  hearUser(cut?: ReplyMessage): void {
    const { conversation, events, inbox } = this.work;
    for (const [index, { message, content, images }] of (inbox?.take() ?? []).entries()) {
      conversation.add({ role: 'user', id: message.id, text: content, images });
      const precedingAssistant = index === 0 ? cut?.row('complete') : undefined;
      events.emit({
        type: 'message_end',
        message,
        ...(precedingAssistant ? { precedingAssistant } : {}),
      });
    }
  }

  /** One request and the calls that it leads to. False when the model has nothing more to do. */
  private async step(): Promise<boolean> {
    const { conversation, events, signal } = this.work;
    events.emit({ type: 'turn_start' });
    const setup = this.work.setup();
    await this.work.makeRoom(setup, 'threshold');
    this.hearUser();
    const reply = await this.request();
    if (!reply) {
      this.endStep();
      return true;
    }
    const toolCalls = reply.toolCalls.map((call) => toolRequest(call, reply.cutOff));
    this.record(reply, toolCalls);
    if (toolCalls.length === 0) {
      this.endStep();
      return await this.finish(reply);
    }
    this.silentReplies = 0;
    let endsTurn = false;
    try {
      const context = { tools: setup.tools, events, signal, mutations: this.mutations };
      await runToolCalls(toolCalls, context, (call, outcome) => {
        conversation.add({ role: 'tool', id: call.id, text: contextText(outcome.text) });
        endsTurn ||= outcome.endsTurn ?? false;
      });
    } finally {
      this.endStep();
    }
    if (!endsTurn) this.work.activity({ phase: 'preparing' });
    return !endsTurn;
  }

  private endStep(): void {
    const subagentUsage = this.work.helperUsage?.();
    this.work.events.emit({ type: 'turn_end', ...(subagentUsage ? { subagentUsage } : {}) });
  }

  private record(reply: ModelReply, toolCalls: ToolRequest[]): void {
    const { conversation } = this.work;
    const { text, thinking, thinkingField, usage } = reply;
    const { message } = this;
    this.message = undefined;
    if (!message) return;
    conversation.add({
      role: 'assistant',
      id: message.id,
      text,
      toolCalls,
      ...(thinking ? { thinking, thinkingField } : {}),
    });
    if (usage) conversation.count(usage);
    this.work.replied?.(usage);
    const silent = !text && !thinking && toolCalls.length === 0;
    message.end(silent ? 'aborted' : 'complete', { usage });
  }

  /** The model called nothing. True when it must go on all the same. */
  private async finish({ text, cutOff }: ModelReply): Promise<boolean> {
    const { conversation, inbox } = this.work;
    if (inbox?.size) return true;
    if (cutOff && this.continuations < MAX_CONTINUATIONS) {
      this.continuations += 1;
      conversation.add({ role: 'user', text: CONTINUE });
      return true;
    }
    if (!text.trim()) {
      this.silentReplies += 1;
      if (this.silentReplies > 1) {
        throw new CodedError(ErrorCodes.EMPTY_MODEL_RESPONSE, 'The model ended without a reply');
      }
      this.work.activity({ phase: 'recovering' });
      conversation.add({ role: 'user', text: SPEAK });
      return true;
    }
    return (await this.work.settle?.()) ?? false;
  }

  /** The next reply, however often it takes. Nothing when the user interrupted it. */
  private async request(): Promise<ModelReply | undefined> {
    const { work } = this;
    const steered = new AbortController();
    let calling = false;
    const arrived = work.inbox?.arrived;
    // A call in the making is worth more than a quick answer; the message waits for its result.
    const steer = () => {
      if (!calling) steered.abort();
    };
    arrived?.addEventListener('abort', steer);
    const signal = AbortSignal.any([work.signal, steered.signal]);
    let retries = 0;
    let overflows = 0;
    try {
      for (;;) {
        const setup = work.setup();
        this.message ??= new ReplyMessage(work.events, setup.target.provider);
        const { message } = this;
        work.activity({ phase: 'waiting-model' });
        let silent = true;
        try {
          return await this.services.model.reply({
            target: setup.target,
            messages: work.conversation.messages(setup.system),
            tools: [...setup.tools.values()].map(({ name, description, parameters }) => ({
              type: 'function',
              function: { name, description, parameters },
            })),
            signal,
            onDelta: ({ text, thinking, toolCall }) => {
              if (silent) work.activity();
              silent = false;
              calling ||= toolCall ?? false;
              if (text || thinking) message.add({ text, thinking });
            },
          });
        } catch (error) {
          work.signal.throwIfAborted();
          if (steered.signal.aborted) return this.interrupted();
          if (!(error instanceof ModelFailure)) throw error;
          message.reset();
          if (error.errorCode === ErrorCodes.CONTEXT_TOO_LARGE && overflows < MAX_OVERFLOWS) {
            overflows += 1;
            if (await work.makeRoom(setup, 'overflow')) continue;
          }
          const retry = retries + 1;
          const delay = this.services.patience.retryDelayMs(retry, error, work.infiniteRetry);
          if (delay === undefined) {
            if (!work.nextModel?.()) throw error;
            retries = 0;
            message.end('aborted');
            this.message = undefined;
            continue;
          }
          retries = retry;
          calling = false;
          if (!work.inbox?.size) await this.waitToRetry(error, retry, delay, signal);
          work.signal.throwIfAborted();
          if (work.inbox?.size || work.stop.aborted) return this.interrupted();
        }
      }
    } finally {
      arrived?.removeEventListener('abort', steer);
    }
  }

  private async waitToRetry(
    { errorCode, message, data }: ModelFailure,
    attempt: number,
    retryDelayMs: number,
    signal: AbortSignal,
  ): Promise<void> {
    const { networkCode, providerStatus } = data;
    this.work.activity({
      phase: 'retrying',
      attempt,
      infinite: this.work.infiniteRetry,
      retryDelayMs,
      error: { code: errorCode, message, networkCode, providerStatus },
    });
    await pause(retryDelayMs, AbortSignal.any([signal, this.work.stop]));
  }

  /** The reply stays as far as it came, and the user's message follows it. */
  private interrupted(): undefined {
    const { message, work } = this;
    this.message = undefined;
    if (message && (message.content.trim() || message.thinking.trim())) {
      const { id, content: text } = message;
      work.conversation.add({ role: 'assistant', id, text, toolCalls: [] });
      this.hearUser(message);
      message.end('complete');
    } else {
      message?.end('aborted');
    }
  }
}

function isJsonRecord(text: string): boolean {
  try {
    return record(JSON.parse(text)) !== undefined;
  } catch {
    return false;
  }
}

/** Arguments that are no JSON would make the service refuse every later request. */
function toolRequest(
  { name, argumentsText }: ModelReply['toolCalls'][number],
  cutOff: boolean,
): ToolRequest {
  const id = `call_${randomUUID().replaceAll('-', '')}`;
  const text = argumentsText.trim() || '{}';
  if (isJsonRecord(text)) return { id, name, argumentsText: text };
  const fault = cutOff
    ? 'Your reply reached its longest length before the call was whole. Do it in smaller pieces.'
    : 'The arguments are no valid JSON object. Send the call again, whole.';
  return { id, name, argumentsText: '{}', fault };
}
