/*
 * Holds the table of languages that can be highlighted and finds an entry's id from a name or a
 * file path. Ids and aliases are gathered once, at import, into one map that both lookups share. A
 * path is first tried by its whole file name, then by its ending, which goes through the same map
 * as the name of a fence. The lookups load no grammar: they answer an id, which is a key of the
 * table.
 */
import type { GrammarLoader } from './highlight-engine.ts';

/**
 * Aliases must be lower case, as names are lowered before they are looked up. An alias that two
 * languages claim would go to the later one.
 */
interface Language {
  aliases?: readonly string[];
  load: GrammarLoader;
}

/**
 * The languages that can be highlighted. A grammar is loaded when code in its language is first
 * shown.
 */
export const HIGHLIGHT_LANGUAGES: Readonly<Record<string, Language>> = {
  astro: { load: () => import('@shikijs/langs/astro') },
  bat: { aliases: ['batch'], load: () => import('@shikijs/langs/bat') },
  c: { load: () => import('@shikijs/langs/c') },
  cpp: { aliases: ['c++'], load: () => import('@shikijs/langs/cpp') },
  csharp: { aliases: ['c#', 'cs'], load: () => import('@shikijs/langs/csharp') },
  css: { load: () => import('@shikijs/langs/css') },
  dart: { load: () => import('@shikijs/langs/dart') },
  diff: { load: () => import('@shikijs/langs/diff') },
  docker: { aliases: ['dockerfile'], load: () => import('@shikijs/langs/docker') },
  dotenv: { load: () => import('@shikijs/langs/dotenv') },
  go: { load: () => import('@shikijs/langs/go') },
  graphql: { aliases: ['gql'], load: () => import('@shikijs/langs/graphql') },
  groovy: { load: () => import('@shikijs/langs/groovy') },
  hcl: { load: () => import('@shikijs/langs/hcl') },
  html: { load: () => import('@shikijs/langs/html') },
  ini: { aliases: ['properties'], load: () => import('@shikijs/langs/ini') },
  java: { load: () => import('@shikijs/langs/java') },
  javascript: { aliases: ['js', 'cjs', 'mjs'], load: () => import('@shikijs/langs/javascript') },
  json: { load: () => import('@shikijs/langs/json') },
  jsonc: { load: () => import('@shikijs/langs/jsonc') },
  jsonl: { load: () => import('@shikijs/langs/jsonl') },
  jsx: { load: () => import('@shikijs/langs/jsx') },
  kotlin: { aliases: ['kt', 'kts'], load: () => import('@shikijs/langs/kotlin') },
  lua: { load: () => import('@shikijs/langs/lua') },
  make: { aliases: ['makefile'], load: () => import('@shikijs/langs/make') },
  markdown: { aliases: ['md'], load: () => import('@shikijs/langs/markdown') },
  mdx: { load: () => import('@shikijs/langs/mdx') },
  mermaid: { aliases: ['mmd'], load: () => import('@shikijs/langs/mermaid') },
  nginx: { load: () => import('@shikijs/langs/nginx') },
  php: { load: () => import('@shikijs/langs/php') },
  powershell: { aliases: ['ps', 'ps1'], load: () => import('@shikijs/langs/powershell') },
  prisma: { load: () => import('@shikijs/langs/prisma') },
  proto: { aliases: ['protobuf'], load: () => import('@shikijs/langs/proto') },
  python: { aliases: ['py'], load: () => import('@shikijs/langs/python') },
  ruby: { aliases: ['rb'], load: () => import('@shikijs/langs/ruby') },
  rust: { aliases: ['rs'], load: () => import('@shikijs/langs/rust') },
  scala: { load: () => import('@shikijs/langs/scala') },
  shellscript: {
    aliases: ['bash', 'sh', 'shell', 'zsh'],
    load: () => import('@shikijs/langs/shellscript'),
  },
  sql: { load: () => import('@shikijs/langs/sql') },
  svelte: { load: () => import('@shikijs/langs/svelte') },
  swift: { load: () => import('@shikijs/langs/swift') },
  terraform: { aliases: ['tf', 'tfvars'], load: () => import('@shikijs/langs/terraform') },
  toml: { load: () => import('@shikijs/langs/toml') },
  tsx: { load: () => import('@shikijs/langs/tsx') },
  typescript: { aliases: ['ts', 'cts', 'mts'], load: () => import('@shikijs/langs/typescript') },
  vue: { load: () => import('@shikijs/langs/vue') },
  xml: { load: () => import('@shikijs/langs/xml') },
  yaml: { aliases: ['yml'], load: () => import('@shikijs/langs/yaml') },
};

/**
 * Each id is listed beside its aliases, so "cpp" and "c++" both lead to "cpp". A Map, unlike a
 * plain object, finds nothing for inherited names such as "constructor".
 */
const highlightAliases = new Map(
  Object.entries(HIGHLIGHT_LANGUAGES).flatMap(([id, { aliases = [] }]) =>
    [id, ...aliases].map((name) => [name, id] as const),
  ),
);

/** The language that a fence or a file ending names; nothing for plain text and unknown names. */
export function resolveHighlightLanguage(name: string): string | undefined {
  return highlightAliases.get(name.trim().toLowerCase());
}

/** File endings that no fence uses as a language's name. */
const LANGUAGES_BY_ENDING = new Map([
  ['h', 'c'],
  ['hpp', 'cpp'],
]);

/** The language that a file is written in, by its name; empty for plain text. */
export function languageForPath(path: string): string {
  // Only the last part counts, so a dot in a folder's name is never taken for an ending. A path
  // that ends in a slash leaves an empty name and gets the empty answer.
  const name = path.split(/[/\\]/).at(-1)?.toLowerCase() ?? '';
  // This has to come before the ending is read: "Dockerfile.prod" would otherwise be looked up as
  // "prod" and stay plain.
  if (name.startsWith('dockerfile')) return 'docker';
  if (name === 'makefile') return 'make';
  // The dot needs a character before it, so ".ts" alone has no ending, while "a.test.ts" gives
  // "ts". Without a dot the ending is empty: a file named "go" is not taken for Go code.
  const [, ending = ''] = /.\.([^.]*)$/.exec(name) ?? [];
  // The extra endings are asked first, and their values must be ids of the table, since they skip
  // the alias lookup: "h" gives "c" at once.
  return LANGUAGES_BY_ENDING.get(ending) ?? resolveHighlightLanguage(ending) ?? '';
}
