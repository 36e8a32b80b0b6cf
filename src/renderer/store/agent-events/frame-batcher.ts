const FRAME_MS = 16;

export interface FrameBatcher<Value> {
  /** Puts the value in the place of the key's earlier one, or what `merge` makes of the two. */
  enqueue(key: string, value: Value, merge?: (earlier: Value, later: Value) => Value): void;
  flushNow(): void;
  readonly size: number;
}

/** Gathers what comes in many pieces, and hands it on once a frame in the order of the keys. */
export function createFrameBatcher<Value>(onFlush: (values: Value[]) => void): FrameBatcher<Value> {
  const queued = new Map<string, Value>();
  let cancel: (() => void) | undefined;

  const flush = () => {
    cancel = undefined;
    if (queued.size === 0) return;
    const values = [...queued.values()];
    queued.clear();
    onFlush(values);
  };

  const schedule = (): (() => void) => {
    if (typeof requestAnimationFrame === 'function') {
      const frame = requestAnimationFrame(flush);
      return () => cancelAnimationFrame(frame);
    }
    const timer = setTimeout(flush, FRAME_MS);
    return () => clearTimeout(timer);
  };

  return {
    enqueue(key, value, merge) {
      const earlier = queued.get(key);
      queued.set(key, earlier !== undefined && merge ? merge(earlier, value) : value);
      cancel ??= schedule();
    },
    flushNow() {
      cancel?.();
      flush();
    },
    get size() {
      return queued.size;
    },
  };
}
