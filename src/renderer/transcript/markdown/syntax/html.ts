import type { TreeBuilder } from './tree.ts';

/*
 * A text may contain HTML. Only the elements and attributes named here come through, and each is
 * made anew from its name, so whatever else stands in a text cannot become part of the page.
 */

const PLAIN =
  'b i u strong em code tt ins del s strike sub sup q samp var kbd mark small dfn cite bdo ruby rt ' +
  'rp pre blockquote ul li dl dt dd thead tbody tfoot caption figure figcaption summary span br hr wbr';
const ALIGNED = 'p div h1 h2 h3 h4 h5 h6 table tr';

const MARKDOWN_SANITIZE_SCHEMA = new Map<string, readonly string[]>([
  ...PLAIN.split(' ').map((tag) => [tag, []] as const),
  ...ALIGNED.split(' ').map((tag) => [tag, ['align']] as const),
  ['a', ['href', 'title']],
  ['abbr', ['title']],
  ['audio', ['src']],
  ['details', ['open']],
  ['img', ['src', 'alt', 'title', 'width', 'height']],
  ['ol', ['start']],
  ['source', ['src', 'type']],
  ['td', ['align', 'colSpan', 'rowSpan']],
  ['th', ['align', 'colSpan', 'rowSpan']],
  ['video', ['src', 'poster']],
]);
const EMPTY = new Set(['br', 'hr', 'img', 'source', 'wbr']);

/**
 * Elements that are removed without a trace. Any other name in angle brackets is a word, such as
 * "<your-key>".
 */
const REMOVED = new Set(
  (
    'article aside base body button center col colgroup embed font footer form frame frameset head ' +
    'header html iframe input label link main meta nav noscript object picture section svg template'
  ).split(' '),
);

const TAG = /<!--.*?-->|<(\/?)([a-z][a-z0-9-]*)((?:\s[^<>]*)?)\/?>/gis;
const ATTRIBUTE = /([a-z-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+)))?/gi;

type Decode = (text: string) => string;

function attributesOf(tag: string, source: string, decode: Decode) {
  const attributes: Record<string, string | boolean> = {};
  for (const [, written = '', double, single, bare] of source.matchAll(ATTRIBUTE)) {
    const name = MARKDOWN_SANITIZE_SCHEMA.get(tag)?.find(
      (known) => known.toLowerCase() === written.toLowerCase(),
    );
    if (name) attributes[name] = name === 'open' || decode(double ?? single ?? bare ?? '');
  }
  return attributes;
}

/** Puts HTML into a tree. `decode` resolves what is written as "&amp;" and the like. */
export function readHtml(html: string, builder: TreeBuilder, decode: Decode): void {
  let done = 0;
  for (const match of html.matchAll(TAG)) {
    const [whole, slash, name = '', attributes = ''] = match;
    const tag = name.toLowerCase();
    const isKnown = MARKDOWN_SANITIZE_SCHEMA.has(tag);
    if (tag && !isKnown && !REMOVED.has(tag)) continue;
    if (match.index > done) builder.add(decode(html.slice(done, match.index)));
    done = match.index + whole.length;
    if (!isKnown) continue;
    const node = { tag, attributes: attributesOf(tag, attributes, decode) };
    if (slash) builder.closeHtml(tag);
    else if (EMPTY.has(tag)) builder.add({ ...node, children: [] });
    else builder.open(node, true);
  }
  if (done < html.length) builder.add(decode(html.slice(done)));
}
