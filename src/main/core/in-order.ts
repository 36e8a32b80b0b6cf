/** Runs the work for one key piece after piece, in the order of the calls; other keys don't wait. */
export type InOrder<Key> = <Result>(key: Key, work: () => Promise<Result>) => Promise<Result>;

export function createInOrder<Key>(): InOrder<Key> {
  const last = new Map<Key, Promise<unknown>>();
  return (key, work) => {
    const result = (last.get(key) ?? Promise.resolve()).then(work);
    const end: Promise<unknown> = result
      .catch(() => {})
      .then(() => {
        if (last.get(key) === end) last.delete(key);
      });
    last.set(key, end);
    return result;
  };
}
