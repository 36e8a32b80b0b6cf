/** Something that the scripted model can be told to do. */
export type Instruction =
  | { do: 'read'; paths: string[] }
  | { do: 'list'; path: string }
  | { do: 'find'; pattern: string }
  | { do: 'search'; text: string; path?: string }
  | { do: 'searchWeb'; query: string }
  | { do: 'write'; path: string; text: string }
  /** Without `from`, the new text goes to the end of the file. */
  | { do: 'edit'; path: string; from?: string; to: string }
  | { do: 'run'; command: string }
  | { do: 'ask'; question: string; options: string[] }
  | { do: 'plan'; topic: string }
  | { do: 'think'; topic: string }
  | { do: 'delegate'; task: string }
  | { do: 'skill'; ids: string[] }
  /** With `again`, the last picture is to be changed. */
  | { do: 'draw'; prompts: string[]; again?: true }
  | { do: 'film'; prompt: string }
  /** Any tool, such as a plugin's, by its name or the end of it. */
  | { do: 'use'; tool: string; args: string }
  /** With `times`, only that often in the same place; then the script goes on. */
  | { do: 'fail'; reason: string; times: number }
  | { do: 'break'; times: number }
  | { do: 'slow'; seconds: number }
  | { do: 'essay' }
  | { do: 'showcase' }
  | { do: 'say'; text: string };

/**
 * The named groups of a match. A group that took no part is undefined, which is why the readers
 * below give defaults.
 */
type Words = Record<string, string | undefined>;

/** A path is quoted, has a point or a slash in it, or is one of the names that have neither. */
const PATH = '`[^`]+`|"[^"]+"|@?[^\\s,`"]*[./][^\\s,`"]*|(?:Make|Docker|Rake)file|LICENSE';
/**
 * The added group keeps the alternatives of PATH together, so that a "?" or "$" behind it applies
 * to the whole path. Only the capital letters PATH are replaced, and the s flag lets "." run
 * across line breaks in texts.
 */
const pathPattern = (text: string) => new RegExp(text.replaceAll('PATH', `(?:${PATH})`), 'is');

