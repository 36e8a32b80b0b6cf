/** A time limit of which there is one at a time: setting it anew replaces the former. */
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
