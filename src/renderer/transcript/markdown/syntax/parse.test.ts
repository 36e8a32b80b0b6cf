/*
 * Holds the Markdown reader to three things: a source gives the expected tree, a text read in
 * growing pieces ends up the same as one read at once, and huge or deeply nested texts stay
 * bounded in time and output. Trees are compared as strings through `show` where their shape
 * matters, and as objects where places or identity do. In the growing tests the state returned by
 * one call goes into the next as its previous text, so the order of those calls matters.
 */
import process from 'node:process';
import { describe, expect, it } from 'vitest';
import { type MarkdownBlockState, nextMarkdownBlocks } from './parse.ts';
import type { MarkdownChild } from './tree.ts';

/** A part as HTML without its attributes' quotes; what is ours in the same form. */
function show(part: MarkdownChild): string {
  // Text is not escaped, so "Map<K, V>" kept as words looks like a tag here; what gives it away is
  // the missing closing tag.
  if (typeof part === 'string') return part;
  const { tag, attributes, children } = part;
  const pairs = Object.entries(attributes).map(([name, value]) => ` ${name}=${value}`);
  // Every element gets a closing tag, even an empty one, hence "<br></br>" in the expected texts.
  return `<${tag}${pairs.join('')}>${children.map(show).join('')}</${tag}>`;
}

/**
 * Blocks are joined by line breaks, but one inside an expected text may also come from the source,
 * as between <details> and its paragraph. The places `start` and `end` don't show.
 */
const read = (source: string) => nextMarkdownBlocks(source).blocks.map(show).join('\n');

describe('reads', () => {
  it.each([
    ['a price, no formula', 'from $5 to $10', '<p>from $5 to $10</p>'],
    [
      'formulas in a line',
      'so $x$ or \\(y\\)',
      '<p>so <math isBlock=false>x</math> or <math isBlock=false>y</math></p>',
    ],
    ['a large one in a sentence', 'so \\[x\\] is', '<p>so <math isBlock=true>x</math> is</p>'],
    ['a formula in a fence', '```math\nx^2\n```', '<math isBlock=true>x^2</math>'],
    ['a formula that is code', '`$x$` \\\\(y)', '<p><code>$x$</code> \\(y)</p>'],
    ['one without its end', '\\[ x\n\nmore', '<p>[ x</p>\n<p>more</p>'],
    ['HTML that is known', '<b onclick="x()">a</b><br>', '<p><b>a</b><br></br></p>'],
    ['HTML that closes itself', 'a<br/>b<br />c', '<p>a<br></br>b<br></br>c</p>'],
    ['words in angle brackets', 'Map<K, V> <your-key>', '<p>Map<K, V> <your-key></p>'],
    ['HTML that would act', '<iframe src="x"></iframe>a<form>b', '<html>ab</html>'],
    ['an element left open', '<b>a\n\nb', '<p><b>a</b></p>\n<p>b</p>'],
    [
      'Markdown between HTML',
      '<details>\n\n*a*\n\n</details>\n\nb',
      '<html><details>\n<p><em>a</em></p></details>\n</html>\n<p>b</p>',
    ],
    ['a task', '- [x] a', '<ul><li><p><task isDone=true></task>a</p></li></ul>'],
    ['emphasis without blanks', '**注意：**不要', '<p><strong>注意：</strong>不要</p>'],
    ['emphasis around marks', '**「重要」**です', '<p><strong>「重要」</strong>です</p>'],
    ['half a fence', '```ts\na', '<fence language=ts code=a isClosed=false></fence>'],
    [
      'a fence that holds the end of another',
      '````md\n```',
      '<fence language=md code=``` isClosed=false></fence>',
    ],
    ['a link defined below', '[a]\n\n[a]: b.md', '<p><a href=b.md>a</a></p>'],
  ])('%s', (_, source, expected) => {
    expect(read(source)).toBe(expected);
  });
});