/** The first row that fits decides; what it reads may still be nothing it can use. */
const GRAMMAR: [RegExp, (words: Words) => Instruction | undefined][] = [
  [
    /^(?:write|create|make|build)(?: me)? a(?: new)? plugin(?: (?:that|which|to|for|with) (?<purpose>.+))?$/is,
    ({ purpose = '' }) => {
      // All else about the plugin is for its author to write.
      const kind = /\btool\b/i.test(purpose) ? 'agent-tool-basic' : 'panel-basic';
      const args = { template: kind, directory: 'my-plugin', name: 'My plugin' };
      return { do: 'use', tool: 'PluginScaffold', args: JSON.stringify(args) };
    },
  ],
  [
    pathPattern(
      "^(?:read|open|view|cat|look at|explain|summari[sz]e|what(?:'s| is) in|show(?: me)?) (?<paths>(?:the )?(?:PATH|readme).*)$",
    ),
    ({ paths = '' }) => {
      // A bare "readme" has no point and would not count as a path, so it gets its ending first;
      // the lookahead leaves "README.txt" alone. The quoted forms come first in PATH, which keeps
      // `b c.ts` one path despite its space.
      const named = paths.replace(/\breadme\b(?!\.)/i, 'README.md').match(new RegExp(PATH, 'gi'));
      // "read readmes" fits the row but holds no path. Giving undefined lets readInstruction try
      // the rows below.
      return named ? { do: 'read', paths: named.map(pathOf) } : undefined;
    },
  ],
  [
    pathPattern(
      '^(?:ls|(?:list|show)(?: me)?(?: all)?(?: the)? (?:files|folder|directory|project))' +
        '(?: (?:in|of|inside|under))?(?: (?<path>PATH|\\w+))?(?: folder| directory)?$',
    ),
    ({ path }) => ({ do: 'list', path: path ? pathOf(path) : '.' }),
  ],
  [
    /^find (?:all |the )*(?:files? )?(?:named |called |matching |like )?(?<pattern>\S*[*.]\S*)(?: files)?$/i,
    ({ pattern = '' }) => ({ do: 'find', pattern: withStars(unquote(pattern)) }),
  ],
  [
    /^(?:search|look on) the (?:web|internet)(?: for| about)? (?<query>.+)$/i,
    ({ query = '' }) => ({ do: 'searchWeb', query: unquote(query) }),
  ],
  [
    pathPattern('^(?:search|grep|look|find)(?: for)? (?<text>.+?)(?: in (?<path>PATH))?$'),
    ({ text = '', path }) => ({ do: 'search', text: unquote(text), path: path && pathOf(path) }),
  ],
  [
    pathPattern(
      '^(?:write|create|make|save|add) (?:an? |the )?(?:new |empty )*(?:file )?(?:called |named )?' +
        '(?<path>PATH)(?:(?: with| containing| saying|:)(?: the)?(?: text| content)?:?\\s+(?<text>.+))?$',
    ),
    ({ path = '', text }) => ({
      do: 'write',
      path: pathOf(path),
      text: text ? ended(unquote(text)) : 'Hello from Tessary.\n',
    }),
  ],
  [
    /^(?:change|redraw) the (?:last )?picture(?::| to| with| so that)? (?<what>.+)$/is,
    ({ what = '' }) => ({ do: 'draw', prompts: [unquote(what)], again: true }),
  ],
  [
    /^(?:draw|paint) (?<what>.+)$/is,
    ({ what = '' }) => ({
      do: 'draw',
      prompts: what
        .split(/,? and |, /)
        .map(unquote)
        .filter(Boolean),
    }),
  ],
  [
    /^(?:film|make a film (?:of|about)) (?<what>.+)$/is,
    ({ what = '' }) => ({ do: 'film', prompt: unquote(what) }),
  ],
  [
    pathPattern(
      '^(?:replace|change) (?<from>.+?) (?:with|to|by|into) (?<to>.+) in (?<path>PATH)$|' +
        '^(?:edit|change|in) (?<file>PATH)[,:]?(?: and)? (?:replace|change) (?<old>.+?) (?:with|to|by|into) (?<new>.+)$',
    ),
    (words) => ({
      do: 'edit',
      path: pathOf(words.path ?? words.file ?? ''),
      from: unquote(words.from ?? words.old ?? ''),
      to: unquote(words.to ?? words.new ?? ''),
    }),
  ],
  [
    pathPattern(
      '^(?:add|append|write) (?<text>.+?) (?:to|into|in)(?: the end of)? (?<path>PATH)$|' +
        '^edit (?<file>PATH)(?:[,:]?(?: and)?(?: add| append| with)? (?<more>.+))?$',
    ),
    ({ text, path, file, more }) => ({
      do: 'edit',
      path: pathOf(path ?? file ?? ''),
      to: ended(unquote(text ?? more ?? 'One more line from Tessary.')),
    }),
  ],
  [/^(?:run|execute|start) (?:the )?tests$/i, () => ({ do: 'run', command: 'npm test' })],
  [
    /^(?:run|execute)(?: the command)? (?<command>.+)$/is,
    ({ command = '' }) => ({ do: 'run', command: unquote(command) }),
  ],
  [/^ask me(?: about)? (?<question>.+)$/is, ({ question = '' }) => readQuestion(question)],
  [
    /^(?:make|write|create|draft|submit|propose)(?: me)? (?:a |the )?(?:plan|goal)(?: for| to| about| of|:)?(?: (?<topic>.+))?$/is,
    ({ topic }) => ({ do: 'plan', topic: topic ?? 'the next step' }),
  ],
  [
    /^think(?: hard)?(?: about| of)?(?: (?<topic>.+))?$/is,
    ({ topic }) => ({ do: 'think', topic: topic ?? 'this project' }),
  ],
  [
    /^delegate(?: the task)?(?: to)?:? (?<task>.+)$/is,
    ({ task = '' }) => ({ do: 'delegate', task: unquote(task) }),
  ],
  [
    // The application's own words for a prompt that names skills.
    /^call the `skill` tool with .*?: (?<ids>".+")/i,
    ({ ids = '' }) => ({
      do: 'skill',
      ids: [...ids.matchAll(/"([^"]+)"/g)].map(([, id = '']) => id),
    }),
  ],
  [
    /^use (?:the )?(?:tool )?`?(?<tool>\w+)`?(?: with (?<args>\{.*\}))?$/is,
    ({ tool = '', args = '{}' }) => ({ do: 'use', tool, args }),
  ],
  [
    /^fail(?: (?<times>once|twice|\d+ times))?(?: with(?: an?)? (?<reason>\d{3}|\w+))?(?: (?<after>once|twice|\d+ times))?$/i,
    ({ times, reason = '500', after }) => ({
      do: 'fail',
      reason,
      times: readTimes(times ?? after),
    }),
  ],
  [
    /^(?:break|cut|drop) (?:off )?the stream(?: (?<times>once|twice|\d+ times))?$/i,
    ({ times }) => ({ do: 'break', times: readTimes(times) }),
  ],
  [
    /^(?:be|answer) slow(?:ly)?(?: for (?<seconds>\d+) ?s(?:ec(?:ond)?s?)?)?$/i,
    ({ seconds }) => ({ do: 'slow', seconds: Number(seconds ?? 20) }),
  ],
  [/^(?:write|give me) a (?:very )?long (?:answer|text|reply)$/i, () => ({ do: 'essay' })],
  [/^show(?: me)?(?: some)? (?:markdown|code|tables?|math)$/i, () => ({ do: 'showcase' })],
  [/^say (?<text>.+)$/is, ({ text = '' }) => ({ do: 'say', text: unquote(text) })],
];

