import { randomUUID } from 'node:crypto';
import type { HostedSearchRound, TokenUsage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import { ModelFailure, type Replay } from '#shared/model-requests';
import { type JsonRecord, record, trimmed } from '#shared/values';

export interface ReplyCall {
  /** Ours, unique in the session: services number their calls anew in every reply. */
  id: string;
  name: string;
  /** As the model wrote them, whole or not. */
  argumentsText: string;
}

export interface ModelReply {
  text: string;
  thinking: string;
  toolCalls: ReplyCall[];
  /** Parts that the model must see again, beside the text and the calls. */
  replay?: Replay;
  usage?: TokenUsage;
  /** The reply ended because it reached its longest length. */
  cutOff: boolean;
  /** The service wants to be asked again to go on with the same reply. */
  paused?: boolean;
  /** The service searched the web meanwhile, and counts all that it read there as part of the request. */
  searched?: boolean;
}

/** The next piece of a reply. */
export interface ReplyDelta {
  text?: string;
  thinking?: string;
  /** A call begins. */
  toolCall?: true;
  /** All steps of the service's own web search so far. */
  searches?: HostedSearchRound[];
}

/** Puts the events of a streamed reply together: one for each format. */
export abstract class ReplyReader {
  protected text = '';
  protected thinking = '';

  constructor(
    protected readonly onDelta: (delta: ReplyDelta) => void,
    /** The format, provider and model of the reply. */
    protected readonly replay: Omit<Replay, 'pieces'>,
  ) {}

  /** Fails when the event tells of a failure. */
  abstract add(event: JsonRecord): void;
  /** Nothing is missing any more but what the reply has cost. */
  abstract readonly isWhole: boolean;
  /** Nothing will follow. */
  abstract readonly isDone: boolean;
  /** Fails when the reply is not whole. */
  abstract finish(): ModelReply;

  /** The model says or thinks more. What does not go on from before begins a paragraph. */
  protected grow(kind: 'text' | 'thinking', piece: string, goesOn: boolean): void {
    if (!piece) return;
    const added = goesOn || this.isParted(kind, piece) ? piece : `\n\n${piece}`;
    this[kind] += added;
    this.onDelta({ [kind]: added });
  }

  /** Looking at the end of a growing text costs as much as the text is long: not for every piece. */
  private isParted(kind: 'text' | 'thinking', piece: string): boolean {
    const before = this[kind];
    return !before || before.endsWith('\n') || piece.startsWith('\n');
  }
}

export const newCallId = () => `call_${randomUUID().replaceAll('-', '')}`;

export const brokeOff = () =>
  new ModelFailure(ErrorCodes.STREAM_FAILED, 'The reply broke off', { retriable: true });

/** An error that came as a part of the reply, as the client would raise it. */
export function failureOf(error: unknown): Error {
  const { message, code, type } = record(error) ?? {};
  const text = trimmed(message) ?? trimmed(code) ?? 'The service gave up on the reply';
  return Object.assign(new Error(text), { code, type, error: { message: text } });
}

/** An answer that is not one. */
export const declined = () =>
  new ModelFailure(ErrorCodes.PROVIDER_ERROR, 'The model declined to answer', {
    retriable: false,
  });
