/*
 * Runs the List, Glob and Grep tools through a bench that builds a project from a map of paths to
 * contents, and checks the text for the model as well as the details. Many tests share `PROJECT`;
 * those about limits, slow patterns or path spellings build their own. Failures come back as
 * results with an `errorCode`, not as rejections.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { toolBench } from '../bench.ts';
import { patternWithin } from './ripgrep.ts';

/**
 * `!keep.log` has to follow `*.log`, since the last rule that matches a path decides. Almost every
 * file holds `check`, so that one searched by mistake shows up in the answers of Grep.
 */
const PROJECT = {
  '.gitignore': 'dist/\n*.log\n!keep.log\n',
  '.github/check.yml': 'run: check\n',
  '.git/config': 'check\n',
  'dist/out.ts': 'check();\n',
  'debug.log': 'check\n',
  'keep.log': 'check\n',
  'src/a.ts': 'one();\ncheck();\ntwo();\nthree();\nCheck();\n',
  'src/deep/b.ts': 'check(); check();\n',
  'src/deep/b.css': '.check {}\n',
};

describe('List', () => {
  it('says how to find what it has no room for', async () => {
    // With `wide.txt` these are 502 files, of which 500 are shown and 2 counted. `wide.txt` sorts
    // last, so it is among those left out, and Glob has to find it.
    const names = Array.from({ length: 501 }, (_, index) => `a${index}.txt`);
    const bench = toolBench(Object.fromEntries([...names, 'wide.txt'].map((name) => [name, ''])));
    const { content } = await bench.call('List', {});
    expect(content).toMatch(/\(2 more. Glob finds them, with a pattern such as "\/a\*".\)$/);
    const found = await bench.call('Glob', { pattern: '/w*' });
    expect(found.content).toBe('wide.txt');
  });

  it('shows one folder, without what is ignored', async () => {
    const bench = toolBench(PROJECT);
    const top = await bench.call('List', {});
    // The two ignored ones are `dist/` and `debug.log`. `.git/` is left out too, but not counted.
    expect(top.content).toBe('.github/\n.gitignore\nkeep.log\nsrc/\n(2 ignored by .gitignore.)');
    const below = await bench.call('List', { path: 'src' });
    expect(below.details).toMatchObject({ files: ['src/a.ts', 'src/deep/'], count: 2 });
    // An ignored folder can be listed when it is named.
    expect((await bench.call('List', { path: 'dist' })).content).toBe('out.ts');
    expect(await bench.call('List', { path: 'gone' })).toMatchObject({ errorCode: 'NOT_FOUND' });
  });
});

it('List is not held up by a .gitignore that other matchers take years for', async () => {
  // The name has no `b`, so the rule cannot match. A matcher that backtracks would try every way
  // to share 60 letters among 30 stars before it gave up.
  const name = 'a'.repeat(60);
  const bench = toolBench({ '.gitignore': `${'*a'.repeat(30)}b\n`, [name]: '' });
  const begun = process.cpuUsage();
  expect((await bench.call('List', {})).content).toBe(`.gitignore\n${name}`);
  expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
});

describe('Glob', () => {
  it.each([
    [{ pattern: '*.ts' }, ['src/a.ts', 'src/deep/b.ts']],
    [{ pattern: 'src/*.ts' }, ['src/a.ts']],
    [{ pattern: '**/b.{ts,css}', path: 'src' }, ['src/deep/b.css', 'src/deep/b.ts']],
    [{ pattern: '*.log' }, ['keep.log']],
    [{ pattern: '*.yml' }, ['.github/check.yml']],
    [{ pattern: '*', path: 'dist' }, ['dist/out.ts']],
    [{ pattern: '*.py' }, []],
  ])('finds %j', async (args, files) => {
    const bench = toolBench(PROJECT);
    const { details } = await bench.call('Glob', args);
    expect(details).toMatchObject({ files, count: files.length, truncated: false });
  });

  it('takes a pattern with the path of the folder, as Grep does', async () => {
    const bench = toolBench(PROJECT);
    const pattern = join(bench.project, 'src/*.ts');
    expect((await bench.call('Glob', { pattern })).content).toBe('src/a.ts');
    const lines = await bench.call('Grep', { pattern: 'check', glob: pattern });
    expect(lines.content).toBe('src/a.ts\n2:check();');
  });
});

it('knows the ways in which Windows and macOS write paths', async () => {
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  // In NFD the `ö` is an `o` and a separate mark, while the patterns below write it as one
  // character. Both spellings have to be found for a count of 2.
  const bench = toolBench({ ['größe.ts'.normalize('NFD')]: 'check', 'maß.ts': 'check' });
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  const lines = await bench.call('Grep', { pattern: 'check', glob: '{größe,maß}.ts' });
  expect(lines.details).toMatchObject({ count: 2 });
  expect((await bench.call('Glob', { pattern: 'größe.ts' })).details).toMatchObject({ count: 1 });

  Object.defineProperty(process, 'platform', { value: 'win32' });
  const place = { path: 'C:\\harbour', label: '.' };
  // A relative pattern only has its separators turned. A full one loses the folder but keeps a
  // leading slash, which ties it to that folder.
  expect(patternWithin(place, {}, 'src\\*.ts')).toBe('src/*.ts');
  expect(patternWithin(place, {}, 'C:\\harbour\\src\\*.ts')).toBe('/src/*.ts');
});

