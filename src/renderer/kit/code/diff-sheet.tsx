/*
 * Turns the hunks of a diff into one sheet of rows with numbers, signs, colours and marked words.
 * Each hunk becomes a part with its rows and the texts of its two sides, and opened folds are
 * replaced by the rows they hide. The rows of all parts together give LineSheet its width and
 * numbers, while HunkLines highlights and draws each part by itself, so both must keep the same
 * order. A click on a fold goes back up through `onUnfold` to the state in DiffSheet, from which
 * the rows are made again.
 */
import './diff-sheet.css';
import { memo, useCallback, useMemo, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import type { DiffHunk } from '#shared/host';
import type { WordRange } from './changed-words.ts';
import { LineSheet } from './code-sheet.tsx';
import { type DiffRow, diffRows } from './diff-rows.ts';
import { HighlightedLine, useHighlightedTokens } from './highlighted-code.tsx';
import type { CodeToken } from './highlighter.ts';
import { cutLine, LineChunks } from './line-chunks.tsx';

export interface DiffSheetProps {
  hunks: readonly DiffHunk[];
  /** The name of a language, as a fence or a file ending has it; unknown ones stay plain. */
  language?: string;
  /** Leaves out the heading of the first hunk: the line numbers tell its place. */
  hidesFirstHeader?: boolean;
  className?: string;
}

/** The changes to a file. Changed words are marked, long unchanged stretches folded. */
export function DiffSheet(props: DiffSheetProps) {
  const { hunks, language = '', hidesFirstHeader = false, className } = props;
  const parts = useMemo(
    () =>
      hunks.map(diffRows).map((part, index) => {
        // A hunk without a place in the file has no header row, so without the check of the type
        // its first line of code would be dropped.
        const isHidden = hidesFirstHeader && index === 0 && part.rows[0]?.type === 'hunk';
        return isHidden ? { ...part, rows: part.rows.slice(1) } : part;
      }),
    [hunks, hidesFirstHeader],
  );
  // Holds the row objects themselves, not their places. Other `hunks` make new rows, so their
  // folds start closed.
  const [unfolded, setUnfolded] = useState<ReadonlySet<DiffRow>>(new Set());
  const shown = useMemo(
    () =>
      parts.map((part) => ({
        ...part,
        rows: part.rows.flatMap((row) => (unfolded.has(row) ? (row.hidden ?? []) : row)),
      })),
    [parts, unfolded],
  );
  // Makes a new set, as React ignores a state that is the same object. The function itself stays
  // the same, which lets the memo of HunkLines work.
  const unfold = useCallback((row: DiffRow) => setUnfolded((rows) => new Set(rows).add(row)), []);
  const rows = useMemo(() => shown.flatMap((part) => part.rows), [shown]);
  const lines = useMemo(() => rows.map(({ text }) => cutLine(text)), [rows]);
  const numbers = useMemo(() => {
    const hasNumbers = rows.some(({ number }) => number !== undefined);
    // Headings and folds get an empty string, so that each number stays level with its line. If no
    // row has a number, undefined removes the margin.
    return hasNumbers ? rows.map(({ number }) => String(number ?? '')) : undefined;
  }, [rows]);
  return (
    <LineSheet lines={lines} numbers={numbers} className={className}>
      {shown.map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a hunk is its place in the diff
        <HunkLines key={index} {...part} language={language} onUnfold={unfold} />
      ))}
    </LineSheet>
  );
}

interface HunkLinesProps {
  rows: readonly DiffRow[];
  /**
   * Both sides are whole, with the folded lines too, so `sideLine` finds its tokens whatever is
   * folded.
   */
  old: string;
  now: string;
  language: string;
  onUnfold(row: DiffRow): void;
}

