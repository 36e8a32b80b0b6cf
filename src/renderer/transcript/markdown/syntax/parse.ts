import MarkdownIt, { type Env, type Token } from 'markdown-it';
import emphasisBesideWideSigns from 'markdown-it-cjk-friendly';
import footnotes from 'markdown-it-footnote';
import { readHtml } from './html.ts';
import { type LaterRows, longTables, ROWS_AT_ONCE } from './long-tables.ts';
import { mathSyntax } from './math-syntax.ts';
import { keepChildren, type MarkdownNode, TreeBuilder } from './tree.ts';
import { finishMarks } from './unfinished.ts';

/** How deep quotations and lists may lie in one another. What lies deeper shows as it is written. */
const MAX_NESTING = 50;
/**
 * The longest paragraph, piece of HTML or code in one line. Longer ones show as they are written.
 */
const MAX_PARAGRAPH_LENGTH = 20_000;
/** The longest text. The rest of a longer one shows as it is written. */
const MAX_TEXT_LENGTH = 500_000;
/**
 * An address that is defined once can be meant by thousands of links. Once they carry more characters
 * than this, what comes after them shows as it is written.
 */
const MAX_DEFINED_CHARACTERS = 100_000;

const markdown = new MarkdownIt({ html: true, maxNesting: MAX_NESTING })
  .use(emphasisBesideWideSigns)
  .use(longTables)
  .use(footnotes)
  .use(mathSyntax);
// Where links and pictures may lead is decided where they are drawn.
markdown.validateLink = () => true;
markdown.normalizeLink = (url) => url;
markdown.normalizeLinkText = (url) => url;
markdown.core.ruler.at('inline', ({ tokens, md, env }) => {
  let defined = 0;
  for (const token of tokens) {
    if (token.type !== 'inline' || token.content.length > MAX_PARAGRAPH_LENGTH) continue;
    const read = () => {
      token.children = [];
      md.inline.parse(token.content, md, env, token.children);
      return token.children;
    };
    // An address longer than its paragraph comes from a definition elsewhere.
    defined += Math.max(0, addressCharacters(read()) - token.content.length);
    if (defined <= MAX_DEFINED_CHARACTERS) continue;
    env.references = {};
    read();
  }
});

const addressCharacters = (tokens: readonly Token[]) =>
  tokens.reduce(
    (sum, token) => sum + String(token.attrGet('href') ?? token.attrGet('src') ?? '').length,
    0,
  );

/** Looks at each line once: code that streams in is read again with each piece. */
function hasEndlessLine(text: string): boolean {
  for (let start = 0; text.length - start > MAX_PARAGRAPH_LENGTH; ) {
    const end = text.indexOf('\n', start);
    if (end < 0 || end - start > MAX_PARAGRAPH_LENGTH) return true;
    start = end + 1;
  }
  return false;
}

/** Resolves what is written as "&amp;" and the like. */
export const decode = (text: string) => markdown.utils.unescapeAll(text.replaceAll('\\', '\\\\'));

/** A text that was read, in the blocks that stand below one another. */
export interface MarkdownBlockState {
  source: string;
  blocks: readonly MarkdownNode[];
  /** Something in it, such as the address of a link, holds for the whole text. */
  hasDocumentScopedDefinition: boolean;
  /** More of it is to come. */
  isGrowing: boolean;
}

const NO_TEXT: MarkdownBlockState = {
  source: '',
  blocks: [],
  hasDocumentScopedDefinition: false,
  isGrowing: false,
};

/**
 * How many of the blocks are done, whatever comes. In a line that is not, "2" may become "2.", which
 * belongs to the list above.
 */
function countFinished(source: string, blocks: readonly MarkdownNode[]): number {
  const isInLastLine = !source.includes('\n', blocks.at(-1)?.start);
  return Math.max(0, blocks.length - (isInLastLine ? 2 : 1));
}

/**
 * Reads a text. Where it only goes on from the previous one, the blocks at its end alone are read
 * again. What has not changed stays the same object.
 */
