import {
  type CSSProperties,
  memo,
  type ReactNode,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';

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

const watched = new WeakMap<Element, (isNear: boolean) => void>();
let observer: IntersectionObserver | undefined;

function watchNearWindow(element: Element, onChange: (isNear: boolean) => void) {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) watched.get(target)?.(isIntersecting);
    },
    // The second one is for areas that scroll within the window.
    { rootMargin: '600px 0px', scrollMargin: '600px 0px' } as IntersectionObserverInit,
  );
  watched.set(element, onChange);
  observer.observe(element);
  return () => observer?.unobserve(element);
}

/** Whether an element is in the window or close to it. One that holds selected text stays so. */
function useNearWindow(ref: React.RefObject<Element | null>, isIdle: boolean) {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const element = ref.current;
    if (!element || isIdle) return;
    return watchNearWindow(element, (isNow) => {
      if (isNow || !document.getSelection()?.containsNode(element, true)) setNear(isNow);
    });
  }, [ref, isIdle]);
  return isNear;
}
