import { type AppError, CodedError, ErrorCodes, messageOf, stableCode } from '#shared/errors';
import { ModelFailure, type Replay } from '#shared/model-requests';
import { isShallow, record } from '#shared/values';
import { contextLimit } from '../context/compaction.ts';
import { picturesEntry, type ToolRequest, type ToolResult } from '../context/conversation.ts';
import { contextText, fitResults } from '../context/results.ts';
import type { ModelReply } from '../model/client.ts';
import type { ConversationImage } from '../pictures/kept.ts';
import { runToolCalls } from './calls.ts';
import { ReplyMessage } from './events.ts';
import { hearUser } from './inbox.ts';
import { MutationBudget } from './mutations.ts';
import { ReplyRequest } from './reply-request.ts';
import { type AgentSetup, type AgentWork, type LoopServices, setupTokens } from './work.ts';

const MAX_CONTINUATIONS = 3;
const CONTINUE = 'Your reply reached its longest length. Go on exactly where it broke off.';
/** More calls than this in one reply are no plan, but a model that has lost its way. */
const MAX_CALLS = 128;
const TOO_MANY_CALLS = `Your reply made more than ${MAX_CALLS} calls. Only the first ${MAX_CALLS} were run.`;
/** How many replies in a row may call nothing but tools that there are not. */
const MAX_LOST_REPLIES = 5;
/** How much is shown before and behind a mistake in the arguments of a call. */
const NEAR_CHARS = 40;
const SPEAK = 'You ended without a word. Go on with the task, or say what came of it.';

/** A failure as the transcript keeps it. */
export function appErrorOf(error: unknown): AppError {
  const code = stableCode(error) ?? ErrorCodes.INTERNAL;
  const message = messageOf(error);
  if (!(error instanceof ModelFailure)) return { code, message };
  const { retriable, networkCode, providerStatus } = error.data;
  return { code, message, retriable, details: { networkCode, providerStatus } };
}

/** What a model wants to see again after the turn: not the thoughts of a chat completion. */
function lastingOf(replay: Replay | undefined): Replay | undefined {
  if (replay?.format !== 'chat_completions') return replay;
  const pieces = replay.pieces.filter((piece) => record(piece)?.extra_content);
  return pieces.length > 0 ? { ...replay, pieces } : undefined;
}