export function nextMarkdownBlocks(
  source: string,
  previous = NO_TEXT,
  isGrowing = false,
): MarkdownBlockState {
  const known = source.startsWith(previous.source) ? previous : NO_TEXT;
  if (source.length === known.source.length && isGrowing === known.isGrowing) return known;
  const end =
    source.length > MAX_TEXT_LENGTH
      ? source.lastIndexOf('\n', MAX_TEXT_LENGTH) + 1 || MAX_TEXT_LENGTH
      : source.length;

  const count = known.hasDocumentScopedDefinition ? 0 : countFinished(known.source, known.blocks);
  const finished = known.blocks.slice(0, count);
  const start = count > 0 ? (known.blocks[count]?.start ?? 0) : 0;
  const readFrom = (place: number) => {
    const text = source.slice(place, end);
    return splitMarkdownBlocks(isGrowing ? finishMarks(text) : text, place);
  };
  const tail = readFrom(start);
  // Definitions hold for the text before them, too: then all of it is read anew.
  const isWhole = start === 0 || !tail.hasDocumentScopedDefinition;
  const { blocks, hasDocumentScopedDefinition } = isWhole ? tail : readFrom(0);
  if (end < source.length) blocks.push(plainBlock(source.slice(end), end));
  const before = isWhole ? finished : [];
  const kept = keepChildren(known.blocks.slice(before.length), blocks);
  return {
    source,
    blocks: [...before, ...(kept as MarkdownNode[])],
    hasDocumentScopedDefinition,
    isGrowing,
  };
}

const plainBlock = (text: string, start: number): MarkdownNode => ({
  tag: 'plain',
  attributes: {},
  children: [text],
  start,
  end: start + text.length,
});

/** Reads the blocks of a text that begins at `offset` of the source. */
function splitMarkdownBlocks(text: string, offset: number) {
  const env: Env = {};
  const tokens = markdown.parse(text, env);
  const lines = [0];
  for (const { index, 0: mark } of text.matchAll(/\r\n?|\n/g)) lines.push(index + mark.length);
  const offsetOf = (line: number) => offset + (lines[line] ?? text.length);
  const lineAt = (line: number) => text.slice(lines[line], lines[line + 1]);

  const blocks: MarkdownNode[] = [];
  let builder = new TreeBuilder();
  let [start, isTooDeep] = [offset, false];
  const finish = (end: number) => {
    const [block] = builder.children;
    if (isTooDeep) blocks.push(plainBlock(text.slice(start - offset, end - offset), start));
    else if (typeof block === 'object') blocks.push({ ...block, start, end });
    builder = new TreeBuilder();
    isTooDeep = false;
  };
  for (const token of tokens) {
    if (token.level === 0 && token.nesting >= 0 && !builder.isOpen) {
      const next = token.map ? offsetOf(token.map[0]) : offset + text.length;
      finish(next);
      start = next;
    }
    isTooDeep ||= token.level >= MAX_NESTING - 1;
    addToken(builder, token, { offsetOf, lineAt });
  }
  finish(offset + text.length);
  return { blocks, hasDocumentScopedDefinition: Boolean(env.references ?? env.footnotes) };
}

/** How many rows of a table were left for later; see `readLaterRows`. */
export const countLaterRows = ({ attributes: { laterRows } }: MarkdownNode): number =>
  laterRows ? String(laterRows).trimEnd().split('\n').length : 0;

/** The next rows of a long table, behind those that it has. */
export function readLaterRows(table: MarkdownNode, count: number): MarkdownNode[] {
  const { head, laterRows, laterStart } = table.attributes;
  const lines = String(laterRows).trimEnd().split('\n');
  const found: MarkdownNode[] = [];
  let start = Number(laterStart);
  for (let line = 0; line < Math.min(count, lines.length); line += ROWS_AT_ONCE) {
    const rows = lines.slice(line, line + ROWS_AT_ONCE).join('\n');
    const [part] = splitMarkdownBlocks(`${head}${rows}`, start - String(head).length).blocks;
    const body = part?.children.at(-1);
    if (typeof body === 'object') found.push(...(body.children as MarkdownNode[]));
    start += rows.length + 1;
  }
  return found;
}

