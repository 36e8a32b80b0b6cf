import { randomUUID } from 'node:crypto';
import type { HostedSearchRound, TokenUsage } from '#shared/chat';
import { ErrorCodes } from '#shared/errors';
import { ModelFailure, type Replay } from '#shared/model-requests';
import type { JsonRecord } from '#shared/values';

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
  /** What the model must see again, beside the text and the calls. */
  replay?: Replay;
  usage?: TokenUsage;
  /** The reply ended because it reached its longest length. */
  cutOff: boolean;
  /** The service wants to be asked again to go on with the same reply. */
  paused?: boolean;
  /** The service searched the web meanwhile, and counts all that it read there as part of the request. */
  searched?: boolean;
}

/** What has come of a reply. */
export interface ReplyDelta {
  text?: string;
  thinking?: string;
  /** A call begins. */
  toolCall?: true;
  /** All steps of the service's own web search so far. */
  searches?: HostedSearchRound[];
}

/** Puts the events of a streamed reply together. */
export interface ReplyReader {
  /** Fails when the event tells of a failure. */
  add(event: JsonRecord): void;
  /** Nothing is missing any more but what the reply has cost. */
  readonly isWhole: boolean;
  /** Nothing will follow. */
  readonly isDone: boolean;
  /** Fails when the reply is not whole. */
  finish(): ModelReply;
}

/** What comes between two texts of one reply, so that each is a paragraph. */
export const gapBetween = (before: string, after: string) =>
  !before || before.endsWith('\n') || after.startsWith('\n') ? '' : '\n\n';

export const newCallId = () => `call_${randomUUID().replaceAll('-', '')}`;

export const brokeOff = () =>
  new ModelFailure(ErrorCodes.STREAM_FAILED, 'The reply broke off', { retriable: true });

/** An answer that is not one. */
export const declined = () =>
  new ModelFailure(ErrorCodes.PROVIDER_ERROR, 'The model declined to answer', {
    retriable: false,
  });
