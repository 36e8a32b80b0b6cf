interface Waiting {
  id: string;
  /** Set on turns that were moved to the front, in the order of the moves. */
  priority?: number | undefined;
}

/** The waiting turns of a session, in the order of delivery: those that were moved to the front first. */
export class WaitingTurns<Turn extends Waiting> {
  #turns: Turn[] = [];

  get all(): readonly Turn[] {
    return this.#turns;
  }

  get length(): number {
    return this.#turns.length;
  }

  /** The priority of a turn that is moved to the front now. */
  get nextPriority(): number {
    return (this.#turns.findLast(({ priority }) => priority !== undefined)?.priority ?? 0) + 1;
  }

  find(id: string): Turn | undefined {
    return this.#turns.find((turn) => turn.id === id);
  }

  /** Puts the turns of an earlier run before all others. */
  restore(turns: readonly Turn[]): void {
    this.#turns.unshift(...turns);
  }

  append(turn: Turn): void {
    this.#turns.push(turn);
  }

  /** Puts a turn before the plain ones, but behind those that were moved to the front before it. */
  insert(turn: Turn): void {
    const rank = ({ priority = Number.MAX_VALUE }: Turn) => priority;
    const behind = this.#turns.findIndex((queued) => rank(queued) >= rank(turn));
    this.#turns.splice(behind < 0 ? this.#turns.length : behind, 0, turn);
  }

  remove(turn: Turn): void {
    this.#turns = this.#turns.filter((queued) => queued !== turn);
  }

  /** The turn with which a plain one can change places. Those at the front stay where they are. */
  neighbourOf(turn: Turn, direction: 'up' | 'down'): Turn | undefined {
    const neighbour = this.#turns[this.#turns.indexOf(turn) + (direction === 'up' ? -1 : 1)];
    const areBothPlain = turn.priority === undefined && neighbour?.priority === undefined;
    return areBothPlain ? neighbour : undefined;
  }

  swap(one: Turn, other: Turn): void {
    this.#turns = this.#turns.map((turn) => {
      if (turn === one) return other;
      return turn === other ? one : turn;
    });
  }
}