describe('Grep', () => {
  it.each([
    [
      { pattern: 'check\\(\\)', glob: '*.ts' },
      'src/a.ts\n2:check();\n\nsrc/deep/b.ts\n1:check(); check();',
    ],
    [{ pattern: 'check', path: 'src/a.ts', ignoreCase: true }, 'src/a.ts\n2:check();\n5:Check();'],
    [
      { pattern: 'check', path: 'src/a.ts', ignoreCase: true, context: 1 },
      'src/a.ts\n1-one();\n2:check();\n3-two();\n4-three();\n5:Check();',
    ],
    [{ pattern: 'check', glob: '*.log' }, 'keep.log\n1:check'],
    [{ pattern: 'check', path: 'dist' }, 'dist/out.ts\n1:check();'],
    [
      { pattern: 'check', filesOnly: true, glob: 'src/**' },
      'src/a.ts\nsrc/deep/b.css\nsrc/deep/b.ts',
    ],
    [{ pattern: 'nowhere' }, 'No line matches.'],
  ])('answers %j', async (args, content) => {
    const bench = toolBench(PROJECT);
    expect((await bench.call('Grep', args)).content).toBe(content);
  });

  it('tells the transcript of each matching line', async () => {
    const bench = toolBench(PROJECT);
    const { details } = await bench.call('Grep', { pattern: 'two', context: 2 });
    expect(details).toMatchObject({
      matches: [{ path: 'src/a.ts', line: 3, text: 'two();' }],
      count: 1,
      truncated: false,
    });
  });

  it('bounds what it answers', async () => {
    // The number of lines and the length of one line need separate bounds. Numbered in full, the
    // first file alone would come to over 100,000 characters.
    const bench = toolBench({
      'many.txt': 'match\n'.repeat(10_000),
      'wide.txt': `${'x'.repeat(100_000)}needle${'y'.repeat(100_000)}\n`,
    });
    const many = await bench.call('Grep', { pattern: 'match' });
    expect(many.details).toMatchObject({ truncated: true });
    expect(many.content).toMatch(/^many.txt\n1:match\n2:match\n/);
    expect(many.content.length).toBeLessThan(50_000);
    const wide = await bench.call('Grep', { pattern: 'needle' });
    expect(wide.content.length).toBeLessThan(1000);
  });

  it('says where the lines are when there are too many to show', async () => {
    // Four times 150 and 300 make 900 lines. `main.txt` would come last by name, so its first
    // place shows that the files are sorted by count; equal ones go by name.
    const bench = toolBench({
      ...Object.fromEntries([...'abcd'].map((name) => [`${name}.txt`, 'match\n'.repeat(150)])),
      'main.txt': 'match\n'.repeat(300),
    });
    const { content, details } = await bench.call('Grep', { pattern: 'match', glob: '*.txt' });
    expect(content).toBe(
      `900 lines in 5 files match, too many to show. They are in:
300\tmain.txt
150\ta.txt
150\tb.txt
150\tc.txt
150\td.txt
Search again in one of them, or with a narrower pattern.`,
    );
    expect(details).toMatchObject({ count: 900, truncated: true });
  });

  it('survives a pattern that ruins other engines, and explains a wrong one', async () => {
    // The `!` keeps the pattern from matching, which makes a backtracking engine try ever more
    // ways to split the letters. Finding nothing is still a success.
    const bench = toolBench({ 'a.txt': `${'a'.repeat(50_000)}!\n` });
    expect(await bench.call('Grep', { pattern: '^(a+)+$' })).toMatchObject({ ok: true });
    const wrong = await bench.call('Grep', { pattern: '(' });
    expect(wrong).toMatchObject({ errorCode: 'INVALID_ARGUMENT' });
    expect(wrong.content).toMatch(/unclosed group/);
    const ahead = await bench.call('Grep', { pattern: '(?=a)' });
    expect(ahead.content).toMatch(/look-ahead.*not supported$/s);
  });
});

it.skipIf(process.platform === 'win32').each(['.gitignore', 'src/deep/.ignore'])(
  'says what keeps it from searching where %s never ends',
  async (path) => {
    // The project's own `.gitignore` has to go, or the link could not be made in its place.
    const { '.gitignore': _, ...files } = PROJECT;
    const bench = toolBench(files);
    // `/dev/zero` yields bytes without end, so whoever reads the rules to their end never comes
    // back.
    symlinkSync('/dev/zero', join(bench.project, path));
    const start = performance.now();
    const { errorCode, content } = await bench.call('Grep', { pattern: 'check' });
    expect(errorCode).toBe('UNSUPPORTED');
    expect(content).toContain(path);
    expect(performance.now() - start).toBeLessThan(20_000);
  },
);
