import { appendFileSync, existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname } from 'node:path';

/** A log file is put aside once it has this size. */
const MAX_FILE_BYTES = 5 * 1024 * 1024;
/** Number of older files beside the current one. */
const KEEP_ROTATED = 2;

function sizeOf(file: string): number {
  return statSync(file, { throwIfNoEntry: false })?.size ?? 0;
}

/**
 * A log file that keeps its size within bounds: "runtime.log", with the older "runtime.1.log" and
 * "runtime.2.log". Its owner is the only one who writes it.
 */
export class RotatingFile {
  /** Nothing until the first write looks at the disk. */
  #size: number | undefined;

  /** `path` without the ending ".log". */
  constructor(private readonly path: string) {}

  /** On disk when this returns. Fails as the file system does. */
  append(line: string): void {
    const file = `${this.path}.log`;
    mkdirSync(dirname(file), { recursive: true });
    this.#size ??= sizeOf(file);
    if (this.#size >= MAX_FILE_BYTES) {
      try {
        this.#rotate();
        this.#size = sizeOf(file);
      } catch {
        // Goes on in the current file; the next line tries again.
      }
    }
    appendFileSync(file, line);
    this.#size += Buffer.byteLength(line);
  }

  /**
   * The current file steps aside first: while something holds it, no older one is given up. Should
   * a later step fail, the next call takes up from there.
   */
  #rotate(): void {
    const numbered = (number: number) => `${this.path}.${number}.log`;
    const aside = numbered(0);
    if (!existsSync(aside)) renameSync(`${this.path}.log`, aside);
    for (let number = KEEP_ROTATED; number > 0; number -= 1) {
      const newer = numbered(number - 1);
      if (existsSync(newer)) renameSync(newer, numbered(number));
    }
  }
}
