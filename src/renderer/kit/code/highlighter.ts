import type { HighlightEngine, LineState } from './highlight-engine.ts';
import { HIGHLIGHT_LANGUAGES, resolveHighlightLanguage } from './languages.ts';

export interface CodeToken {
  content: string;
  color?: string;
  /** Bits: 1 italic, 2 bold, 4 underline. */
  fontStyle?: number;
}

/** The lines of a text that have their tokens, from the first one on. */
export interface HighlightResult {
  lang: string;
  theme: string;
  lines: string[];
  tokens: CodeToken[][];
  /** What the grammar was in at the end of each line. */
  states: LineState[];
  isComplete: boolean;
}

/** What comes after so many lines stays plain: their tokens would fill the memory. */
const MOST_LINES = 20_000;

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

/**
 * The tokens of a text; nothing while its language isn't loaded. Lines that have not changed since
 * the previous result keep their tokens. Past `deadline` it returns with the lines it has: hand
 * them in again to go on.
 */
export function tokenizeIncrementally(
  previous: HighlightResult | undefined,
  code: string,
  lang: string,
  theme: string,
  deadline = Number.POSITIVE_INFINITY,
): HighlightResult | undefined {
  if (!engine || languages.get(lang) !== 'loaded') return undefined;
  const lines = code.split('\n', MOST_LINES);
  const kept = previous?.lang === lang && previous.theme === theme ? previous : undefined;

  let same = 0;
  while (kept && same < kept.lines.length && kept.lines[same] === lines[same]) same += 1;
  if (kept && same === lines.length && same === kept.lines.length) return kept;

  const tokens = kept?.tokens.slice(0, same) ?? [];
  const states = kept?.states.slice(0, same) ?? [];
  // At least one line, so that handing them in again always gets on.
  while (tokens.length < lines.length && (tokens.length === same || performance.now() < deadline)) {
    const line = engine.tokenizeLine(lines[tokens.length] ?? '', lang, theme, states.at(-1));
    tokens.push(line.tokens);
    states.push(line.state);
  }
  const isComplete = tokens.length === lines.length;
  return { lang, theme, lines: lines.slice(0, tokens.length), tokens, states, isComplete };
}