/** Instructions whose text may go on in the lines below. */
const TAKES_TEXT: ReadonlySet<Instruction['do']> = new Set([
  'write',
  'edit',
  'run',
  'plan',
  'think',
  'delegate',
  'say',
]);

/** The steps that a text asks for, and what in it could not be understood. */
export function readInstructions(text: string): { steps: Instruction[]; unclear: string[] } {
  const steps: Instruction[] = [];
  const unclear: string[] = [];
  // The source text of the newest step, including the lines that were joined to it, so that a
  // third line can be added to the second.
  let last = '';
  for (const { between, piece } of pieces(text)) {
    const step = readInstruction(piece);
    if (step) {
      steps.push(step);
      last = piece;
      continue;
    }
    // A piece that is no instruction by itself may continue the one before. It is glued on with
    // its own separator and the whole is read again: "edit a.txt" first becomes an edit that adds
    // a line, then "edit a.txt and replace A with B" replaces that step. Since a piece is tried
    // alone first, a line such as "list the files" below a text starts a new step.
    const previous = steps.at(-1);
    const longer = `${last}${between}${piece}`;
    const joined = previous && TAKES_TEXT.has(previous.do) && readInstruction(longer);
    if (joined) {
      steps[steps.length - 1] = joined;
      last = longer;
    } else {
      unclear.push(piece);
    }
  }
  return { steps, unclear };
}