describe('while a text grows', () => {
  // The definition comes last, so "[x]" becomes a link only when blocks after it have long been
  // read, which forces a reading from the start. "Heading" is likewise a paragraph until a dash
  // stands below it.
  const SOURCE = [
    'One *two*',
    '- a\n- b\n  - c\n- d',
    '| a | b |\n| - | - |\n| 1 | 2 |\n| 3 | 4 |',
    '```ts\nlet a;\n\nlet b;\n```',
    'See [x] and $y$',
    'Heading\n---',
    '> quoted\n> more',
    '[x]: https://a.example\n',
  ].join('\n\n');

  /** Every state that the text goes through, some characters at a time. */
  function* growing(source: string, isGrowing = false) {
    // Starts undefined, which makes the first call begin from the empty text.
    let text: MarkdownBlockState | undefined;
    for (let end = 1; end <= source.length; end += 1) {
      // One more character each time, with the last state handed on. This takes the path that
      // reads only the end of the text again.
      text = nextMarkdownBlocks(source.slice(0, end), text, isGrowing);
      yield text;
    }
  }

  it('is the same as a text that came at once', () => {
    for (const { source, blocks } of growing(SOURCE)) {
      // Compared at every length, not just at the end, and against a reading without a previous
      // state. `start` and `end` of the blocks count too.
      expect(blocks).toEqual(nextMarkdownBlocks(source).blocks);
    }
  });

  it('is the same, whatever stands below one another', () => {
    // Lines that change what their neighbours mean: a fence, a rule that may underline a heading,
    // an indented line. The empty one is listed three times among 24, so it is drawn more often
    // than the others.
    const LINES = [
      ...[
        '1. a',
        '1. b',
        '2) c',
        '- d',
        '   e',
        '> f',
        '> - g',
        '',
        '',
        '',
        '**h** i',
        '# j',
        '`p` [q](r)',
        '**s',
      ],
      ...[
        '```',
        '---',
        '| k | l |',
        '| - | - |',
        '    m',
        '<div>',
        '</div>',
        'n',
        '* o',
        '- [ ] p',
      ],
    ];
    // Always the same texts: a fault that was found can be found again.
    let seed = 1;
    const random = (below: number) => {
      // Stays within exact integers, as the product is below 2^47. From seed 1 the first value is
      // 48,271, and 48,271 % 24 = 7 picks an empty line.
      seed = (seed * 48_271) % 2_147_483_647;
      return seed % below;
    };
    for (let times = 0; times < 400; times += 1) {
      const source = Array.from({ length: 6 }, () => LINES[random(LINES.length)]).join('\n');
      const whole = nextMarkdownBlocks(source);
      // Spreading runs the generator to its end, and the last state is the one for the full
      // source. The second argument of `expect` prints the source when a case fails.
      expect([...growing(source)].at(-1), source).toEqual(whole);
      // As it is on screen, where marks that are still open don't show.
      expect(nextMarkdownBlocks(source, [...growing(source, true)].at(-1)), source).toEqual(whole);
    }
  });

  it.each([
    ['**bold wor', '<strong>bold wor</strong>'],
    ['**bold ', '<strong>bold</strong>'],
    ['**bold*', '<strong>bold</strong>'],
    ['so `co', 'so <code>co</code>'],
    ['**see `co', '<strong>see <code>co</code></strong>'],
    ['so **', 'so'],
    ['so `', 'so'],
    ['so <br', 'so'],
    ['so *sl', 'so <em>sl</em>'],
    ['so ~~ol~', 'so <s>ol</s>'],
    ['***both', '<em><strong>both</strong></em>'],
    ['so [', 'so'],
    ['so [a li', 'so a li'],
    ['so [a link]', 'so a link'],
    ['so [a link](https://exa', 'so a link'],
    ['so ![a picture](https://exa', 'so'],
    ['`a` **b** <i>c</i>', '<code>a</code> <strong>b</strong> <i>c</i>'],
    ['2 ** 3 and a`b and \\*\\*c', '2 ** 3 and a`b and **c'],
  ])('shows "%s" without marks that are still open', (source, expected) => {
    const text = nextMarkdownBlocks(source, undefined, true);
    expect(text.blocks.map(show)).toEqual([`<p>${expected}</p>`]);
    // The same source, now no longer growing, must be read again although its length is unchanged:
    // open marks then show as they are written.
    expect(nextMarkdownBlocks(source, text).blocks).toEqual(nextMarkdownBlocks(source).blocks);
  });

  it('shows the box of a task at once', () => {
    // Each of these beginnings gives one empty item, so a half-written bracket never appears as
    // text.
    for (const source of ['- [', '- [ ', '- [x', '- [x]', '- [x] ']) {
      expect(nextMarkdownBlocks(source, undefined, true).blocks.map(show)).toEqual([
        '<ul><li></li></ul>',
      ]);
    }
  });

  it('leaves code as it is written', () => {
    // An open fence within a list item. Closing the "**" here would put signs into the code that
    // nobody wrote.
    const fence = '- a\n  ```py\n  f(**a';
    expect(nextMarkdownBlocks(fence, undefined, true).blocks).toEqual(
      nextMarkdownBlocks(fence).blocks,
    );
  });

  it('keeps what is finished as the same objects', () => {
    const start = nextMarkdownBlocks('First\n\n- a\n- b');
    const more = nextMarkdownBlocks('First\n\n- a\n- b\n- c\n\nLast', start);
    // The list begins before the last line, so only the last block counts as unfinished. The
    // paragraph is carried over without being read again.
    expect(more.blocks[0]).toBe(start.blocks[0]);
    // The list itself is read again, since it gained an item, yet its unchanged first item must
    // remain the same object.
    expect(more.blocks[1]?.children[0]).toBe(start.blocks[1]?.children[0]);
    // This text doesn't begin with the previous one, so nothing of the old state may remain.
    expect(nextMarkdownBlocks('Other', more).blocks).toHaveLength(1);
  });
});

