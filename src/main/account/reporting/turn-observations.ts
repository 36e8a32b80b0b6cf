/*
 * Turns the events of one turn, told in order through `observe`, into finished spans. A start
 * opens a span that waits in a map, and the matching end takes it out, completes it and returns
 * it. Steps hang from the root or from the tool call that runs their agent, and most other spans
 * from the open step of their agent. The end of the main agent closes whatever is still open and
 * returns the root last. Open spans and the kept words take bytes through `reserve`, so the owner
 * has to call `dispose` to give back the rest.
 */
import type { AgentEvent, AgentEventEnvelope } from '#shared/chat';
import type { ReportingIdentity } from './reporting.ts';
import {
  eventSpan,
  META,
  msOf,
  nanos,
  OBSERVATION,
  patch,
  spanId,
  TRACE,
  type TraceSpan,
  values,
} from './span.ts';
import { ReportingCapacityError } from './span-queue.ts';

/**
 * Counts for tools, steps and begun messages apart: 128 tools and 128 steps may be open together,
 * and the next of either kind throws.
 */
const MAX_OPEN = 128;
/**
 * Where this limit is reached nothing fails: the oldest entry goes instead.
 */
const MAX_IDENTITIES = 1024;
/**
 * Holds for each part of a key, not for the whole key.
 */
const MAX_IDENTITY_LENGTH = 512;

/** An agent of a turn: the main one, or one that a tool call runs. */
type Agent = Pick<AgentEventEnvelope, 'parentToolCallId' | 'agentName'>;

interface Open extends Agent {
  span: TraceSpan;
  bytes: number;
}

/**
 * Without an id this is the key of the agent itself. JSON keeps the parts apart, so "a" with "bc"
 * never equals "ab" with "c".
 */
function keyOf({ parentToolCallId = '', agentName = '' }: Agent, id = ''): string {
  const parts = [parentToolCallId, agentName, id];
  if (parts.some((part) => part.length > MAX_IDENTITY_LENGTH)) {
    throw new ReportingCapacityError('Reporting identity limit');
  }
  return JSON.stringify(parts);
}

/** Forgets what it was told first, once it is full. */
function remember<Key, Value>(map: Map<Key, Value>, key: Key, value: Value): void {
  // A map lists its keys in the order they were first set, so the first key is the oldest. With
  // 1024 entries, a new one makes 1025 and the oldest is deleted.
  map.set(key, value);
  const [first] = map.keys();
  if (map.size > MAX_IDENTITIES && first !== undefined) map.delete(first);
}

const isSameAgent = (a: Agent, b: Agent) =>
  a.parentToolCallId === b.parentToolCallId && a.agentName === b.agentName;

export interface TurnObservationsOptions {
  traceId: string;
  start: number;
  /** Takes so many bytes, or gives them back. Fails when there are no more to be had. */
  reserve(delta: number): void;
}

/** Makes one turn's stream of events into a tree of spans, as the agent nested its work. */
export class TurnObservations {
  readonly #options: TurnObservationsOptions;
  /**
   * Chosen before any event, because children name it as their parent long before the root span is
   * made.
   */
  readonly #root = spanId();
  /**
   * By agent and tool call id.
   */
  readonly #tools = new Map<string, Open>();
  /**
   * By agent alone, so an agent has at most one open step.
   */
  readonly #steps = new Map<string, Open>();
  /** The span of each tool call, for what a subagent does in it. */
  readonly #toolSpans = new Map<string, string>();
  /**
   * When assistant messages began that have not ended yet. What is left at the end of the turn is
   * counted as unfinished.
   */
  readonly #messageStarts = new Map<string, number>();
  /**
   * The ids begin with `tool:`, `message:` or `retry:`, so that equal keys of different kinds
   * don't meet.
   */
  readonly #completed = new Map<string, true>();
  /**
   * The earliest time known. An event may bear a time before the one at which the turn was bound.
   */
  #start: number;
  /**
   * Runs through all agents of the turn, so a subagent's step can be number 2 between steps 1 and
   * 3 of the main one.
   */
  #stepCount = 0;
  #input: string | undefined;
  #output: string | undefined;
  /**
   * Bytes taken and not given back: those of the open spans, the input and the output.
   */
  #retained = 0;
  /**
   * A later good answer does not set this back to `ended`.
   */
  #outcome: 'ended' | 'aborted' | 'error' = 'ended';

  constructor(options: TurnObservationsOptions) {
    this.#options = options;
    this.#start = options.start;
  }

