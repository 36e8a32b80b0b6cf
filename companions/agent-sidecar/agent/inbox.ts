import type { TranscriptMessage } from '#shared/chat';
import type { ContextImage } from '../context/conversation.ts';

/** A message that the user put into a running turn. */
export interface SteeringMessage {
  message: TranscriptMessage;
  /** The text for the model, which names the attached files. */
  content: string;
  images: ContextImage[];
}

/** What the user says while the agent works, until the agent reads it. */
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