function readInstruction(piece: string): Instruction | undefined {
  // The list marker has to go first, because the polite words are only looked for at the very
  // start: "1. Please read a.txt" becomes "read a.txt".
  const whole = piece
    .replace(/^\s*(?:[-*]|\d+[.)])\s+/, '')
    .replace(
      /^(?:(?:hi|hello|please|now|then|first|next|finally|also|and|(?:can|could|would) you|let's)\b[,!.]? *)+/i,
      '',
    )
    .trim();
  // Without its closing marks and "please", a sentence can fit patterns that end in "$". The
  // unshortened form is kept for texts in which those marks count.
  const plain = whole.replace(/(?:,? please)?[.!?\s]*$/i, '');
  const understood = (words: string, [pattern, read]: (typeof GRAMMAR)[number]) => {
    const match = pattern.exec(words);
    // A pattern without named groups leaves match.groups undefined; the spread turns that into an
    // empty object.
    return match ? read({ ...match.groups }) : undefined;
  };
  // The order of the rows counts, and a reader that gives undefined does not end the search. For
  // steps that take text, the same row reads the unshortened words again, so "write a.txt with Hi
  // there!" keeps its "!". If they no longer fit, as with "run the tests.", the first reading
  // stands.
  for (const row of GRAMMAR) {
    const step = understood(plain, row);
    // The end of a sentence belongs to a text that is to be written somewhere.
    if (step) return (TAKES_TEXT.has(step.do) && understood(whole, row)) || step;
  }
  return undefined;
}

/**
 * The outer group makes split keep the separators, and no inner group may capture, or pieces and
 * separators would stop alternating. "and" cuts only before a listed verb, so "draw a fox, an owl
 * and a hare" stays whole; the lookahead leaves the verb in the next piece.
 */
const BETWEEN_STEPS =
  /(\s*\n\s*|[,;.]?\s+(?:and\s+)?then\s+|;\s+|,?\s+and\s+(?=(?:read|list|search|run|write|create|edit|replace|add|ask|show|delegate)\s))/i;

/** Cuts at line breaks and at "then", except inside quotation marks and code. */
function pieces(text: string): { between: string; piece: string }[] {
  // A document, such as a plan to carry out, is followed by its list.
  const source = /^#{1,6} /m.test(text)
    ? text
        .split('\n')
        .filter((line) => /^\s*(?:[-*]|\d+[.)])\s/.test(line))
        .join('\n')
    : text;
  const kept: string[] = [];
  // Quoted parts give way to their index in kept, between two private-use characters, while the
  // text is cut; otherwise the "then" in `ls && echo then` could split a command. A fence takes
  // the line break before it along, which keeps "write a.js with:" and its code in one piece.
  const masked = source.replace(/\n?```.*?```|`[^`\n]+`|"[^"\n]*"|“[^”\n]*”/gs, (quoted) => {
    kept.push(quoted);
    return `\uE000${kept.length - 1}\uE001`;
  });
  const restored = masked
    .split(BETWEEN_STEPS)
    .map((part) => part.replace(/\uE000(\d+)\uE001/g, (_, index) => kept[Number(index)] ?? ''));
  // Even places hold pieces and odd ones the separators before them. Blank pieces are dropped, and
  // the first piece has an empty separator.
  return restored.flatMap((piece, index) =>
    index % 2 === 0 && piece.trim() ? [{ between: restored[index - 1] ?? '', piece }] : [],
  );
}

function readQuestion(text: string): Instruction {
  // Without a ":" or "?" nothing matches, and the whole text is the question. "which way: left,
  // right or straight on" splits into "which way" and three choices.
  const [, question = text, choices] = /^(.+?)[:?] *(\S.*)?$/s.exec(text) ?? [];
  const options = (choices ?? '').split(/,? or |, ?/).filter(Boolean);
  const asked = `${question.charAt(0).toUpperCase()}${question.slice(1)}?`;
  // A single choice is no choice, so it falls through to the ready-made answers below.
  if (options.length > 1) return { do: 'ask', question: asked, options };
  if (/colou?r/i.test(question)) {
    return { do: 'ask', question: asked, options: ['Blue', 'Green', 'Red'] };
  }
  return { do: 'ask', question: asked, options: ['Yes', 'No'] };
}

function readTimes(words: string | undefined): number {
  // No number means every time. "once" gives 1 and "3 times" gives 3, while "0 times" gives 0 and
  // the failure never comes due.
  if (!words) return Number.POSITIVE_INFINITY;
  return { once: 1, twice: 2 }[words.toLowerCase()] ?? Number.parseInt(words, 10);
}

function unquote(text: string): string {
  // The opening line goes with its language name, and so does the line break before the closing
  // fence; ended puts one back for texts that go into files.
  const fenced = /^```[^\n]*\n(.*?)\n?```$/s.exec(text.trim());
  if (fenced) return fenced[1] ?? '';
  // The back reference asks for the same mark at both ends, so a quotation mark on one side only
  // stays part of the text.
  return text
    .trim()
    .replace(/^([`"])(.*)\1$/s, '$2')
    .replace(/^“(.*)”$/s, '$1');
}

/** The composer writes "@" before a file that was picked from its list. */
const pathOf = (text: string) =>
  unquote(text)
    .replace(/^@/, '')
    .replace(/[.:]+$/, '') || '.';

/**
 * Adds a line break only where none stands at the end: "Hello" becomes "Hello" with one break, and
 * a text that has one is unchanged.
 */
const ended = (text: string) => (text.endsWith('\n') ? text : `${text}\n`);

/** "*.ts" means the files of every folder. */
const withStars = (pattern: string) => (pattern.includes('/') ? pattern : `**/${pattern}`);