/** Asks the model, runs the tools that it calls, and goes on until it calls none. */
export class AgentLoop {
  private readonly mutations = new MutationBudget();
  /** The reply that is being written. */
  private request?: ReplyRequest;
  private silentReplies = 0;
  private lostReplies = 0;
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
      const message = this.request?.message;
      if (work.signal.aborted) {
        this.keep(message, true);
        message?.end('aborted');
      } else {
        const told = message ?? new ReplyMessage(work.events, work.setup().target.provider);
        told.end('error', { error: appErrorOf(error) });
      }
      throw error;
    }
  }

  /** One request and the calls that it leads to. False when the model has nothing more to do. */
  private async step(): Promise<boolean> {
    const { work } = this;
    work.events.emit({ type: 'turn_start' });
    try {
      const setup = work.setup();
      await work.makeRoom(setup, 'threshold');
      this.hear();
      this.request = new ReplyRequest(work, this.services);
      const reply = await this.request.run();
      const { message } = this.request;
      this.request = undefined;
      if (!reply) {
        this.interrupted(message);
        return true;
      }
      const calls = reply.toolCalls
        .slice(0, MAX_CALLS)
        .map((call) => toolRequest(call, reply.cutOff));
      this.record(setup, message, reply, calls);
      if (calls.length === 0) return await this.finish(reply);
      const goesOn = await this.runTools(setup, calls);
      if (reply.toolCalls.length > MAX_CALLS) {
        work.conversation.tell(TOO_MANY_CALLS);
      }
      return goesOn;
    } finally {
      const subagentUsage = work.subagentUsage?.();
      work.events.emit({ type: 'turn_end', ...(subagentUsage ? { subagentUsage } : {}) });
    }
  }

  private record(
    setup: AgentSetup,
    message: ReplyMessage,
    reply: ModelReply,
    toolCalls: ToolRequest[],
  ): void {
    const { conversation } = this.work;
    const { text, thinking, replay, usage, searched } = reply;
    const { told } = conversation;
    const silent = !text && !thinking && !searched && toolCalls.length === 0;
    // A silent reply leaves no row in the transcript.
    const id = silent ? '' : message.id;
    conversation.add({ role: 'assistant', id, text, toolCalls, replay });
    if (usage && !searched) conversation.count(usage, setupTokens(setup));
    this.work.replied?.(usage);
    const remembered = {
      ...lastingOf(replay),
      ...(told.length > 0 && { told }),
      // A crash can keep the rows of its calls out of the transcript.
      ...(toolCalls.length > 0 && { called: true }),
    };
    message.end(silent ? 'aborted' : 'complete', {
      usage,
      ...(Object.keys(remembered).length > 0 && { replay: remembered }),
    });
  }

  /** False when a call has ended the turn. */
  private async runTools({ tools, target }: AgentSetup, calls: ToolRequest[]): Promise<boolean> {
    const { conversation, events, signal, stop, inbox } = this.work;
    this.silentReplies = 0;
    this.lostReplies = calls.some(({ name }) => tools.has(name)) ? 0 : this.lostReplies + 1;
    let endsTurn = false;
    const { supportsVision } = target.provider;
    const { mutations } = this;
    const context = {
      tools,
      supportsVision,
      events,
      signal,
      interrupted: inbox ? AbortSignal.any([inbox.arrived, stop]) : stop,
      mutations,
      untilFree: async () => this.work.untilFree?.(),
      news: () => this.news(),
    };
    const pictures = new Map<string, ConversationImage[]>();
    const results: ToolResult[] = [];
    await runToolCalls(calls, context, (call, outcome) => {
      const result: ToolResult = { role: 'tool', id: call.id, text: contextText(outcome.text) };
      results.push(result);
      conversation.add(result);
      pictures.set(call.id, outcome.pictures ?? []);
      endsTurn ||= outcome.endsTurn ?? false;
    });
    fitResults(results, contextLimit(target));
    const read = calls.flatMap(({ id }) => pictures.get(id) ?? []);
    if (read.length > 0) conversation.add(picturesEntry(read));
    if (this.lostReplies >= MAX_LOST_REPLIES) {
      const names = [...new Set(calls.map(({ name }) => name))].join(', ');
      throw new CodedError(ErrorCodes.UNKNOWN_TOOLS_ONLY, `The model keeps calling ${names}`);
    }
    this.work.acted?.();
    if (!endsTurn) this.work.activity({ phase: 'preparing' });
    return !endsTurn;
  }

  private news(): string | undefined {
    const { signal, stop, inbox } = this.work;
    if (signal.aborted) return 'This was not run, since the work was stopped before.';
    if (stop.aborted) return 'This was not run, since the user wants you to stop.';
    return inbox?.size
      ? 'This was not run, since the user has written. Read that first.'
      : undefined;
  }

  /** The model called nothing. True when it must go on all the same. */
  private async finish({ text, cutOff, paused }: ModelReply): Promise<boolean> {
    const { work } = this;
    if (work.inbox?.size) return true;
    if (paused && this.continuations < MAX_CONTINUATIONS) {
      this.continuations += 1;
      return true;
    }
    if (cutOff && this.continuations < MAX_CONTINUATIONS) {
      this.continuations += 1;
      work.conversation.tell(CONTINUE);
      return true;
    }
    if (!text.trim()) {
      this.silentReplies += 1;
      if (this.silentReplies > 1) {
        throw new CodedError(ErrorCodes.EMPTY_MODEL_RESPONSE, 'The model ended without a reply');
      }
      work.activity({ phase: 'recovering' });
      work.conversation.tell(SPEAK);
      return true;
    }
    return (await work.settle?.()) ?? false;
  }

  /** The reply stays as far as it came, and the user's message follows it. */
  private interrupted(message: ReplyMessage): void {
    if (this.keep(message)) {
      this.hear(message);
      message.end('complete');
    } else {
      message.end('aborted');
    }
  }

  private hear(cut?: ReplyMessage): void {
    const { inbox, conversation, events } = this.work;
    if (inbox) hearUser(inbox, conversation, events, cut);
  }

  /** Lets the model remember what it had said of a reply. False when that is nothing. */
  private keep(message: ReplyMessage | undefined, cutOff = false): boolean {
    if (!message || !(message.content.trim() || message.thinking.trim())) return false;
    const { id, content: text } = message;
    this.work.conversation.add({ role: 'assistant', id, text, toolCalls: [], cutOff });
    return true;
  }
}

/** The object in its shortest form, in which it also comes back from the transcript; or why it is none. */
function plainJson(text: string): { whole: string } | { why: string } {
  try {
    const value = record(JSON.parse(text));
    if (!isShallow(value)) return { why: 'They are nested too deep.' };
    return value ? { whole: JSON.stringify(value) } : { why: '' };
  } catch (error) {
    const [, reason, position] =
      /^(.*?)(?: in JSON)? at position (\d+)/.exec(messageOf(error)) ?? [];
    if (!reason) return { why: messageOf(error) };
    const at = Number(position);
    const near = text.slice(Math.max(0, at - NEAR_CHARS), at + NEAR_CHARS).toWellFormed();
    return { why: `${reason}, near ${near}` };
  }
}

/** Arguments that are no JSON would make the service refuse every later request. */
function toolRequest(
  { id, name, argumentsText }: ModelReply['toolCalls'][number],
  cutOff: boolean,
): ToolRequest {
  // A call without arguments may have none, unless it was cut off before they came.
  const read = plainJson(argumentsText.trim() || (cutOff ? '' : '{}'));
  if ('whole' in read) return { id, name, argumentsText: read.whole };
  const fault = cutOff
    ? 'Your reply reached its longest length before the call was whole. Do it in smaller pieces.'
    : `The arguments are no valid JSON object, so nothing of them is left. ${read.why}`.trim();
  return { id, name, argumentsText: '{}', fault };
}
