/**
 * Lets what concerns one id happen one after the other, in the order in which it was asked for.
 * Different ids do not wait for each other.
 */
export function createTurns() {
  const last = new Map<string, Promise<unknown>>();

  return <Result>(id: string, work: () => Promise<Result>): Promise<Result> => {
    const turn = (last.get(id) ?? Promise.resolve()).then(work);
    const settled = turn
      .catch(() => {})
      .then(() => {
        if (last.get(id) === settled) last.delete(id);
      });
    last.set(id, settled);
    return turn;
  };
}
