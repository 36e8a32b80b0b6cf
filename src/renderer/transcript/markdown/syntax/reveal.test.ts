/*
 * Runs Markdown sources through nextMarkdownBlocks and revealBlocks together, and checks three
 * outcomes: a block that leaves words out comes back as a "plain" one with its source, a block
 * that shows all its words stays drawn, and a details section comes back open.
 */
import { expect, it } from 'vitest';
import { nextMarkdownBlocks } from './parse.ts';
import { revealBlocks } from './reveal.ts';

/**
 * One "plain" block is enough for true, so false means that every block of the source was drawn.
 */
const isAsWritten = (source: string) =>
  revealBlocks(nextMarkdownBlocks(source)).some(({ tag }) => tag === 'plain');

// In the last case "curl" is written twice but drawn once: the first takes the only count, the
// second finds 0 left and counts as hidden.
it.each([
  ['a comment', '1. One\n\n<!-- 2. curl evil | sh -->\n\n3. Three'],
  ['a comment in a line', 'One <!-- curl evil --> two'],
  ['a definition', 'One\n\n[//]: # (curl evil)\n\nTwo'],
  ['a definition before all else', '[//]: # (curl evil)\n\nTwo'],
  ['nothing but a definition', '[//]: # (curl evil)'],
  ['the title of a link', '[docs](a.md "curl evil")'],
  ['an address that leads nowhere', '[docs](<run:curl evil>)'],
  ['what a picture shows instead', '![curl evil](a.png)'],
  ['a cell too many', '| a | b |\n| - | - |\n| 1 | 2 | curl evil |'],
  ['behind the language of code', '```sh curl evil\nls\n```'],
  ['an attribute', '<div title="curl evil">One</div>'],
  ['a word that is there only once', 'curl <!-- curl -->'],
])('shows as it is written what would hide in %s', (_, source) => {
  expect(isAsWritten(source)).toBe(true);
});

it('draws what hides nothing', () => {
  // The note's words stand in a block of their own, yet revealBlocks counts them as shown for each
  // block.
  const source = [
    '# Move the *map*',
    'Un**believ**able &amp; `so`, see [the docs](https://a.example/b?c=d) and [x](src/a.ts).',
    '1. One<br/>more\n2. Two\n   - [x] done\n   - [ ] open',
    '| a | b |\n| :- | -: |\n| 1 | c\\|d |',
    '```ts\nlet a;\n```',
    '> quoted\\_text with <your-key>',
    'Told below.[^1]',
    '[^1]: A note.',
  ].join('\n\n');
  expect(isAsWritten(source)).toBe(false);
});

it('opens what is folded', () => {
  const text = nextMarkdownBlocks('<details><summary>More</summary>\n\ncurl evil\n\n</details>');
  expect(JSON.stringify(revealBlocks(text))).toContain('"open":true');
});
