/** A wait that begins anew each time it is started, and can be called off. */
export class Delay {
  readonly #ms: number;
  readonly #action: () => void;
  #timer: NodeJS.Timeout | undefined;

  constructor(ms: number, action: () => void) {
    this.#ms = ms;
    this.#action = action;
  }

  start(): void {
    this.stop();
    this.#timer = setTimeout(this.#action, this.#ms);
  }

  stop(): void {
    clearTimeout(this.#timer);
  }
}