  /** The spans that an event brings to their end. */
  observe(envelope: AgentEventEnvelope, identity: ReportingIdentity): TraceSpan[] {
    const { event } = envelope;
    if (event.type === 'message_end' && event.precedingAssistant) {
      // The assistant message goes first, as a message of its own. `rest` no longer has
      // `precedingAssistant`, so the second pass goes no deeper.
      const { precedingAssistant: message, ...rest } = event;
      return [{ type: 'message_end' as const, message }, rest].flatMap((part) =>
        this.observe({ ...envelope, event: part }, identity),
      );
    }
    this.#start = Math.min(this.#start, envelope.ts);
    return this.#spansOf(envelope, identity);
  }

  /**
   * Gives back all bytes in one go. A second call gives back nothing, since `#retained` is zero by
   * then.
   */
  dispose(): void {
    this.#reserve(-this.#retained);
    for (const kept of [this.#tools, this.#steps, this.#toolSpans]) kept.clear();
    this.#messageStarts.clear();
    this.#completed.clear();
    this.#input = undefined;
    this.#output = undefined;
  }

  #reserve(delta: number): void {
    // This may throw, so it comes before the count. Otherwise `dispose` would give back bytes that
    // were never taken.
    this.#options.reserve(delta);
    this.#retained += delta;
  }

  #spansOf(envelope: AgentEventEnvelope, identity: ReportingIdentity): TraceSpan[] {
    const { event } = envelope;
    // Looks the parent up at the moment of the call, so it matters whether a step is closed before
    // or after.
    const make = (changes: Record<string, unknown> = {}, name?: string) => {
      const parentSpanId = this.#parentOf(envelope);
      const span = eventSpan(envelope, { traceId: this.#options.traceId, parentSpanId, identity });
      span.name = name ?? span.name;
      patch(span, changes);
      return span;
    };
    switch (event.type) {
      case 'status': {
        const { activity } = event.status;
        if (activity?.phase !== 'retrying') return [];
        // The same retry can be told in several statuses. Attempt 2 told three times gives one
        // span, and attempt 3 another.
        const id = `retry:${keyOf(envelope, `${activity.since}:${activity.attempt}`)}`;
        if (!this.#complete(id)) return [];
        return [make({ [`${OBSERVATION}level`]: 'WARNING' }, 'Model retry')];
      }
      case 'turn_start':
        return this.#openStep(envelope, make);
      case 'turn_end': {
        // Made while the step is still open, so that it hangs from that step.
        const usage = event.subagentUsage ? [make({}, 'Subagent usage')] : [];
        return [...usage, ...this.#closeStep(keyOf(envelope), envelope.ts, false)];
      }
      case 'message_start':
        if (event.message.role === 'assistant') {
          const key = keyOf(envelope, event.message.id);
          // A repeated start keeps the first time, and needs no room.
          if (this.#messageStarts.has(key)) return [];
          this.#assertRoom(this.#messageStarts, 'message');
          this.#messageStarts.set(key, envelope.ts);
        }
        return [];
      case 'message_end':
        return this.#endMessage(envelope, event, make);
      case 'tool_start': {
        const key = keyOf(envelope, event.toolCallId);
        // A start that is repeated, or comes after its own end, would open a span that no tool end
        // closes.
        if (this.#tools.has(key) || this.#completed.has(`tool:${key}`)) return [];
        this.#assertRoom(this.#tools, 'tool');
        const span = make({ [`${OBSERVATION}type`]: 'tool' }, event.toolName);
        this.#keepOpen(this.#tools, key, span, envelope);
        // Stays after the tool has ended, so late events of a subagent still find their parent.
        // The bare id is the key because those events bring only `parentToolCallId`.
        remember(this.#toolSpans, event.toolCallId, span.spanId);
        return [];
      }
      case 'tool_end':
        return this.#endTool(envelope, event, make);
      case 'agent_end':
        return this.#endAgent(envelope, make);
      case 'error': {
        const failure = make({ [`${OBSERVATION}level`]: 'ERROR' });
        // Set before `#endAgent`, which writes the outcome into the tools left open and the root.
        // A subagent's error leaves the turn's outcome alone.
        if (!envelope.parentToolCallId) {
          this.#outcome = /ABORT|CANCEL/i.test(event.error.code) ? 'aborted' : 'error';
        }
        // A turn that fails has no other end.
        return [failure, ...this.#endAgent(envelope, make)];
      }
      case 'message_update':
      case 'tool_update':
      case 'agent_start':
      case 'user_message_persisted':
        return [];
      default:
        return [make()];
    }
  }

  /** False for what has been reported already. */
  #complete(id: string): boolean {
    if (this.#completed.has(id)) return false;
    remember(this.#completed, id, true);
    return true;
  }

  #assertRoom(open: ReadonlyMap<string, unknown>, what: string): void {
    if (open.size >= MAX_OPEN) throw new ReportingCapacityError(`Reporting open ${what} limit`);
  }

  /**
   * The size is noted as it was reserved, so `#take` gives back exactly that, however the span
   * changes. When there is no room, this throws before anything is kept.
   */
  #keepOpen(open: Map<string, Open>, key: string, span: TraceSpan, agent: Agent): void {
    const bytes = Buffer.byteLength(JSON.stringify(span));
    this.#reserve(bytes);
    const { parentToolCallId, agentName } = agent;
    open.set(key, { span, bytes, parentToolCallId, agentName });
  }

  #take(open: Map<string, Open>, key: string, end: number): TraceSpan | undefined {
    const found = open.get(key);
    if (!found) return undefined;
    open.delete(key);
    this.#reserve(-found.bytes);
    const { span } = found;
    // A span never ends before it starts: with a start at 2000 and an end at 1500, both are 2000.
    span.endTimeUnixNano = nanos(Math.max(end, msOf(span.startTimeUnixNano)));
    return span;
  }

  /** The tool call that runs the agent, or the whole turn. */
  #ownerOf({ parentToolCallId }: Agent): string {
    // A tool call that is not known, or no longer, leaves the root as the parent.
    return (parentToolCallId && this.#toolSpans.get(parentToolCallId)) || this.#root;
  }

  #parentOf(envelope: AgentEventEnvelope): string {
    const { event } = envelope;
    const owner = this.#ownerOf(envelope);
    // The agent's earlier step may still be open at this point, and must not become the parent of
    // the next one.
    if (event.type === 'turn_start') return owner;
    if (event.type === 'message_end' && event.message.role === 'user') return owner;
    // A question about a tool call hangs from that tool while it is open, and otherwise from the
    // step.
    const asking =
      event.type === 'asktool_request' || event.type === 'tool_permission_request'
        ? this.#tools.get(keyOf(envelope, event.request.toolCallId))
        : undefined;
    return (asking ?? this.#steps.get(keyOf(envelope)))?.span.spanId ?? owner;
  }

  #openStep(envelope: AgentEventEnvelope, make: Make): TraceSpan[] {
    const key = keyOf(envelope);
    // A step that replaces an open one of the same agent needs no further place.
    if (!this.#steps.has(key)) this.#assertRoom(this.#steps, 'step');
    const span = make({ [`${OBSERVATION}type`]: 'span' }, `Execution step ${this.#stepCount + 1}`);
    // An open step here has had no `turn_end`, so it is reported as incomplete. The number goes up
    // only once the new step is kept, so a refused one leaves no gap.
    const earlier = this.#closeStep(key, envelope.ts, true);
    this.#keepOpen(this.#steps, key, span, envelope);
    this.#stepCount += 1;
    return earlier;
  }

  #closeStep(key: string, end: number, isIncomplete: boolean): TraceSpan[] {
    const span = this.#take(this.#steps, key, end);
    if (!span) return [];
    patch(span, {
      [`${META}incomplete`]: isIncomplete,
      [`${OBSERVATION}level`]: isIncomplete ? 'WARNING' : 'DEFAULT',
    });
    return [span];
  }

  #endMessage(
    envelope: AgentEventEnvelope,
    { message }: Extract<AgentEvent, { type: 'message_end' }>,
    make: Make,
  ): TraceSpan[] {
    const { id, role, status } = message;
    if (role === 'tool') return [];
    const key = keyOf(envelope, id);
    // Messages without an id can't be told apart, so none of them counts as a repeat.
    if (id && this.#completed.has(`message:${key}`)) return [];
    const isReply = role === 'assistant';
    const names: Record<string, string> = { assistant: 'Assistant message', user: 'User input' };
    const levels: Record<string, string> = { error: 'ERROR', aborted: 'WARNING' };
    const span = make(
      {
        [`${OBSERVATION}type`]: isReply ? 'span' : 'event',
        [`${OBSERVATION}level`]: levels[status ?? ''] ?? 'DEFAULT',
      },
      names[role] ?? 'System message',
    );
    // Without a known start the span begins and ends at the same moment. A start at 5000 with an
    // end at 4000 becomes 4000.
    const start = Math.min(this.#messageStarts.get(key) ?? envelope.ts, envelope.ts);
    span.startTimeUnixNano = nanos(start);
    this.#messageStarts.delete(key);
    if (id) this.#complete(`message:${key}`);
    if (!envelope.parentToolCallId) this.#keepWords(span, role, status);
    return [span];
  }

  /** Keeps the first question and the last answer, which stand for the whole turn. */
  #keepWords(span: TraceSpan, role: string, status: string | undefined): void {
    const { [`${OBSERVATION}input`]: input, [`${OBSERVATION}output`]: output } = values(span);
    const sizeOf = (text = '') => Buffer.byteLength(text);
    if (role === 'user' && this.#input === undefined) {
      this.#reserve(sizeOf(input));
      this.#input = input;
    }
    if (role !== 'assistant') return;
    // Only the difference is reserved: 500 bytes after an answer of 300 take 200 more, and 100
    // bytes after it give 200 back.
    this.#reserve(sizeOf(output) - sizeOf(this.#output));
    this.#output = output;
    if (status === 'aborted' || status === 'error') this.#outcome = status;
  }

  #endTool(
    envelope: AgentEventEnvelope,
    { toolCallId, isError }: Extract<AgentEvent, { type: 'tool_end' }>,
    make: Make,
  ): TraceSpan[] {
    const key = keyOf(envelope, toolCallId);
    if (this.#completed.has(`tool:${key}`)) return [];
    // Made in any case, since it captures the result. If the tool's start is known, its open span
    // takes over these values and this one is discarded. If not, this one stands for the tool,
    // marked with `missingStart`.
    const end = make({}, 'Tool result');
    const told = values(end);
    const started = this.#take(this.#tools, key, envelope.ts);
    const span = started ?? end;
    patch(span, {
      [`${OBSERVATION}output`]: told[`${OBSERVATION}output`],
      [`${META}result`]: told[`${META}event`],
      [`${META}resultTruncated`]: told[`${META}resultTruncated`],
      [`${META}captureReason`]: told[`${META}captureReason`],
      [`${OBSERVATION}type`]: 'tool',
      [`${META}missingStart`]: !started,
      [`${META}completionStatus`]: isError ? 'error' : 'success',
      [`${OBSERVATION}level`]: isError ? 'ERROR' : 'DEFAULT',
    });
    this.#complete(`tool:${key}`);
    return [span];
  }

  /** With an agent end the tools and steps that it has left open, and with the main one the turn. */
  #endAgent(envelope: AgentEventEnvelope, make: Make): TraceSpan[] {
    const isMain = !envelope.parentToolCallId;
    // The main agent's end takes the open work of every agent, a subagent's end only its own. The
    // keys are gathered first, because closing deletes from the map.
    const own = (open: Map<string, Open>) =>
      [...open].flatMap(([key, one]) => (isMain || isSameAgent(one, envelope) ? key : []));
    const root = isMain ? make({}, 'Wexa-Desktop agent execution') : undefined;
    const tools = own(this.#tools).flatMap((key) => {
      const span = this.#take(this.#tools, key, envelope.ts);
      if (!span) return [];
      const reason = 'agent_end_without_tool_end';
      patch(span, {
        [`${META}incomplete`]: true,
        [`${META}endReason`]: reason,
        [`${META}completionStatus`]: 'unknown',
        [`${OBSERVATION}output`]: {
          capture: 'missing_completion',
          reason,
          turnOutcome: this.#outcome,
        },
        [`${OBSERVATION}level`]: 'WARNING',
      });
      this.#complete(`tool:${key}`);
      return [span];
    });
    const steps = own(this.#steps).flatMap((key) => this.#closeStep(key, envelope.ts, true));
    if (!root) return [...tools, ...steps];
    // Made like any other span, the root has a parent and an id of its own. It loses the one, and
    // gets the id that its children already name.
    delete root.parentSpanId;
    root.spanId = this.#root;
    root.startTimeUnixNano = nanos(this.#start);
    patch(root, {
      [`${OBSERVATION}type`]: 'agent',
      [`${OBSERVATION}input`]: this.#input,
      [`${TRACE}input`]: this.#input,
      [`${OBSERVATION}output`]: this.#output,
      [`${TRACE}output`]: this.#output,
      [`${META}outcome`]: this.#outcome,
      [`${META}unfinishedMessages`]: this.#messageStarts.size,
    });
    return [...tools, ...steps, root];
  }
}

type Make = (changes?: Record<string, unknown>, name?: string) => TraceSpan;