it('tells where blocks stand in the source, whatever ends its lines', () => {
  const source = 'One\r\n\r\n- two\r\n- three\r\n\r\nfour';
  // A block reaches to the start of the next, blank lines included: "One" ends at 7, after two
  // breaks of two characters each. Counting "\r\n" as one character would shift every later place.
  const places = nextMarkdownBlocks(source).blocks.map(({ start, end }) =>
    source.slice(start, end),
  );
  expect(places).toEqual(['One\r\n\r\n', '- two\r\n- three\r\n\r\n', 'four']);
});

describe('is quick with', () => {
  const many = (text: string, times: number) => text.repeat(times);
  it.each([
    ['2,000 quotations in one another', many('>', 2000)],
    ['lists without end', Array.from({ length: 1000 }, (_, n) => `${many('  ', n)}- a`).join('\n')],
    ['lists in one line', `${many('- ', 5000)}a`],
    ['a line of 5 MB', many('word ', 1_000_000)],
    ['a table of 10,000 rows', `|a|b|\n|-|-|\n${many('|x|y|\n', 10_000)}`],
    ['formulas that only begin', many('\\[ a\n', 10_000)],
    ['emphasis that only begins', many('*a **a ', 3000)],
    ['links that only begin', many('[a](', 5000)],
    ['HTML that only begins', `<div>${many('<!-- <a ', 50_000)}`],
    ['definitions', `${many('[a]: b\n', 10_000)}\n[a]`],
  ])('%s', (_, source) => {
    // The processor's time: a busy machine may need longer by the clock.
    const begun = process.cpuUsage();
    const { blocks } = nextMarkdownBlocks(source);
    // `cpuUsage` counts in microseconds, so the limit is two seconds.
    expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
    expect(blocks.length).toBeGreaterThan(0);
  });

  it('writes out a long address for some links only', () => {
    const links = `${many('[a] ', 20)}\n\n`;
    // Each paragraph would carry 20 × 15,000 = 300,000 characters of addresses, 300 million in
    // all. The first one already passes the limit of 100,000, so the definitions are dropped and
    // its links show as "[a]".
    const text = read(`[a]: ${many('b', 15_000)}\n\n${many(links, 1000)}`);
    expect(text.length).toBeLessThan(500_000);
  });

  it('puts only so many elements of HTML into one another', () => {
    // 3,000 tags make about 15,000 characters, below the length at which HTML shows as plain text,
    // so it is the nesting that gets limited here. The text inside must still come through.
    const deepest = read(`${many('<div>', 3000)}x`);
    expect(deepest.match(/<div>/g)?.length).toBeLessThan(200);
    expect(deepest).toContain('x');
  });

  it('shows what lies too deep as it is written', () => {
    // 60 quotations exceed the 50 that may lie in one another. The whole block then falls back to
    // its source, so the words at the bottom aren't lost.
    expect(read(`${many('>', 60)} secret`)).toBe(`<plain>${many('>', 60)} secret</plain>`);
  });
});
