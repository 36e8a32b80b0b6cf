import type { TraceSpan } from './span.ts';

/** Something takes more room than a report may. */
export class ReportingCapacityError extends Error {}

const MAX_BYTES = 8 * 1024 * 1024;
const MAX_SPAN_BYTES = 512 * 1024;
const MAX_SPANS = 1000;
const BATCH = { spans: 50, bytes: 1024 * 1024 };

/** The spans that are still to be sent. They share their room with what is still being gathered. */
export class SpanQueue {
  #waiting: { span: TraceSpan; bytes: number }[] = [];
  #waitingBytes = 0;
  #gatheredBytes = 0;

  get length(): number {
    return this.#waiting.length;
  }

  /** Takes room for what is being gathered, or gives it back. Fails when there is none left. */
  reserve(delta: number): void {
    if (delta > 0 && !this.#hasRoom(delta)) {
      throw new ReportingCapacityError('Reporting retention limit');
    }
    this.#gatheredBytes += delta;
  }

  /** False for a span that there is no room for. */
  add(span: TraceSpan): boolean {
    const bytes = Buffer.byteLength(JSON.stringify(span));
    const fits = bytes <= MAX_SPAN_BYTES && this.#waiting.length < MAX_SPANS;
    if (!fits || !this.#hasRoom(bytes)) return false;
    this.#waiting.push({ span, bytes });
    this.#waitingBytes += bytes;
    return true;
  }

  /** The oldest spans, as many as one request may bring. */
  batch(): TraceSpan[] {
    let size = 0;
    const batch = this.#waiting.slice(0, BATCH.spans).filter(({ bytes }) => {
      size += bytes;
      return size <= BATCH.bytes;
    });
    return batch.map(({ span }) => span);
  }

  /** Forgets the oldest spans. */
  forget(count: number): void {
    for (const { bytes } of this.#waiting.splice(0, count)) this.#waitingBytes -= bytes;
  }

  #hasRoom(bytes: number): boolean {
    return this.#waitingBytes + this.#gatheredBytes + bytes <= MAX_BYTES;
  }
}
