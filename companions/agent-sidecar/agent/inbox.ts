import type { TranscriptMessage } from '#shared/chat';
import type { ModelImage } from '#shared/model-requests';
import type { Conversation } from '../context/conversation.ts';
import type { AgentEvents, ReplyMessage } from './events.ts';

/** A message that the user put into a running turn. */
export interface SteeringMessage {
  message: TranscriptMessage;
  /** The text for the model, which names the attached files. */
  content: string;
  images: ModelImage[];
}

/** The user's messages to the working agent, until it reads them. */
export class Inbox {
  private waiting: SteeringMessage[] = [];
  private arrival = new AbortController();

  get size(): number {
    return this.waiting.length;
  }

  /** Aborted as soon as a message waits. */
  get arrived(): AbortSignal {
    return this.arrival.signal;
  }

  add(message: SteeringMessage): void {
    this.waiting.push(message);
    this.arrival.abort();
  }

  take(): SteeringMessage[] {
    const taken = this.waiting;
    if (taken.length > 0) {
      this.waiting = [];
      this.arrival = new AbortController();
    }
    return taken;
  }
}

/**
 * Puts what the user said meanwhile into the context and the transcript. `cut` is the reply that
 * it interrupted.
 */
export function hearUser(
  inbox: Inbox,
  conversation: Conversation | undefined,
  events: AgentEvents,
  cut?: ReplyMessage,
): void {
  let precedingAssistant = cut?.row('complete');
  for (const { message, content, images } of inbox.take()) {
    conversation?.hear({ role: 'user', id: message.id, text: content, images });
    events.emit({
      type: 'message_end',
      message,
      ...(precedingAssistant ? { precedingAssistant } : {}),
    });
    precedingAssistant = undefined;
  }
}
