import './code-sheet.css';
import {
  type CSSProperties,
  type ReactNode,
  useCallback,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { joinClassNames } from '../elements.ts';
import { HighlightedLine, useHighlightedTokens } from './highlighted-code.tsx';
import { cutLine, LineChunks } from './line-chunks.tsx';

export interface CodeSheetProps {
  code: string;
  /** The name of a language, as a fence or a file ending has it; unknown ones stay plain. */
  language?: string;
  /** The number of the first line; without one, there are no numbers and no margin for them. */
  firstLine?: number;
  className?: string;
}

/** Lines of code with their colours. Only those near the window cost anything. */
export function CodeLines({ lines, language }: { lines: readonly string[]; language: string }) {
  const code = useMemo(() => lines.join('\n'), [lines]);
  const tokens = useHighlightedTokens(code, language);
  const drawLine = useCallback(
    (index: number) => {
      const line = tokens?.[index];
      return (
        <div key={index} className="code-line">
          {line ? <HighlightedLine tokens={line} /> : lines[index]}
        </div>
      );
    },
    [lines, tokens],
  );
  return <LineChunks lines={lines} drawLine={drawLine} />;
}

/** Code to read. However long it is, only what is near the window costs anything. */
export function CodeSheet({ code, language = '', firstLine, className }: CodeSheetProps) {
  const lines = useMemo(() => code.split('\n').map(cutLine), [code]);
  const numbers = useMemo(
    () => (firstLine === undefined ? undefined : lines.map((_, line) => String(firstLine + line))),
    [lines, firstLine],
  );
  return (
    <LineSheet lines={lines} numbers={numbers} className={className}>
      <CodeLines lines={lines} language={language} />
    </LineSheet>
  );
}

/** How wide the lines are together, whichever of them are drawn. */
export const columnsOf = (lines: readonly string[]): number =>
  lines.reduce((most, { length }) => Math.max(most, length), 0);

interface LineSheetProps {
  lines: readonly string[];
  numbers: readonly string[] | undefined;
  className?: string | undefined;
  children: ReactNode;
}

/** The sheet that code and diffs stand on: it scrolls sideways, the numbers beside it don't. */
export function LineSheet({ lines, numbers, className, children }: LineSheetProps) {
  const area = useRef<HTMLDivElement>(null);
  const isCut = useIsCut(area);
  const columns = useMemo(() => columnsOf(lines), [lines]);
  const drawNumber = useCallback(
    (index: number) => (
      <div key={index} className="code-line">
        {numbers?.[index]}
      </div>
    ),
    [numbers],
  );
  return (
    <div
      className={joinClassNames('code-sheet', !numbers && 'is-bare', isCut && 'is-cut', className)}
    >
      {numbers && (
        <div className="code-sheet-numbers tabular" aria-hidden="true">
          <LineChunks lines={numbers} drawLine={drawNumber} />
        </div>
      )}
      <div ref={area} className="code-sheet-lines">
        <div className="code-sheet-content" style={{ '--columns': columns } as CSSProperties}>
          {children}
        </div>
      </div>
    </div>
  );
}

/** Whether lines go on beyond the right edge of the area that scrolls. */
function useIsCut(area: React.RefObject<HTMLElement | null>) {
  const [isCut, setCut] = useState(false);
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    const look = () => setCut(element.scrollLeft + element.clientWidth < element.scrollWidth - 1);
    const sizes = new ResizeObserver(look);
    sizes.observe(element);
    if (element.firstElementChild) sizes.observe(element.firstElementChild);
    element.addEventListener('scroll', look, { passive: true });
    return () => {
      sizes.disconnect();
      element.removeEventListener('scroll', look);
    };
  }, [area]);
  return isCut;
}
