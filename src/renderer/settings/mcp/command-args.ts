/**
 * The arguments of a line as READMEs print them. A quotation holds all up to its next quote, and
 * belongs to what it touches. There is no other sign with a meaning.
 */
export function splitCommandArgs(line: string): string[] {
  const pieces = line.match(/(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])+/g) ?? [];
  return pieces
    .map((piece) =>
      piece.replace(/"([^"]*)(?:"|$)|'([^']*)(?:'|$)/g, (_, double, single) => double ?? single),
    )
    .filter(Boolean);
}

/** The line that is split into these arguments again. */
export const joinCommandArgs = (args: readonly string[]): string =>
  args
    .map((arg) => {
      if (!/[\s"']/.test(arg)) return arg;
      // A piece with double quotes stands in single ones, and the other way round.
      const pieces = arg.match(/[^"]+|"+/g) ?? [];
      return pieces.map((piece) => (piece[0] === '"' ? `'${piece}'` : `"${piece}"`)).join('');
    })
    .join(' ');
