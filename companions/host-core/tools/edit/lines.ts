/** One line of a file and the break that ends it: none on a last line without one. */
export interface Line {
  text: string;
  end: '\n' | '\r\n' | '';
}

export function splitLines(text: string): Line[] {
  const parts = text.split('\n');
  const last = parts.pop() ?? '';
  const lines = parts.map(
    (part): Line =>
      part.endsWith('\r') ? { text: part.slice(0, -1), end: '\r\n' } : { text: part, end: '\n' },
  );
  if (last) lines.push({ text: last, end: '' });
  return lines;
}

/** The line break that most lines of the file have. */
export function usualLineEnd(lines: readonly Line[]): '\n' | '\r\n' {
  const windows = lines.filter(({ end }) => end === '\r\n').length;
  return windows * 2 > lines.length ? '\r\n' : '\n';
}

/** Puts lines together; only the last may lack its break, and has the one of `original`'s last. */
export function joinLines(lines: readonly Line[], original: readonly Line[]): string {
  const usual = usualLineEnd(original);
  const lastEnd = original.at(-1)?.end ?? usual;
  return lines
    .map(({ text, end }, index) => text + (index < lines.length - 1 ? end || usual : lastEnd))
    .join('');
}
