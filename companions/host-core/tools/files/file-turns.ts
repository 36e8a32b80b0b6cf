/** Lets the work on one file happen in turns, so that calls made at the same time can't mix. */
export class FileTurns {
  readonly #last = new Map<string, Promise<unknown>>();

  async take<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
    const before = this.#last.get(path);
    const turn = (before ?? Promise.resolve()).then(work, work);
    this.#last.set(path, turn);
    try {
      return await turn;
    } finally {
      if (this.#last.get(path) === turn) this.#last.delete(path);
    }
  }
}
