/** One limit of time. A later one takes the place of the former. */
export class Deadline {
  #timer: NodeJS.Timeout | undefined;
  readonly #onLate: () => void;

  constructor(onLate: () => void) {
    this.#onLate = onLate;
  }

  set(ms: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(this.#onLate, ms).unref();
  }

  clear(): void {
    clearTimeout(this.#timer);
  }
}
