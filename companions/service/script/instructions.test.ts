/*
 * Feeds short commands to readInstructions and compares the steps that come back, along with
 * whatever it could not place. The table pairs one text with its full list of steps, so a row
 * passes through the cutting into pieces, the choice of a grammar row and the unquoting together.
 * A separate test covers text that fits no rule. No state is shared between the cases, so rows can
 * be added or moved freely.
 */
import { expect, it } from 'vitest';
import { readInstructions } from './instructions.ts';

it.each([
  ['read package.json', [{ do: 'read', paths: ['package.json'] }]],
  ["Hi! What's in package.json?", [{ do: 'read', paths: ['package.json'] }]],
  ['Could you please read the README?', [{ do: 'read', paths: ['README.md'] }]],
  ['show me src/a.ts and `b c.ts`.', [{ do: 'read', paths: ['src/a.ts', 'b c.ts'] }]],
  ['list the files', [{ do: 'list', path: '.' }]],
  ['list the files in src', [{ do: 'list', path: 'src' }]],
  ['find *.ts', [{ do: 'find', pattern: '**/*.ts' }]],
  ['search for TODO in src/', [{ do: 'search', text: 'TODO', path: 'src/' }]],
  ['write hello.txt with Hello', [{ do: 'write', path: 'hello.txt', text: 'Hello\n' }]],
  ['write a.txt with Hi there!', [{ do: 'write', path: 'a.txt', text: 'Hi there!\n' }]],
  ['write a.txt with "one then two"', [{ do: 'write', path: 'a.txt', text: 'one then two\n' }]],
  ['write a.txt with one\ntwo', [{ do: 'write', path: 'a.txt', text: 'one\ntwo\n' }]],
  [
    'write a.js with:\n```js\nlet a;\n\nlet b;\n```',
    [{ do: 'write', path: 'a.js', text: 'let a;\n\nlet b;\n' }],
  ],
  ['replace A with B in a.txt', [{ do: 'edit', path: 'a.txt', from: 'A', to: 'B' }]],
  ['edit a.txt and replace A with B', [{ do: 'edit', path: 'a.txt', from: 'A', to: 'B' }]],
  ['add "one more" to a.txt', [{ do: 'edit', path: 'a.txt', to: 'one more\n' }]],
  ['draw a fox, an owl and a hare', [{ do: 'draw', prompts: ['a fox', 'an owl', 'a hare'] }]],
  [
    'change the picture to a winter night',
    [{ do: 'draw', prompts: ['a winter night'], again: true }],
  ],
  ['run the tests', [{ do: 'run', command: 'npm test' }]],
  ['run `ls && echo then`', [{ do: 'run', command: 'ls && echo then' }]],
  [
    'ask me which colour',
    [{ do: 'ask', question: 'Which colour?', options: ['Blue', 'Green', 'Red'] }],
  ],
  [
    'ask me which way: left, right or straight on',
    [{ do: 'ask', question: 'Which way?', options: ['left', 'right', 'straight on'] }],
  ],
  [
    'Call the `Skill` tool with each of these ids, in order: "a/b", "c". Follow them.\n\nrun npm test',
    [
      { do: 'skill', ids: ['a/b', 'c'] },
      { do: 'run', command: 'npm test' },
    ],
  ],
  [
    'write a plugin that counts the TODOs',
    [
      {
        do: 'use',
        tool: 'PluginScaffold',
        args: '{"template":"panel-basic","directory":"my-plugin","name":"My plugin"}',
      },
    ],
  ],
  ['make a plan for a new page', [{ do: 'plan', topic: 'a new page' }]],
  ['fail once with 429', [{ do: 'fail', reason: '429', times: 1 }]],
  [
    'read a.txt, then list the files and run npm test',
    [
      { do: 'read', paths: ['a.txt'] },
      { do: 'list', path: '.' },
      { do: 'run', command: 'npm test' },
    ],
  ],
  [
    '1. Read a.txt\n2. Read b.txt',
    [
      { do: 'read', paths: ['a.txt'] },
      { do: 'read', paths: ['b.txt'] },
    ],
  ],
  [
    '# Plan\n\nRead the whole text.\n\n1. Read a.txt\n\n## Check\n\nRun npm test',
    [{ do: 'read', paths: ['a.txt'] }],
  ],
])('%s', (text, steps) => {
  // Demanding an empty unclear list matters as much as the steps: a row also fails when the right
  // step comes out but some words are left over.
  expect(readInstructions(text)).toEqual({ steps, unclear: [] });
});

// "dance" is reported because a read step takes no further text. After "write a.txt with one" the
// same words would join the file's text as "one then dance".
it('names what it does not understand', () => {
  expect(readInstructions('read a.txt then dance').unclear).toEqual(['dance']);
});
