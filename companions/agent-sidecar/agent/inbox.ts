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
  private readonly listeners = new Set<() => void>();

  get size(): number {
    return this.waiting.length;
  }

  add(message: SteeringMessage): void {
    this.waiting.push(message);
    for (const listener of [...this.listeners]) listener();
  }

  take(): SteeringMessage[] {
    const taken = this.waiting;
    this.waiting = [];
    return taken;
  }

  /** Answers the function that ends the listening. */
  onArrival(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}
