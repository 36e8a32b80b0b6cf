import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';
import { cutText } from '#shared/values';

const HEAD_CHARS = 6_000;
const TAIL_CHARS = 12_000;

/**
 * The text as a terminal shows it: without colours, and of a line drawn anew only the last state.
 */
function asShown(text: string): string {
  return stripVTControlCharacters(text)
    .split('\n')
    .map((line) => {
      const drawn = line.endsWith('\r') ? line.slice(0, -1) : line;
      return drawn.slice(drawn.lastIndexOf('\r') + 1);
    })
    .join('\n');
}

/**
 * Collects what a command puts out. Of a long output the beginning and the end are kept. `conceal`
 * takes out what nobody may read.
 */
export class CommandOutput {
  readonly #conceal: (text: string) => string;
  readonly #decoder = new StringDecoder('utf8');
  #head = '';
  #tail = '';
  #dropped = 0;

  constructor(conceal: (text: string) => string) {
    this.#conceal = conceal;
  }

  add(chunk: Buffer): void {
    const text = this.#decoder.write(chunk);
    const start = this.#tail ? '' : cutText(text, HEAD_CHARS - this.#head.length);
    this.#head += start;
    this.#tail += text.slice(start.length);
    // Cut now and then only, so that many small chunks don't copy the tail each time.
    if (this.#tail.length > 2 * TAIL_CHARS) this.#cut();
  }

  get isTruncated(): boolean {
    return this.#dropped + this.#tail.length > TAIL_CHARS;
  }

  /** The output so far, with a note in the place of what was left out. */
  toString(): string {
    this.#cut();
    const gap = this.#dropped
      ? `\n[${this.#dropped} characters left out. To search them, run it again with its output in a file.]\n`
      : '';
    return this.#conceal(asShown(this.#head + gap + this.#tail));
  }

  /** The newest lines, for somebody who looks on. */
  latest(chars: number): string {
    const text = this.#tail.length >= chars ? this.#tail : this.#head + this.#tail;
    return cutText(this.#conceal(asShown(text)), chars, 'end');
  }

  #cut() {
    const kept = cutText(this.#tail, TAIL_CHARS, 'end');
    this.#dropped += this.#tail.length - kept.length;
    this.#tail = kept;
  }
}
