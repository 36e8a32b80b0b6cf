import './highlighted-code.css';
import { memo, useEffect, useMemo, useReducer, useRef, useSyncExternalStore } from 'react';
import { useColorScheme } from '../color-scheme.ts';
import { GrowingList } from '../growing-list.tsx';
import {
  type CodeToken,
  type HighlightResult,
  highlighterLanguageVersion,
  loadHighlightLanguage,
  subscribeHighlighterLanguages,
  tokenizeIncrementally,
  withTrueTokens,
} from './highlighter.ts';
import { resolveHighlightLanguage } from './languages.ts';
import { tokenizeBeside } from './tokenize-beside.ts';

const HIGHLIGHT_THEMES = { light: 'one-light', dark: 'one-dark-pro' } as const;

/** How long highlighting may hold up the page before it goes on in the next turn. */
const SLICE_MS = 4;
/** How often a long text shows how far it is. */
const SHOW_MS = 300;

let deadline: number | undefined;

/** One deadline for all that is highlighted in one turn, however many blocks of code appear. */
function deadlineOfTurn(): number {
  if (deadline === undefined) {
    deadline = performance.now() + SLICE_MS;
    setTimeout(() => {
      deadline = undefined;
    });
  }
  return deadline;
}

/**
 * The tokens of each line, as far as there are any: none before the language is loaded, and in a
 * long text those of the first lines until the rest has had its turn.
 */
export function useHighlightedTokens(code: string, language: string): CodeToken[][] | undefined {
  const id = resolveHighlightLanguage(language);
  const theme = HIGHLIGHT_THEMES[useColorScheme()];
  useSyncExternalStore(subscribeHighlighterLanguages, highlighterLanguageVersion);
  useEffect(() => {
    if (id) void loadHighlightLanguage(id);
  }, [id]);

  const held = useRef<HighlightResult>(undefined);
  const text = useMemo(() => ({ code, lang: id ?? '', theme }), [code, id, theme]);
  const result = tokenizeIncrementally(held.current, text, { deadline: deadlineOfTurn() });
  held.current = result;

  const [, show] = useReducer((turn: number) => turn + 1, 0);
  useEffect(() => {
    if (!result || result.isComplete) return;
    const showBy = performance.now() + SHOW_MS;
    const goOn = () => {
      const next = tokenizeIncrementally(held.current, text, { deadline: deadlineOfTurn() });
      held.current = next;
      if (next?.isComplete || performance.now() > showBy) show();
      else timer = setTimeout(goOn);
    };
    let timer = setTimeout(goOn);
    return () => clearTimeout(timer);
  }, [result, text]);

  const isAsking = useRef(false);
  useEffect(() => {
    const start = result?.guessedFrom;
    if (start === undefined || !result?.isComplete || isAsking.current) return;
    isAsking.current = true;
    void tokenizeBeside({ ...text, start }).then((found) => {
      isAsking.current = false;
      if (!found || !held.current) return;
      held.current = withTrueTokens(held.current, text, start, found);
      show();
    });
  }, [result, text]);
  return result?.tokens;
}

/** The colours are those of the page, by their names: a class costs less than a style. */
function classOf({ color = '' }: CodeToken): string | undefined {
  const [, name] = /--ds-code-(\w+)/.exec(color) ?? [];
  return name && name !== 'text' ? `code-${name}` : undefined;
}

function drawToken(token: CodeToken): Node {
  const { content, fontStyle = 0 } = token;
  const className = classOf(token);
  if (!className && fontStyle <= 0) return document.createTextNode(content);
  const element = document.createElement('span');
  if (className) element.className = className;
  if (fontStyle & 1) element.style.fontStyle = 'italic';
  if (fontStyle & 2) element.style.fontWeight = 'bold';
  if (fontStyle & 4) element.style.textDecoration = 'underline';
  element.textContent = content;
  return element;
}

/**
 * The words of a line in their colours. They are drawn by hand: code has so many of them that React's
 * own notes on each would hold up the page whenever the memory is tidied.
 */
export const HighlightedLine = memo(function HighlightedLine(props: {
  tokens: readonly CodeToken[];
}) {
  return <span ref={(line) => line?.replaceChildren(...props.tokens.map(drawToken))} />;
});

/** A line is a block of its own: while code streams in, the browser lays out the last one alone. */
const drawLine = (line: readonly CodeToken[] | string, index: number) => (
  <span key={index} className="highlighted-line">
    {line.length === 0 && <br />}
    {typeof line === 'string' ? line : <HighlightedLine tokens={line} />}
  </span>
);

/** Code within any element that keeps its line breaks. */
export function HighlightedCode({ code, lang }: { code: string; lang: string }) {
  const tokens = useHighlightedTokens(code, lang) ?? [];
  const lines = code.split('\n');
  return <GrowingList items={[...tokens, ...lines.slice(tokens.length)]} draw={drawLine} />;
}
