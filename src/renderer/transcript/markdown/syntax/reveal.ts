import { decode, type MarkdownBlockState } from './parse.ts';
import type { MarkdownChild, MarkdownNode } from './tree.ts';

/*
 * Markdown has many places that are not drawn: comments, definitions, titles of links, cells beyond the
 * last column. In a text that somebody decides by, a block that leaves out any of its words is shown as
 * it was written.
 */

/** Tags and marks of tasks that are drawn as what they mean. */
const DRAWN_MARKS = /<\/?[a-z][a-z0-9]*\s*\/?>|^[ \t>]*(?:[-*+]|\d+[.)])\s+\[[ xX]\]/gim;
/** Addresses that are told beside the pointer. */
const TOLD_ADDRESS = /^(?:https?:\/\/|mailto:|[\w./#-]+$)\S*$/i;

const wordsOf = (text: string) =>
  (text.match(/[\p{L}\p{N}]+/gu) ?? []).filter((word) => /\p{L}/u.test(word));

function shownWords(part: MarkdownChild): string[] {
  if (typeof part === 'string') return wordsOf(part);
  const { tag, attributes, children } = part;
  if (tag === 'math') return [];
  const { language = '', code = '', laterRows = '', href = '' } = attributes;
  const address = TOLD_ADDRESS.test(String(href)) ? String(href) : '';
  return [
    ...wordsOf([language, code, laterRows, address].join(' ')),
    ...children.flatMap(shownWords),
  ];
}

function hasHiddenWords(source: string, shown: readonly string[]): boolean {
  const counts = new Map<string, number>();
  for (const word of shown) counts.set(word, (counts.get(word) ?? 0) + 1);
  return wordsOf(decode(source.replace(DRAWN_MARKS, ' '))).some((word) => {
    const left = counts.get(word) ?? 0;
    counts.set(word, left - 1);
    return left <= 0;
  });
}

/** Sections that can be unfolded are open from the beginning. */
function unfolded(part: MarkdownChild): MarkdownChild {
  if (typeof part === 'string') return part;
  const { tag, attributes, children } = part;
  const isFolded = tag === 'details';
  return {
    ...part,
    attributes: isFolded ? { ...attributes, open: true } : attributes,
    children: children.map(unfolded),
  };
}

/** The blocks of a text, none of which hides a word. */
export function revealBlocks({ source, blocks }: MarkdownBlockState): MarkdownNode[] {
  const notes = blocks.filter(({ attributes }) => attributes.className === 'footnotes');
  const notedWords = notes.flatMap(shownWords);
  const texts = blocks.filter((block) => !notes.includes(block));
  const starts = texts.map(({ start = 0 }, index) => (index === 0 ? 0 : start));
  if (starts.length === 0) starts.push(0);
  const revealed = starts.map((start, index): MarkdownNode => {
    const written = source.slice(start, starts[index + 1]);
    const block = texts[index];
    const shown = block ? [...shownWords(block), ...notedWords] : [];
    if (block && !hasHiddenWords(written, shown)) return unfolded(block) as MarkdownNode;
    const end = start + written.length;
    return { tag: 'plain', attributes: {}, children: [written.trimEnd()], start, end };
  });
  return [...revealed, ...notes];
}
