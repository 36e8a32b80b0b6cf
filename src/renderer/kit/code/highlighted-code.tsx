import './highlighted-code.css';
import {
  type CSSProperties,
  memo,
  useEffect,
  useReducer,
  useRef,
  useSyncExternalStore,
} from 'react';
import { useColorScheme } from '../color-scheme.ts';
import { GrowingList } from '../growing-list.tsx';
import {
  type CodeToken,
  type HighlightResult,
  highlighterLanguageVersion,
  loadHighlightLanguage,
  subscribeHighlighterLanguages,
  tokenizeIncrementally,
} from './highlighter.ts';
import { resolveHighlightLanguage } from './languages.ts';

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
  const result = id
    ? tokenizeIncrementally(held.current, code, id, theme, deadlineOfTurn())
    : undefined;
  held.current = result;

  const [, show] = useReducer((turn: number) => turn + 1, 0);
  useEffect(() => {
    if (!id || !result || result.isComplete) return;
    const showBy = performance.now() + SHOW_MS;
    const goOn = () => {
      const next = tokenizeIncrementally(held.current, code, id, theme, deadlineOfTurn());
      held.current = next;
      if (next?.isComplete || performance.now() > showBy) show();
      else timer = setTimeout(goOn);
    };
    let timer = setTimeout(goOn);
    return () => clearTimeout(timer);
  }, [result, code, id, theme]);
  return result?.tokens;
}

/** The colours are those of the page, by their names: a class costs less than a style. */
function classOf({ color = '' }: CodeToken): string | undefined {
  const [, name] = /--ds-code-(\w+)/.exec(color) ?? [];
  return name && name !== 'text' ? `code-${name}` : undefined;
}

function styleOf({ fontStyle = 0 }: CodeToken): CSSProperties | undefined {
  if (fontStyle <= 0) return undefined;
  return {
    fontStyle: fontStyle & 1 ? 'italic' : undefined,
    fontWeight: fontStyle & 2 ? 'bold' : undefined,
    textDecoration: fontStyle & 4 ? 'underline' : undefined,
  };
}

export const HighlightedLine = memo(function HighlightedLine(props: {
  tokens: readonly CodeToken[];
}) {
  return props.tokens.map((token, index) => {
    const className = classOf(token);
    const style = styleOf(token);
    return className || style ? (
      // biome-ignore lint/suspicious/noArrayIndexKey: a token is its place in the line
      <span key={index} className={className} style={style}>
        {token.content}
      </span>
    ) : (
      token.content
    );
  });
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