/** Whether the last line of a fence is its end: the same signs as its beginning, or more of them. */
function hasClosedFence({ markup }: Token, lastLine: string): boolean {
  const [, mark = ''] = /^[\s>]*(`+|~+)\s*$/.exec(lastLine) ?? [];
  return markup !== '' && mark.startsWith(markup);
}

/** Elements of HTML that may hold blocks of Markdown between their two ends. */
const AROUND_BLOCKS = new Set(['blockquote', 'details', 'div']);

interface Lines {
  offsetOf(line: number): number;
  lineAt(line: number): string;
}

function addToken(builder: TreeBuilder, token: Token, { offsetOf, lineAt }: Lines): void {
  const { type, map, content, nesting } = token;
  const place = map ? { start: offsetOf(map[0]), end: offsetOf(map[1]) } : {};
  const isEndless = type === 'html_block' && content.length > MAX_PARAGRAPH_LENGTH;
  if (isEndless || (type === 'fence' && hasEndlessLine(content))) {
    builder.add({ tag: 'plain', attributes: {}, children: [content], ...place });
  } else if (type === 'inline') addParagraph(builder, token);
  else if (type === 'html_block') {
    if (!builder.isOpen) builder.open({ tag: 'html', attributes: {}, ...place });
    readHtml(content, builder, decode);
    builder.closeHtmlExcept(AROUND_BLOCKS);
    if (builder.isIn('html')) builder.close();
  } else if (type === 'fence' || type === 'code_block') {
    const [language = ''] = decode(token.info).trim().split(/\s/);
    const code = content.replace(/\n$/, '');
    const [first, end] = map ?? [0, 0];
    const isClosed = end - first > 1 && hasClosedFence(token, lineAt(end - 1));
    if (language === 'math' && isClosed) {
      builder.add({ tag: 'math', attributes: { isBlock: true }, children: [code], ...place });
    } else {
      const attributes = { language, code, isClosed };
      builder.add({ tag: 'fence', attributes, children: [], ...place });
    }
  } else if (type === 'footnote_block_open') {
    builder.open({ tag: 'ol', attributes: { className: 'footnotes' } });
  } else if (type === 'footnote_open') {
    builder.open({ tag: 'li', attributes: { 'data-footnote': numberOf(token) } });
  } else if (type === 'table_open' && token.meta) {
    const { head, rows, line } = token.meta as unknown as LaterRows;
    const attributes = { head, laterRows: rows, laterStart: offsetOf(line) };
    builder.open({ tag: 'table', attributes, ...place });
  } else if (nesting > 0) {
    builder.open({ tag: token.tag, attributes: attributesOf(token), ...place });
  } else if (nesting < 0) builder.close();
  else addInline(builder, token);
}

function addParagraph(builder: TreeBuilder, { content, children }: Token): void {
  if (content.length > MAX_PARAGRAPH_LENGTH) {
    builder.add({ tag: 'plain', attributes: {}, children: [content] });
    return;
  }
  const [first] = children ?? [];
  const task = builder.isIn('li', 'p') && /^\[([ xX])\]\s/.exec(first?.content ?? '');
  if (first && task) {
    builder.add({ tag: 'task', attributes: { isDone: task[1] !== ' ' }, children: [] });
    first.content = first.content.slice(task[0].length);
  }
  for (const child of children ?? []) addInline(builder, child);
}

function addInline(builder: TreeBuilder, token: Token): void {
  const { type, tag, content, nesting } = token;
  if (type === 'html_inline') readHtml(content, builder, decode);
  else if (type === 'softbreak') builder.add('\n');
  else if (type === 'code_inline') builder.add({ tag, attributes: {}, children: [content] });
  else if (type === 'math') {
    builder.add({ tag: 'math', attributes: { isBlock: token.block }, children: [content] });
  } else if (type === 'footnote_ref') {
    builder.add({ tag: 'footnote', attributes: { number: numberOf(token) }, children: [] });
  } else if (type === 'image') {
    const alt = token.children?.map((child) => child.content).join('') ?? '';
    builder.add({ tag, attributes: { ...attributesOf(token), alt }, children: [] });
  } else if (nesting > 0) builder.open({ tag, attributes: attributesOf(token) });
  else if (nesting < 0) builder.close();
  else if (tag) builder.add({ tag, attributes: {}, children: [] });
  else builder.add(content);
}

const numberOf = ({ meta }: Token) => Number(meta?.id) + 1;

function attributesOf({ attrs }: Token): MarkdownNode['attributes'] {
  return Object.fromEntries(
    (attrs ?? []).map(([name, value]) =>
      name === 'style' ? ['align', String(value).replace('text-align:', '')] : [name, value],
    ),
  );
}
