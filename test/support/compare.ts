const ROUNDS = 15;

const median = (values: number[]) =>
  [...values].sort((left, right) => left - right)[Math.floor(values.length / 2)] ?? Number.NaN;

/**
 * Times several ways to do the same, in turns, and prints how fast each is beside the first. The
 * turns keep a busy machine from deciding the outcome. A way that answers a number has taken its
 * own time, in milliseconds.
 */
export async function compare(
  work: string,
  ways: Record<string, () => unknown>,
  rounds = ROUNDS,
): Promise<void> {
  const times = new Map<string, number[]>(Object.keys(ways).map((name) => [name, []]));
  for (let round = 0; round < rounds; round += 1) {
    for (const [name, run] of Object.entries(ways)) {
      const started = performance.now();
      const own = await run();
      const taken = performance.now() - started;
      times.get(name)?.push(typeof own === 'number' ? own : taken);
    }
  }
  const [baseline = Number.NaN] = [...times.values()].map(median);
  console.log(`${work}, median of ${rounds} rounds:`);
  for (const [name, taken] of times) {
    const time = median(taken);
    const speed = (baseline / time).toFixed(2);
    console.log(`  ${name}: ${time.toFixed(2)} ms, ${speed} times the speed of the first`);
  }
}
