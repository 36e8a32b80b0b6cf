/*
 * Checks how references are found in running text, read from a whole text and resolved against a
 * project root. The tables hold an input and its expected result, and nothing is looked up on the
 * disk.
 */
import process from 'node:process';
import { describe, expect, it } from 'vitest';
import {
  parseReference,
  type ReferenceSegment,
  resolveWorkspacePath,
  splitReferences,
} from './references.ts';

const ROOT = '/home/ada/atlas';

/** The text with what was recognised in brackets, and where it leads if that isn't the same. */
const marked = (segments: ReferenceSegment[]) =>
  segments
    .map((segment) => {
      if (segment.kind === 'text') return segment.text;
      const { text, target } = segment;
      const goal = target.kind === 'file' ? target.path : target.url;
      // "main.ts" leads to itself and becomes [main.ts], while "src/main.ts:12:4" loses its
      // position and becomes [src/main.ts:12:4→src/main.ts].
      return goal === text ? `[${text}]` : `[${text}→${goal}]`;
    })
    .join('');

describe('in a text', () => {
  it.each([
    ['See src/main.ts:12:4. Then go.', 'See [src/main.ts:12:4→src/main.ts]. Then go.'],
    ['Look at main.ts, please.', 'Look at [main.ts], please.'],
    ['Read README and version 1.2.3', 'Read README and version 1.2.3'],
    ['but docs/1.2.3 is a path', 'but [docs/1.2.3] is a path'],
    ['@"my notes/a b.md" it says', '[@"my notes/a b.md"→my notes/a b.md] it says'],
    ['from @/etc/hosts.conf, or @ada', 'from [@/etc/hosts.conf→/etc/hosts.conf], or @ada'],
    [`${ROOT}/src/a.ts is ours`, `[${ROOT}/src/a.ts→src/a.ts] is ours`],
    ['/etc/hosts.conf and ~/notes.md are not', '/etc/hosts.conf and ~/notes.md are not'],
    ['../../up.ts leads out', '../../up.ts leads out'],
    ['(see https://a.example/b_(c)).', '(see [https://a.example/b_(c)]).'],
    [
      '“https://a.example/x” 和 https://b.example，',
      '“[https://a.example/x]” 和 [https://b.example]，',
    ],
    ['write to ada@atlas.example', 'write to ada@atlas.example'],
    ['in src\\index.ts:3 too', 'in [src\\index.ts:3→src/index.ts] too'],
    ['\\\\server\\share\\a.ts and D:\\other\\a.ts', '\\\\server\\share\\a.ts and D:\\other\\a.ts'],
    ['请看src/index.ts文件', '请看[src/index.ts]文件'],
    ['src/a.ts和b.ts。文档/说明.md也是', '[src/a.ts]和[b.ts]。[文档/说明.md]也是'],
    ['docs/v1.2版本说明.md を見る', '[docs/v1.2版本说明.md] を見る'],
    [
      'README.mdとsrc/テスト.tsを、@src/a.ts中',
      '[README.md]と[src/テスト.ts]を、[@src/a.ts→src/a.ts]中',
    ],
    ['src/index.ts를 보세요', '[src/index.ts]를 보세요'],
    ['周报2024.md', '[周报2024.md]'],
  ])('%s', (text, expected) => {
    expect(marked(splitReferences(text, ROOT))).toBe(expected);
  });

  it('reads a long word once', () => {
    // Each piece, repeated 30,000 times, is one long word that could tempt the pattern to start
    // anew at every letter. Together they make about 690,000 characters, where quadratic work
    // would show.
    const pieces = ['a.b', 'x/', '@', '文', '文a', '文1', '文.', 'a文', '文/', 'x\\', 'a.b文'];
    const text = pieces.map((piece) => piece.repeat(30_000)).join(' ');
    const begun = process.cpuUsage();
    splitReferences(text, ROOT);
    // cpuUsage counts microseconds, so the limit is one second of the process's own computing;
    // time spent waiting for other programs doesn't count.
    expect(process.cpuUsage(begun).user).toBeLessThan(1_000_000);
  });
});

// README is a file when it is the whole text, though the same word within a sentence stays text.
it.each([
  ['README', { kind: 'file', path: 'README' }],
  ['npm run test', undefined],
  ['HTTPS://a.example/', { kind: 'url', url: 'HTTPS://a.example/' }],
])('%s alone refers to %j', (text, target) => {
  expect(parseReference(text, ROOT)).toEqual(target);
});

// On a drive, capitals don't matter when the root is compared. The root is compared with its
// closing slash, so "atlas2" doesn't pass for "atlas".
it.each([
  ['C:\\work\\Atlas\\src\\a.ts', 'src/a.ts'],
  ['c:/Work/atlas/src/a.ts', 'src/a.ts'],
  ['C:\\work\\atlas2\\a.ts', undefined],
])('finds %s in a project on a drive', (text, path) => {
  expect(resolveWorkspacePath(text, 'C:\\work\\atlas')).toBe(path);
  // Where path is undefined, so is the expected value, and the row then checks that nothing is
  // recognised.
  expect(parseReference(text, 'C:\\work\\atlas')).toEqual(path && { kind: 'file', path });
});

it('follows "../" from the folder of the text, not out of the project', () => {
  expect(resolveWorkspacePath('../a.md', ROOT, 'docs/guide')).toBe('docs/a.md');
  // The first two steps up use up "guide" and "docs"; the third finds no folder left, which gives
  // undefined.
  expect(resolveWorkspacePath('../../../a.md', ROOT, 'docs/guide')).toBeUndefined();
  expect(resolveWorkspacePath(`${ROOT}2/a.md`, ROOT)).toBeUndefined();
});
