/** Nothing when it takes longer. */
export async function inTime<Result>(
  result: Promise<Result>,
  ms: number,
): Promise<Result | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<undefined>((resolve) => {
    timer = setTimeout(resolve, ms, undefined);
  });
  // Losing the race doesn't cancel `result`, it goes on unobserved; a rejection before the
  // deadline is passed on.
  return Promise.race([result, late]).finally(() => clearTimeout(timer));
}
