import { randomUUID } from 'node:crypto';
import type {
  AgentEvent,
  AgentEventEnvelope,
  HostedSearchRound,
  TranscriptMessage,
} from '#shared/chat';
import type { LaunchProvider } from '#shared/sidecar';
import type { Connection } from '../protocol/connection.ts';

/** The session and turn that events belong to. */
export interface EventOrigin {
  sessionId: string;
  turnId?: string;
  /** Of a subagent: the call that runs it, and its name. */
  parentToolCallId?: string;
  agentName?: string;
}

/** Pieces of a reply that have not been sent yet. */
interface PendingDelta {
  message: TranscriptMessage;
  text: string;
  thinking: string;
  reset: boolean;
}

/**
 * Sends the events of one agent in their order. The pieces of a reply that arrive together travel
 * together, and wait while the desktop is behind with its reading.
 */
export class AgentEvents {
  private pending?: PendingDelta;

  constructor(
    readonly origin: EventOrigin,
    private readonly connection: Pick<Connection, 'notify' | 'whenTaken'>,
  ) {}

  /** The events of a subagent that works for a call of this agent. */
  forSubagent(parentToolCallId: string, agentName: string): AgentEvents {
    return new AgentEvents({ ...this.origin, parentToolCallId, agentName }, this.connection);
  }

  emit(event: AgentEvent): void {
    this.flush();
    this.send(event);
  }

  delta(message: TranscriptMessage, piece: { text?: string; thinking?: string }): void {
    const pending = this.queue(message);
    pending.text += piece.text ?? '';
    pending.thinking += piece.thinking ?? '';
  }

  /** Takes back all that was sent of the message. */
  reset(message: TranscriptMessage): void {
    Object.assign(this.queue(message), { text: '', thinking: '', reset: true });
  }

  private queue(message: TranscriptMessage): PendingDelta {
    if (!this.pending) {
      this.pending = { message, text: '', thinking: '', reset: false };
      this.connection.whenTaken(() => this.flush());
    }
    this.pending.message = message;
    return this.pending;
  }

  private flush(): void {
    const { pending } = this;
    if (!pending) return;
    this.pending = undefined;
    const { message, text, thinking, reset } = pending;
    this.send({
      type: 'message_update',
      message,
      stream: 'delta',
      ...(text ? { deltaText: text } : {}),
      ...(thinking ? { deltaThinking: thinking } : {}),
      ...(reset ? { resetText: true, resetThinking: true } : {}),
    });
  }

  private send(event: AgentEvent): void {
    const envelope: AgentEventEnvelope = { ...this.origin, ts: Date.now(), event };
    this.connection.notify('agent.event', envelope);
  }
}

/** The facts about a reply that its end brings. */
type ReplyEnd = Partial<Pick<TranscriptMessage, 'usage' | 'error' | 'replay'>>;

/** A reply of the model on its way into the transcript. */
export class ReplyMessage {
  private head: TranscriptMessage;
  private firstSeen?: number;
  content = '';
  thinking = '';

  constructor(
    private readonly events: AgentEvents,
    { id, modelId }: Pick<LaunchProvider, 'id' | 'modelId'>,
  ) {
    const { parentToolCallId, agentName } = events.origin;
    this.head = {
      id: randomUUID(),
      role: 'assistant',
      content: '',
      createdAt: '',
      status: 'streaming',
      providerId: id,
      modelId,
      ...(parentToolCallId ? { parentToolCallId, agentName } : {}),
    };
  }

  get id(): string {
    return this.head.id;
  }

  private show(): void {
    if (this.firstSeen) return;
    this.firstSeen = Date.now();
    this.head.createdAt = new Date(this.firstSeen).toISOString();
    this.events.emit({ type: 'message_start', message: this.head });
  }

  /** Shows how far the service is with its own search of the web. */
  search(rounds: HostedSearchRound[]): void {
    this.show();
    this.head = { ...this.head, hostedSearch: { rounds } };
    this.events.delta(this.head, {});
  }

  add(piece: { text?: string; thinking?: string }): void {
    this.show();
    this.content += piece.text ?? '';
    this.thinking += piece.thinking ?? '';
    this.events.delta(this.head, piece);
  }

  /** The reply starts over. */
  reset(): void {
    if (!this.content && !this.thinking && !this.head.hostedSearch) return;
    this.content = '';
    this.thinking = '';
    if (this.head.hostedSearch) this.head = { ...this.head, hostedSearch: { rounds: [] } };
    this.events.reset(this.head);
  }

  /** The row as it stands; once with its final status it is the transcript's. */
  row(status: TranscriptMessage['status'], more?: ReplyEnd): TranscriptMessage {
    return {
      ...this.head,
      createdAt: this.head.createdAt || new Date().toISOString(),
      status,
      content: this.content,
      ...(this.thinking ? { thinking: this.thinking } : {}),
      ...(this.firstSeen ? { responseDurationMs: Math.max(1, Date.now() - this.firstSeen) } : {}),
      ...more,
    };
  }

  /** Ends the row; a reply that was never seen and says nothing leaves none behind. */
  end(status: 'complete' | 'aborted' | 'error', more?: ReplyEnd): void {
    if (status === 'aborted' && !this.firstSeen) return;
    this.events.emit({ type: 'message_end', message: this.row(status, more) });
  }
}
