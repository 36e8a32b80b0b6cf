/** Texts of the scripted model for prompts that call no tool. */

export const HELP = `I am the development model of Tessary. I follow simple instructions and use the real tools for them, so you can see how everything works together. For example:

- **Look around:** “list the files”, “read package.json”, “search for TODO”
- **Search the web**, where the model may: “search the web for tide tables”
- **Change something:** “write hello.txt with Hello”, “replace Hello with Good morning in hello.txt”
- **Run something:** “run npm test”
- **Have something made:** “draw a fox and an owl”, “change the picture to a winter night”, “film waves at the harbour”, “write a plugin”
- **Work together:** “ask me which colour”, “make a plan for a new page”, “delegate read README.md”
- **See how answers look:** “show markdown”, “write a long answer”, “think about the weather”
- **Try what can go wrong:** “fail with 429”, “break the stream”, “be slow”

Join several with “then”, or write one on each line.`;

/** Pages that a search of the web finds. They are made up, like their addresses. */
export function webPages(query: string): { url: string; title: string }[] {
  // Spaces become hyphens before the encoding, or they would turn into "%20": "Tide Tables" gives
  // "tide-tables". A slash in the query is encoded, so the query stays one segment of the path.
  const path = encodeURIComponent(query.toLowerCase().replace(/\s+/g, '-'));
  // The result depends on the query alone. The same search therefore finds the same three pages
  // when a script is played again.
  return [
    { url: `https://www.example.com/guide/${path}`, title: `A short guide to ${query}` },
    { url: `https://docs.example.org/${path}`, title: `${query}: the reference` },
    { url: `https://forum.example.net/t/${path}`, title: `What people ask about ${query}` },
  ];
}

/**
 * One paragraph without markup, so it can be cut at its spaces and still read properly at every
 * moment.
 */
export const SLOW_WORDS =
  'This answer takes its time. You can watch it grow word by word, write the next message while it runs, send a correction in the middle of it, or stop it whenever you have seen enough of it.';

/**
 * The topic is put in as it stands and gets a full stop behind it, so it should be a phrase such
 * as "the weather". The blank lines divide the text into four paragraphs.
 */
export const thoughtsOn = (topic: string) =>
  `What is this about? ${topic}. Before I answer, I want to know what would make a good answer.

There are two ways to go about it. The first is to collect everything that is known and to sort it. That is thorough, but most of it will not matter. The second is to begin with the part that decides the rest, and to look further only where it leaves a question open.

The second way is better here. What decides the rest? Probably the first thing that someone would notice if it were wrong. So I start there, and check afterwards whether something important was left out.

Nothing speaks against that. I can keep the answer short.`;

/** A plan whose list can be carried out as it stands. */
export function planFor(topic: string, isInstruction: boolean): string {
  // "a new page" gives notes/a-new-page.md. Letters and digits of every script are kept, and each
  // run of other characters, slashes included, becomes one hyphen, so the topic cannot add a
  // folder. The hyphens at the ends are removed after the cut to 40, because the cut itself can
  // leave one there.
  const file = `notes/${topic
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .slice(0, 40)
    .replace(/^-|-$/g, '')}.md`;
  // The steps are worded so that readInstructions understands them. A topic that is an instruction
  // becomes a step itself; otherwise a note is written and read back. Double quotes in the topic
  // turn into single ones, since the note's text stands in double quotes and would end too early.
  const steps = isInstruction
    ? [`${topic.charAt(0).toUpperCase()}${topic.slice(1)}`]
    : [`Write \`${file}\` with "Notes on ${topic.replaceAll('"', "'")}"`, `Read \`${file}\``];
  // The headings are what makes pieces treat this text as a document and keep only the list, so
  // the sentences around it are not taken for steps. For "a new page" that leaves three: list the
  // files, write the note, read it.
  return `# ${topic.charAt(0).toUpperCase()}${topic.slice(1)}

The work begins with a look at what is there, and ends when its result can be seen.

## Steps

${['List the files', ...steps].map((step, index) => `${index + 1}. ${step}`).join('\n')}

## Check

Everything above was done, and nothing else was changed.`;
}

/**
 * Inside this template literal, backticks and "${" need a backslash and each backslash of the
 * formula is doubled. A "$" before anything but a brace can stand as it is.
 */
export const SHOWCASE = `Here is what an answer can hold.

## Text

Words can be *emphasised*, **strong**, ~~struck out~~ or \`code\`, and they can [lead somewhere](https://example.com).

> A quotation stands on its own.

1. First things first
2. Then the rest
   - with something inside
   - and something more

- [x] Done
- [ ] Still to do

## Code

\`\`\`ts
interface Greeting {
  name: string;
  loud?: boolean;
}

export function greet({ name, loud = false }: Greeting): string {
  const words = \`Hello, \${name}\`;
  return loud ? \`\${words.toUpperCase()}!\` : words;
}
\`\`\`

\`\`\`diff
- const colour = 'grey';
+ const colour = 'amber';
\`\`\`

## Table

| Season | Days | Average |
|:-------|-----:|:-------:|
| Spring |   92 |  9.4 °C |
| Summer |   94 | 18.1 °C |
| Autumn |   90 |  9.9 °C |

## Mathematics

The roots of $ax^2 + bx + c = 0$ are

$$
x = \\frac{-b \\pm \\sqrt{b^2 - 4ac}}{2a}
$$`;

/**
 * In each row the title comes first and the paragraphs follow. ESSAY relies on that order, but not
 * on the number of paragraphs.
 */
const CHAPTERS = [
  [
    'Begin with the question',
    'Every good piece of work answers a question. When the question is vague, the work becomes vague too, and nobody can say when it is finished. It pays to write the question down in one sentence and to read it aloud.',
    'Often the sentence changes while it is read. That is not a loss of time; it is the cheapest moment to change direction.',
  ],
  [
    'Make it small',
    'A small step can be seen whole. It can be tried, judged and taken back. Ten small steps reach further than one leap, because each of them starts from firm ground.',
    'The art lies in cutting the work so that every piece is worth something by itself. A piece that only makes sense together with four others is not small, only incomplete.',
  ],
  [
    'Look at the result',
    'It is tempting to go on as soon as something seems to work. A short look saves a long search: does it do what was asked, does it do it for the odd cases as well, and would someone else understand it tomorrow?',
    'Whoever looks closely finds something almost every time. Most of it is quickly mended while everything is still fresh.',
  ],
  [
    'Leave it tidy',
    'Work is read more often than it is written. Names that say what they mean, a note where something is surprising, and nothing left lying around that is no longer needed: that is a courtesy to the next person, who may be you.',
    'Tidying has an end. It is reached when the next change would only make things different, not better.',
  ],
];

/**
 * Each entry becomes a block of its own through the blank lines of the last join; with four
 * chapters of two paragraphs that makes 16. The closing list is joined with single line breaks
 * first, so that it stays one block. Its titles come from CHAPTERS too, so a new chapter appears
 * in both places and is numbered by its position.
 */
export const ESSAY = [
  '# On working calmly',
  'This is a long answer. It shows how the conversation scrolls along, how it stops when you scroll back, and how quickly you can find your place again.',
  ...CHAPTERS.flatMap(([title, ...paragraphs], index) => [
    `## ${index + 1}. ${title}`,
    ...paragraphs,
  ]),
  '## In short',
  CHAPTERS.map(([title]) => `- ${title}`).join('\n'),
].join('\n\n');
