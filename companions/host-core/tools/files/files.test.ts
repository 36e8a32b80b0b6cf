/*
 * Runs the tools through a bench with a project folder on disk, and checks both the result that
 * the model gets and the files that are left. The calls of one bench build on each other: what was
 * read or written earlier decides whether a later Write is allowed. Several tests therefore depend
 * on the exact order of their calls.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { toolBench } from '../bench.ts';

/**
 * Puts the line breaks in itself, so the texts are given without a last one, and an empty
 * `replace` would mean an empty line, not a deletion.
 */
const edit = (search: string, replace: string) =>
  `<<<<<<< SEARCH\n${search}\n=======\n${replace}\n>>>>>>> REPLACE`;

describe('Read', () => {
  // The file has 5 + 5 + 7 = 17 bytes with its Windows breaks, which the shown text leaves out.
  // `offset` is 0 in the details for a read from the top, though the argument `2` names the second
  // line. That argument is also taken as a string.
  it('numbers the lines, and keeps the plain text for the transcript', async () => {
    const bench = toolBench({ 'src/a.ts': 'one\r\ntwo\r\nthree\r\n' });
    const all = await bench.call('Read', { path: 'src/a.ts' });
    expect(all.content).toBe('1\tone\n2\ttwo\n3\tthree');
    expect(all.details).toEqual({
      path: 'src/a.ts',
      root: 'workspace',
      content: 'one\ntwo\nthree',
      offset: 0,
      lineCount: 3,
      fileBytes: 17,
      truncated: false,
    });
    const part = await bench.call('Read', { path: 'src/a.ts', offset: '2', limit: 1 });
    expect(part.content).toBe('2\ttwo\n(Lines 2 to 2 of 3.)');
  });

  // Follows the offset that each answer names until one names none. Joining the parts must give
  // back the 5,000 lines, so a line skipped or shown twice at a seam fails the test.
  it('shows a long file in parts that lead to its end', async () => {
    const lines = Array.from({ length: 5000 }, (_, index) => `line ${index + 1}`);
    const bench = toolBench({ 'long.txt': lines.join('\n') });
    let offset: string | undefined = '1';
    const seen: string[] = [];
    while (offset) {
      const { content, details } = await bench.call('Read', { path: 'long.txt', offset });
      seen.push(details?.content ?? '');
      offset = /offset (\d+)/.exec(content)?.[1];
    }
    expect(seen.length).toBeGreaterThan(1);
    expect(seen.join('\n')).toBe(lines.join('\n'));
  });

  it.each([
    ['a missing file', 'gone.txt', 'NOT_FOUND'],
    ['a folder', '.', 'READ_PATH_IS_DIRECTORY'],
    ['binary content', 'image.png', 'TOOL_BINARY_CONTENT'],
    ['a pipe or device', '/dev/null', 'UNSUPPORTED'],
    ['a blank path', ' ', 'INVALID_ARGUMENT'],
  ])('refuses %s', async (_, path, errorCode) => {
    const bench = toolBench({ 'image.png': Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 1, 2]) });
    // `/dev/null` lies outside the project; with this answer the refusal has to come from the kind
    // of file, not from a denied question.
    bench.answer = 'allow-once';
    const result = await bench.call('Read', { path });
    expect(result).toMatchObject({ ok: false, isError: true, errorCode });
    expect(result.details).toMatchObject({ error: result.content, code: errorCode });
  });
});

// A surplus argument is not treated alike everywhere: Read works on without `include` and says so,
// but Bash refuses `timeout` and names the argument to use. `description` passes without a word.
// When a needed argument is missing, the message names both it and the unknown one.
it.each([
  [
    'Read',
    { path: 'a.txt', include: '*', description: 'Look' },
    '(Ignored: `include`. Read takes `path`, `offset`, `limit`.)\n1\ta',
  ],
  ['Read', { file_path: 'a.txt' }, 'Read needs `path`. It does not know `file_path`.'],
  ['Bash', { command: 'true', timeout: 9 }, 'Bash does not know `timeout`. Use `timeoutMs`.'],
  ['Bash', { command: 'true', workdir: 'a' }, /`workdir`. Begin the command with `cd`/],
  ['Bash', { command: 'true', workingDirectory: 'a' }, /Begin the command with `cd`/],
  ['Bash', { command: 'true', timeout_ms: 9 }, /Use `timeoutMs`/],
  ['Bash', { command: 'true', run_in_background: false }, /No output/],
])('%s heeds what it knows of %j, and says so', async (tool, args, content) => {
  const bench = toolBench({ 'a.txt': 'a\n' });
  expect(await bench.call(tool, args)).toMatchObject({ content });
});

