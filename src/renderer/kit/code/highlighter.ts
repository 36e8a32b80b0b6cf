import type { HighlightEngine, LineState } from './highlight-engine.ts';
import { HIGHLIGHT_LANGUAGES, resolveHighlightLanguage } from './languages.ts';

export interface CodeToken {
  content: string;
  color?: string;
  /** Bits: 1 italic, 2 bold, 4 underline. */
  fontStyle?: number;
}

/** A text to highlight, with its grammar and theme. */
export interface CodeText {
  code: string;
  lang: string;
  theme: string;
}

/** The lines of a text that have their tokens, from the first one on. */
export interface HighlightResult {
  lang: string;
  theme: string;
  lines: string[];
  tokens: CodeToken[][];
  /** The state of the grammar at the end of each line. */
  states: LineState[];
  isComplete: boolean;
  /** The first line whose colours are a guess, as a line before it was too long to be looked at. */
  guessedFrom?: number;
}

/** Lines after this one stay plain: their tokens would fill the memory. */
const MAX_LINES = 20_000;
/**
 * Some grammars take a time that grows with the cube of a line's length. Up to this many characters,
 * the worst of them hold up the page for a few hundredths of a second.
 */
const MAX_LINE_LENGTH = 250;

let engine: HighlightEngine | undefined;
let creation: Promise<HighlightEngine> | undefined;
const languages = new Map<string, 'loading' | 'loaded' | 'failed'>();
const listeners = new Set<() => void>();
let version = 0;

function getHighlighter() {
  creation ??= import('./highlight-engine.ts').then(async ({ createHighlightEngine }) => {
    engine = await createHighlightEngine();
    return engine;
  });
  return creation;
}

/** Loads a grammar once. Code in a language whose grammar can't be had stays plain. */
export async function loadHighlightLanguage(name: string): Promise<void> {
  const id = resolveHighlightLanguage(name);
  const language = id && HIGHLIGHT_LANGUAGES[id];
  if (!language || languages.has(id)) return;
  languages.set(id, 'loading');
  try {
    await (await getHighlighter()).loadLanguage(language.load);
    languages.set(id, 'loaded');
  } catch {
    languages.set(id, 'failed');
  }
  version += 1;
  for (const listener of [...listeners]) listener();
}

/** Tells when a language has been loaded, or can't be. */
export function subscribeHighlighterLanguages(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const highlighterLanguageVersion = (): number => version;

interface HighlightLimits {
  /**
   * A time of `performance.now()`. Past it, the lines that are done come back: hand them in to go
   * on.
   */
  deadline?: number;
  /** Longer lines stay plain. */
  longestLine?: number;
}

/**
 * The tokens of a text; nothing while its language isn't loaded. Lines that have not changed since
 * the previous result keep their tokens.
 */
export function tokenizeIncrementally(
  previous: HighlightResult | undefined,
  { code, lang, theme }: CodeText,
  { deadline = Number.POSITIVE_INFINITY, longestLine = MAX_LINE_LENGTH }: HighlightLimits = {},
): HighlightResult | undefined {
  if (!engine || languages.get(lang) !== 'loaded') return undefined;
  const lines = code.split('\n', MAX_LINES);
  const kept = previous?.lang === lang && previous.theme === theme ? previous : undefined;

  let same = 0;
  while (kept && same < kept.lines.length && kept.lines[same] === lines[same]) same += 1;
  if (kept && same === lines.length && same === kept.lines.length) return kept;

  const tokens = kept?.tokens.slice(0, same) ?? [];
  const states = kept?.states.slice(0, same) ?? [];
  // At least one line, so that handing them in again always gets on.
  while (tokens.length < lines.length && (tokens.length === same || performance.now() < deadline)) {
    const text = lines[tokens.length] ?? '';
    if (text.length > longestLine) {
      const isGrown = tokens.length === same;
      tokens.push(
        isGrown ? tokensOfGrown(text, kept?.lines[same], kept?.tokens[same]) : [{ content: text }],
      );
      states.push(states.at(-1));
      continue;
    }
    const line = engine.tokenizeLine(text, lang, theme, states.at(-1));
    tokens.push(line.tokens);
    states.push(line.state);
  }
  const done = lines.slice(0, tokens.length);
  const firstLong = done.findIndex(({ length }) => length > longestLine);
  const guessedFrom = Math.min(kept?.guessedFrom ?? Infinity, Math.max(firstLong, same));
  return {
    lang,
    theme,
    lines: done,
    tokens,
    states,
    isComplete: tokens.length === lines.length,
    ...(firstLong >= 0 && { guessedFrom }),
  };
}

/** A line that has grown keeps the colours of its beginning. */
function tokensOfGrown(text: string, before = '', tokens: CodeToken[] = []): CodeToken[] {
  if (!text.startsWith(before)) return [{ content: text }];
  const last = tokens.at(-1);
  const isPlain = last && !last.color;
  const content = (isPlain ? last.content : '') + text.slice(before.length);
  return [...(isPlain ? tokens.slice(0, -1) : tokens), ...(content ? [{ content }] : [])];
}

/** The result with the true colours of the lines from `start` on, as far as they are still the same. */
export function withTrueTokens(
  result: HighlightResult,
  { code }: CodeText,
  start: number,
  found: readonly CodeToken[][],
): HighlightResult {
  const { guessedFrom: _, ...rest } = result;
  const lines = code.split('\n', MAX_LINES);
  const changed = result.lines.findIndex((text, index) => text !== lines[index]);
  if (changed < 0) return { ...rest, tokens: [...result.tokens.slice(0, start), ...found] };
  if (changed < start) return { ...result };
  const tokens = [
    ...result.tokens.slice(0, start),
    ...found.slice(0, changed - start),
    ...result.tokens.slice(changed),
  ];
  const text = result.lines[changed] ?? '';
  if (text.length > MAX_LINE_LENGTH) {
    tokens[changed] = tokensOfGrown(text, lines[changed], found[changed - start]);
  }
  return { ...rest, tokens, guessedFrom: changed };
}
