import { createJavaScriptRegexEngine } from '@shikijs/engine-javascript';
import {
  codeToTokensBase,
  createShikiPrimitiveAsync,
  getLastGrammarState,
  type LanguageRegistration,
} from '@shikijs/primitive';
import oneDarkPro from '@shikijs/themes/one-dark-pro';
import oneLight from '@shikijs/themes/one-light';
import type { CodeToken } from './highlighter.ts';

/** The colours of both themes, by the token of ours that stands in for each. */
const COLORS: Record<string, string> = {
  text: '#383a42 #abb2bf #000000 #ffffff #696c77 #f44747',
  comment: '#a0a1a7 #7f848e #5c6370',
  name: '#e45649 #e06c75 #be5046',
  string: '#50a14f #98c379',
  number: '#986801 #d19a66',
  type: '#c18401 #e5c07b',
  function: '#4078f2 #61afef',
  keyword: '#a626a4 #c678dd',
  escape: '#0184bc #ca1243 #56b6c2',
};
const OWN_COLORS = new Map(
  Object.entries(COLORS).flatMap(([name, colors]) =>
    colors.split(' ').map((color) => [color, `var(--ds-code-${name})`]),
  ),
);

/** The tokens in our colours. Neighbours that look the same become one: there is less to draw. */
function withOwnColors(tokens: readonly CodeToken[]): CodeToken[] {
  const own: CodeToken[] = [];
  for (const { content, color = '', fontStyle = 0 } of tokens) {
    const ownColor = OWN_COLORS.get(color.toLowerCase()) ?? color;
    const last = own.at(-1);
    if (last?.color === ownColor && last.fontStyle === fontStyle) last.content += content;
    else own.push({ content, color: ownColor, fontStyle });
  }
  return own;
}

/** The time after which the rest of a line stays plain. The first line of all may need a while. */
const MAX_MS = 1500;

/** How long preparing a grammar may hold up the page at a time; in all, it can take a second. */
const SLICE_MS = 8;
/** Browsers compile a pattern for good when they need it the second time. */
const SAMPLES = ['const text = "a"; // b', '  return b;'];

export type GrammarLoader = () => Promise<{ default: LanguageRegistration[] }>;

/**
 * The forms of a pattern that the engine asks for. Where the beginning of the text, or the end of the
 * last match, is elsewhere, it puts a sign that no text has in the place of its anchor.
 */
function formsOf(pattern: string): string[] {
  const without = (anchors: string) =>
    pattern.replace(/\\([\s\S])/g, (pair, sign) => (anchors.includes(sign) ? '\\\uffff' : pair));
  return [pattern, without('A'), without('G'), without('AG')];
}

/** Every pattern of the grammars, once. */
function patternsIn(grammars: unknown, found = new Set<string>()): Set<string> {
  if (typeof grammars !== 'object' || grammars === null) return found;
  for (const [key, value] of Object.entries(grammars)) {
    if (typeof value !== 'string') patternsIn(value, found);
    else if (/^(?:match|begin|end|while)$/.test(key)) {
      for (const form of formsOf(value)) found.add(form);
    }
  }
  return found;
}

/**
 * The same text in a string of its own. A piece of a text that has wide signs anywhere is kept as if it
 * had some, too, and browsers compile all patterns anew for such strings.
 */
const inNarrowString = (text: string) =>
  /[\u0100-\uffff]/.test(text)
    ? text
    : String.fromCharCode(...Array.from(text, (sign) => sign.charCodeAt(0)));

export type LineState = ReturnType<typeof getLastGrammarState> | undefined;

/** The grammar engine, in a module of its own: the page loads it with the first code it shows. */
export async function createHighlightEngine() {
  const engine = createJavaScriptRegexEngine({ forgiving: true });
  const primitive = await createShikiPrimitiveAsync({
    themes: [oneLight, oneDarkPro],
    langs: [],
    engine,
  });

  /** The engine keeps the patterns that it has translated; the first line would wait for all. */
  async function translatePatterns(grammars: unknown) {
    let pause = performance.now() + SLICE_MS;
    for (const pattern of patternsIn(grammars)) {
      const scanner = engine.createScanner([pattern]);
      for (const sample of SAMPLES) scanner.findNextMatchSync(sample, 0, 0);
      if (performance.now() < pause) continue;
      await new Promise((resume) => setTimeout(resume));
      pause = performance.now() + SLICE_MS;
    }
  }

  return {
    async loadLanguage(load: GrammarLoader) {
      const { default: grammars } = await load();
      await translatePatterns(grammars);
      await primitive.loadLanguage(grammars);
    },
    /** The tokens of one line that begins in the state that the line before it has left. */
    tokenizeLine(text: string, lang: string, theme: string, before: LineState) {
      const lines = codeToTokensBase(primitive, inNarrowString(text), {
        lang,
        theme,
        tokenizeTimeLimit: MAX_MS,
        ...(before && { grammarState: before }),
      });
      return {
        tokens: withOwnColors(lines[0] ?? []),
        state: getLastGrammarState(primitive, lines),
      };
    },
  };
}

export type HighlightEngine = Awaited<ReturnType<typeof createHighlightEngine>>;
