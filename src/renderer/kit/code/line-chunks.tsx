import { type CSSProperties, memo, type ReactNode, useMemo, useRef } from 'react';
import { useNearWindow } from '../near-window.ts';

const CHUNK_LINES = 100;
/** Characters of a line that are drawn. The browser takes seconds for a line of megabytes. */
const DRAWN_CHARACTERS = 5000;

/** A line as it can be drawn: an endless one ends in "…". */
export const cutLine = (line: string): string =>
  line.length > DRAWN_CHARACTERS ? `${line.slice(0, DRAWN_CHARACTERS)}…` : line;

interface LineChunksProps {
  lines: readonly string[];
  drawLine(index: number): ReactNode;
}

/**
 * A hundred thousand lines as blocks of a hundred. What is far from the window is plain text that
 * the browser doesn't lay out; it can still be selected, copied and read aloud.
 */
export function LineChunks({ lines, drawLine }: LineChunksProps) {
  const starts = Array.from(
    { length: Math.ceil(lines.length / CHUNK_LINES) },
    (_, chunk) => chunk * CHUNK_LINES,
  );
  return starts.map((start) => (
    <LineChunk
      key={start}
      lines={lines}
      drawLine={drawLine}
      start={start}
      isAlone={starts.length === 1}
    />
  ));
}

const LineChunk = memo(function LineChunk(
  props: LineChunksProps & { start: number; isAlone: boolean },
) {
  const { lines, drawLine, start, isAlone } = props;
  const chunk = useRef<HTMLDivElement>(null);
  const isNear = useNearWindow(chunk, isAlone) || isAlone;
  const own = useMemo(() => lines.slice(start, start + CHUNK_LINES), [lines, start]);
  return (
    <div ref={chunk} className="line-chunk" style={{ '--lines': own.length } as CSSProperties}>
      {isNear ? own.map((_, index) => drawLine(start + index)) : own.join('\n')}
    </div>
  );
});
