import type { Event, Refusable } from '../contract/events.ts';

/** The source of an event: subscribers get `event`, the owner calls `emit`. */
export class Emitter<Payload = void> {
  readonly #listeners = new Set<{ call: (payload: Payload) => void }>();

  readonly event: Event<Payload> = (listener) => {
    const entry = { call: listener };
    this.#listeners.add(entry);
    return () => this.#listeners.delete(entry);
  };

  get hasListeners(): boolean {
    return this.#listeners.size > 0;
  }

  /** A listener that throws does not keep the others from hearing. */
  emit(payload: Payload): void {
    for (const { call } of [...this.#listeners]) {
      try {
        call(payload);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }
}

/** Announces something that listeners can refuse. True when none did. */
export function emitRefusable<Payload extends Refusable>(
  emitter: Emitter<Payload>,
  payload: Omit<Payload, 'refuse'>,
): boolean {
  let refused = false;
  const refuse = () => {
    refused = true;
  };
  emitter.emit({ ...payload, refuse } as Payload);
  return !refused;
}
