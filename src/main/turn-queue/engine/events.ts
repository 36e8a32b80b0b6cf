import {
  type RacpCursor,
  RacpError,
  type RacpEvent,
  type RacpEventKind,
  type RacpPayload,
} from '#shared/racp';

/** So many of a session's last events can be read again. */
const KEPT_EVENTS = 200;

type Listener = (event: RacpEvent) => void;

/** What happens in one session, for all who watch it, and once more for those who were away. */
export class EventStream {
  readonly #sessionId: string;
  readonly #epoch: string;
  readonly #listeners = new Set<Listener>();
  #events: RacpEvent[] = [];
  #sequence = 0;

  constructor(sessionId: string, epoch: string) {
    this.#sessionId = sessionId;
    this.#epoch = epoch;
  }

  /** Stands behind the last event. */
  get cursor(): RacpCursor {
    return { epoch: this.#epoch, sequence: this.#sequence };
  }

  publish<Kind extends RacpEventKind>(kind: Kind, payload: RacpPayload<Kind>): void {
    this.#sequence += 1;
    const event = {
      ...this.cursor,
      sessionId: this.#sessionId,
      kind,
      occurredAt: new Date().toISOString(),
      payload,
    } as RacpEvent;
    this.#events = [...this.#events.slice(1 - KEPT_EVENTS), event];
    for (const listener of this.#listeners) listener(event);
  }

  /** Calls the listener with what came after the cursor, then with all that comes. */
  subscribe(listener: Listener, after: RacpCursor = this.cursor): () => void {
    const missed = this.#sequence - after.sequence;
    if (after.epoch !== this.#epoch || missed < 0 || missed > this.#events.length) {
      throw new RacpError('CURSOR_EXPIRED', 'the events after the cursor are gone');
    }
    for (const event of this.#events.slice(this.#events.length - missed)) listener(event);
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }
}