describe('Read of a picture', () => {
  const png = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 1, 2]);
  // The picture is stored under a `.txt` name, so it has to be recognised by its content.
  const read = (bytes: Buffer, supportsVision: boolean) =>
    toolBench({ 'shot.txt': bytes }).call('Read', { path: 'shot.txt' }, { supportsVision });

  it('gives it to a model that sees', async () => {
    expect(await read(png, true)).toMatchObject({
      ok: true,
      content: 'shot.txt is a picture (image/png, 11 bytes).',
      pictures: [{ mimeType: 'image/png', data: png.toString('base64') }],
    });
    // The same bytes count as plain binary content for a model that can't see.
    expect(await read(png, false)).toMatchObject({ errorCode: 'TOOL_BINARY_CONTENT' });
  });

  it('leaves out what a request has no room for', async () => {
    // Makes 10,000,011 bytes, which as base64 would take over 13 million characters.
    const large = Buffer.concat([png, Buffer.alloc(10_000_000)]);
    expect(await read(large, true)).toMatchObject({ errorCode: 'LIMIT_EXCEEDED' });
  });
});

describe('Write and Edit', () => {
  it('write a new file with the folders it needs', async () => {
    // The file does not exist, so Write needs no Read before it.
    const bench = toolBench();
    const { details } = await bench.call('Write', { path: 'a/b/c.txt', content: 'x\ny\n' });
    expect(readFileSync(join(bench.project, 'a/b/c.txt'), 'utf8')).toBe('x\ny\n');
    expect(details?.review).toMatchObject({
      path: 'a/b/c.txt',
      messageId: 'call-1',
      operation: 'write',
      status: 'added',
      state: 'active',
      additions: 2,
      deletions: 0,
      reversible: true,
      hunks: [
        {
          header: '@@ -0,0 +1,2 @@',
          lines: [
            { type: 'add', text: 'x' },
            { type: 'add', text: 'y' },
          ],
        },
      ],
    });
  });

  // The words `zwei`, `drei` and `vier` all have four letters, so neither change may alter the
  // number of bytes. A lost byte order mark, a dropped carriage return or another encoding of the
  // umlauts would show in the length.
  it.each([
    ['Windows line breaks', Buffer.from('eins\r\nzwei\r\n'), Buffer.from('eins\r\ndrei\r\n')],
    ['a byte order mark', Buffer.from('\ufeffeins\nzwei\n'), Buffer.from('\ufeffeins\ndrei\n')],
    [
      'UTF-16',
      Buffer.from('\ufeffeins\nzwei\n', 'utf16le'),
      Buffer.from('\ufeffeins\ndrei\n', 'utf16le'),
    ],
    [
      'an older encoding',
      Buffer.from('f\xfcnf gr\xfcne \xc4pfel\nzwei\n', 'latin1'),
      Buffer.from('f\xfcnf gr\xfcne \xc4pfel\ndrei\n', 'latin1'),
    ],
  ])('keep %s', async (_, before, after) => {
    const bench = toolBench({ 'a.txt': before });
    const { content } = await bench.call('Edit', { path: 'a.txt', ops: edit('zwei', 'drei') });
    expect(content).toBe('Changed a.txt in one place.');
    expect(readFileSync(join(bench.project, 'a.txt'))).toEqual(after);

    // Write would be refused without this Read, as the Edit before it did not show the agent the
    // whole file.
    const { details } = await bench.call('Read', { path: 'a.txt' });
    const text = details?.content?.replace('drei', 'vier');
    // The content in the details lacks the last line break, so it is put back here.
    await bench.call('Write', { path: 'a.txt', content: `${text}\n` });
    const written = readFileSync(join(bench.project, 'a.txt'));
    expect(written.length).toBe(after.length);
    // Equal length alone would also hold if Write had done nothing.
    expect(written.equals(after)).toBe(false);
  });

  // A draft lies beside its file while it is written, so a forgotten one would show in the folder.
  // The mode 751 is an unusual one, which a newly made file would hardly get by chance.
  it('keep the mode of a file, and leave nothing else behind', async () => {
    const bench = toolBench({ 'run.sh': 'echo a\n' });
    const file = join(bench.project, 'run.sh');
    chmodSync(file, 0o751);
    await bench.call('Edit', { path: 'run.sh', ops: edit('echo a', 'echo b') });
    expect(statSync(file).mode & 0o777).toBe(0o751);
    expect(readdirSync(bench.project)).toEqual(['run.sh']);
  });

  // On POSIX systems a rename over a file asks for rights on the folder, not on the file, so the
  // protection has to be checked on its own.
  it('leave a write-protected file alone', async () => {
    const bench = toolBench({ 'a.txt': 'a\n' });
    const file = join(bench.project, 'a.txt');
    chmodSync(file, 0o444);
    const { content } = await bench.call('Edit', { path: 'a.txt', ops: edit('a', 'b') });
    expect(content).toMatch(/write-protected/);
    expect(readFileSync(file, 'utf8')).toBe('a\n');
  });

  it('write through a link to the file that it names', async () => {
    const bench = toolBench({ 'real/a.txt': 'a\n' });
    symlinkSync('real/a.txt', join(bench.project, 'link.txt'));
    await bench.call('Edit', { path: 'link.txt', ops: edit('a', 'b') });
    // This is the line that proves the point: had the link itself been replaced by a file, reading
    // `link.txt` would still give `b`.
    expect(readFileSync(join(bench.project, 'real/a.txt'), 'utf8')).toBe('b\n');
    expect(readFileSync(join(bench.project, 'link.txt'), 'utf8')).toBe('b\n');
  });

  // The two codes tell two cases apart: EDIT_LINES_UNSEEN for a file that was never read,
  // EDIT_TAG_MISMATCH for one that changed after the Read. The last Write repeats the content and
  // succeeds without a change.
  it('never write over what the agent has not seen', async () => {
    const bench = toolBench({ 'a.txt': 'theirs\n' });
    const write = () => bench.call('Write', { path: 'a.txt', content: 'mine\n' });
    expect(await write()).toMatchObject({ errorCode: 'EDIT_LINES_UNSEEN' });
    await bench.call('Read', { path: 'a.txt' });
    const file = bench.write('a.txt', 'theirs, changed meanwhile\n');
    expect(await write()).toMatchObject({ errorCode: 'EDIT_TAG_MISMATCH' });
    expect(readFileSync(file, 'utf8')).toBe('theirs, changed meanwhile\n');
    await bench.call('Read', { path: 'a.txt' });
    expect(await write()).toMatchObject({ ok: true });
    expect(await write()).toMatchObject({ ok: true, content: 'a.txt holds exactly this already.' });
  });

  it('never write over what only another agent of the session knows, or an edit has passed', async () => {
    const bench = toolBench({ 'a.txt': 'a\nb\n' });
    // `memory` says whose knowledge a call uses, so two agents can share a bench and still know
    // different things.
    const agent = (memory: string) => ({
      read: () => bench.call('Read', { path: 'a.txt' }, { memory }),
      edit: (from: string, to: string) =>
        bench.call('Edit', { path: 'a.txt', ops: edit(from, to) }, { memory }),
      write: () => bench.call('Write', { path: 'a.txt', content: 'mine\n' }, { memory }),
    });
    const parent = agent('parent');
    const helper = agent('helper');
    await parent.read();
    // An edit without a Read leaves the helper with partial knowledge, and makes what the parent
    // has read out of date. The parent's own edit then builds on outdated knowledge, so it turns
    // the mismatch into unseen lines.
    await helper.edit('b', 'helped');
    expect(await helper.write()).toMatchObject({ errorCode: 'EDIT_LINES_UNSEEN' });
    expect(await parent.write()).toMatchObject({ errorCode: 'EDIT_TAG_MISMATCH' });
    await parent.edit('a', 'A');
    expect(await parent.write()).toMatchObject({ errorCode: 'EDIT_LINES_UNSEEN' });
    // Reading first makes the difference: an edit on top of full, current knowledge keeps it full,
    // so the Write passes.
    await parent.read();
    await parent.edit('A', 'a');
    expect(await parent.write()).toMatchObject({ ok: true });
  });

  it('tell why an edit does not fit a file that others have changed', async () => {
    const bench = toolBench({ 'a.txt': 'a\n' });
    await bench.call('Read', { path: 'a.txt' });
    bench.write('a.txt', 'b\n');
    const { content } = await bench.call('Edit', { path: 'a.txt', ops: edit('a', 'c') });
    // The flag `s` lets the pattern run across the line break between the error and the added
    // reason.
    expect(content).toMatch(/No line of SEARCH is in the file.*changed since you read it/s);
  });

  it('lose no change when calls for one file come together', async () => {
    const lines = Array.from({ length: 20 }, (_, index) => `line ${index}`);
    const bench = toolBench({ 'a.txt': `${lines.join('\n')}\n` });
    const results = await Promise.all(
      lines.map((line) => bench.call('Edit', { path: 'a.txt', ops: edit(line, `${line}!`) })),
    );
    expect(results.every(({ ok }) => ok)).toBe(true);
    const expected = lines.map((line) => `${line}!\n`).join('');
    expect(readFileSync(join(bench.project, 'a.txt'), 'utf8')).toBe(expected);
  });

  // Windows reserves `aux` as a device name, even with an ending behind it.
  it('make no file on Windows that nobody could delete', async () => {
    const { platform } = process;
    // Registered before the platform is changed, so it is restored even if the test fails, and
    // later tests don't run as on Windows.
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
    const bench = toolBench({});
    Object.defineProperty(process, 'platform', { value: 'win32' });
    const { errorCode } = await bench.call('Write', { path: 'src/aux.ts', content: 'a' });
    expect(errorCode).toBe('INVALID_ARGUMENT');
  });

  it('change nothing when an edit says nothing new or its file is missing', async () => {
    const bench = toolBench({ 'a.txt': 'a\n' });
    const call = (path: string) => bench.call('Edit', { path, ops: edit('a', 'a') });
    expect(await call('a.txt')).toMatchObject({ errorCode: 'EDIT_NO_CHANGE' });
    expect(await call('b.txt')).toMatchObject({ errorCode: 'NOT_FOUND' });
    // A failed Edit must not leave an empty file behind either.
    expect(existsSync(join(bench.project, 'b.txt'))).toBe(false);
  });
});
