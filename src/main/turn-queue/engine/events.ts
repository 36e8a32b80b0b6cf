import {
  isDurableEventKind,
  type RacpCursor,
  RacpError,
  type RacpEvent,
  type RacpEventKind,
  type RacpEventSource,
  type RacpPayload,
} from '#shared/racp';

/** Number of the last durable events that can be read again. */
const KEPT_EVENTS = 200;

type Listener = (event: RacpEvent) => void;

/**
 * The events of one session, or those for all when no id is given. Durable ones can be read again
 * by clients that were away.
 */
export class EventStream {
  readonly #epoch: string;
  readonly #sessionId: string | undefined;
  readonly #listeners = new Set<Listener>();
  #events: RacpEvent[] = [];
  #sequence = 0;
  /** Of the events that are not counted. */
  #passing = 0;

  constructor(epoch: string, sessionId?: string) {
    this.#epoch = epoch;
    this.#sessionId = sessionId;
  }

  /** Stands behind the last durable event. */
  get cursor(): RacpCursor {
    return { epoch: this.#epoch, sequence: this.#sequence };
  }

  publish<Kind extends RacpEventKind>(
    kind: Kind,
    payload: RacpPayload<Kind>,
    source: RacpEventSource = {},
  ): void {
    const isDurable = isDurableEventKind(kind);
    if (isDurable) this.#sequence += 1;
    else this.#passing += 1;
    const revision = this.#sequence;
    const event = {
      ...source,
      eventId: [this.#epoch, revision, ...(isDurable ? [] : [this.#passing])].join(':'),
      ...(this.#sessionId === undefined
        ? { scope: 'host' }
        : { scope: 'session', sessionId: this.#sessionId }),
      epoch: this.#epoch,
      ...(isDurable ? { sequence: revision } : { afterSequence: revision }),
      revision,
      kind,
      occurredAt: new Date().toISOString(),
      payload,
    } as RacpEvent;
    if (isDurable) this.#events = [...this.#events.slice(1 - KEPT_EVENTS), event];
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
