/** Everything that the page keeps of single sessions beside the store's state. */
export class SessionMaps {
  readonly #maps: Map<string, unknown>[] = [];

  add(map: Map<string, unknown>): void {
    this.#maps.push(map);
  }

  /** Removes a deleted session from every map. */
  forget(sessionId: string): void {
    for (const map of this.#maps) map.delete(sessionId);
  }
}

/** A map by session. It cannot be made without saying who forgets its entries. */
export class SessionMap<Value> extends Map<string, Value> {
  readonly #owner: SessionMaps;

  constructor(owner: SessionMaps) {
    super();
    this.#owner = owner;
    this.#owner.add(this);
  }
}
