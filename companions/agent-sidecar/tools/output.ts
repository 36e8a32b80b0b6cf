import { type JsonRecord, record } from '#shared/values';

/** Hands what a running tool has put out so far to the call that waits for it. */
export class ToolOutput {
  private readonly listeners = new Map<unknown, (details: JsonRecord) => void>();

  /** Answers the function that ends the listening. */
  listen(toolCallId: string, listener: (details: JsonRecord) => void): () => void {
    this.listeners.set(toolCallId, listener);
    return () => this.listeners.delete(toolCallId);
  }

  notified({ toolCallId, details }: JsonRecord): void {
    const shown = record(details);
    if (shown) this.listeners.get(toolCallId)?.(shown);
  }
}