const HunkLines = memo(function HunkLines(props: HunkLinesProps) {
  const { rows, old, now, language, onUnfold } = props;
  const oldTokens = useHighlightedTokens(old, language);
  const nowTokens = useHighlightedTokens(now, language);
  const lines = useMemo(() => rows.map(({ text }) => cutLine(text)), [rows]);
  const drawLine = useCallback(
    (index: number) => {
      const row = rows[index];
      if (!row) return null;
      if (row.type === 'fold') return <Fold key={index} row={row} onUnfold={onUnfold} />;
      // Context lines are in both texts, but their `sideLine` counts in the new one, so only
      // deleted lines look in the old.
      const side = row.type === 'del' ? oldTokens : nowTokens;
      const tokens = row.sideLine === undefined ? undefined : side?.[row.sideLine];
      return <DiffLineRow key={index} row={row} tokens={tokens} />;
    },
    [rows, oldTokens, nowTokens, onUnfold],
  );
  return <LineChunks lines={lines} drawLine={drawLine} />;
});

function Fold({ row, onUnfold }: { row: DiffRow; onUnfold(row: DiffRow): void }) {
  const { t } = useTranslator();
  return (
    <div className="diff-line fold">
      <button type="button" className="diff-fold" onClick={() => onUnfold(row)}>
        {t('chat.toolBlockMore', { count: row.hidden?.length ?? 0 })}
      </button>
    </div>
  );
}

const SIGNS = { add: '+', del: '−', context: ' ' };

const DiffLineRow = memo(function DiffLineRow(props: {
  row: DiffRow;
  tokens: readonly CodeToken[] | undefined;
}) {
  const { row, tokens } = props;
  const text = cutLine(row.text);
  // The tokens belong to the whole line. If it was cut, they no longer fit, and the shorter text
  // is drawn as one plain token.
  const isWhole = text === row.text;
  // The heading of a hunk has no entry in SIGNS, despite the cast: its sign is undefined and the
  // span is left out.
  const sign = SIGNS[row.type as keyof typeof SIGNS];
  return (
    <div className={`diff-line ${row.type}`}>
      {sign && (
        <span className="diff-sign" aria-hidden="true">
          {sign}
        </span>
      )}
      {markedParts(isWhole && tokens ? tokens : [{ content: text }], row.marks ?? []).map(
        ({ start, isMarked, own }) =>
          isMarked ? (
            <mark key={start} className="diff-word">
              <HighlightedLine tokens={own} />
            </mark>
          ) : (
            <HighlightedLine key={start} tokens={own} />
          ),
      )}
    </div>
  );
});

interface MarkedPart {
  start: number;
  isMarked: boolean;
  own: CodeToken[];
}

/** The tokens of a line, cut where marked words begin and end. */
export function markedParts(
  tokens: readonly CodeToken[],
  marks: readonly WordRange[],
): MarkedPart[] {
  // The marks must be in ascending order and not overlap. Tokens "ab" and "cd" with a mark from 1
  // to 3 give the edges 1 and 3, and the parts "a", marked "b" + "c", and "d".
  const edges = marks.flatMap(({ start, end }) => [start, end]);
  const parts: MarkedPart[] = [{ start: 0, isMarked: false, own: [] }];
  let at = 0;
  for (const token of tokens) {
    let rest = token.content;
    while (rest) {
      // A loop, as two edges can be at one place: where one mark ends and the next begins, both
      // have to go before text is added.
      while (edges[0] === at) {
        edges.shift();
        // The part is marked if an odd number of edges is left.
        parts.push({ start: at, isMarked: edges.length % 2 === 1, own: [] });
      }
      const length = Math.min(rest.length, (edges[0] ?? Number.POSITIVE_INFINITY) - at);
      parts.at(-1)?.own.push({ ...token, content: rest.slice(0, length) });
      rest = rest.slice(length);
      at += length;
    }
  }
  // A mark at 0 leaves the first part empty. Such parts share their `start` with the next one,
  // which would give React the same key twice.
  return parts.filter(({ own }) => own.length > 0);
}
