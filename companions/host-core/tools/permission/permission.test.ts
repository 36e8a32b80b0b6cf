import { existsSync, readFileSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { PERMISSION_MODES } from '#shared/chat';
import { eventually, type ToolBench, toolBench } from '../bench.ts';

afterEach(() => void vi.useRealTimers());

const PNG = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1').toString('base64');
const OPS = '<<<<<<< SEARCH\na\n=======\nb\n>>>>>>> REPLACE';

describe('what a call must ask for', () => {
  const outside = (bench: ToolBench) => join(bench.folder, 'outside.txt');

  it.each([
    ['Read in the project', 'Read', () => ({ path: 'a.txt' }), [false, false, false]],
    ['Edit in the project', 'Edit', () => ({ path: 'a.txt', ops: OPS }), [true, false, false]],
    ['Write in the project', 'Write', () => ({ path: 'b.txt', content: '' }), [true, false, false]],
    [
      'Write to version control',
      'Write',
      () => ({ path: '.git/hooks/x', content: '' }),
      [true, true, true],
    ],
    [
      'Write to what the agent is told',
      'Write',
      () => ({ path: '.wexa/SYSTEM.md', content: '' }),
      [true, true, true],
    ],
    [
      'Write to the instructions of a folder',
      'Write',
      () => ({ path: 'src/agents.md', content: '' }),
      [true, true, true],
    ],
    [
      'Write to a file that is also the instructions',
      'Write',
      (bench) => {
        symlinkSync('guide.md', join(bench.project, 'CLAUDE.md'));
        return { path: 'guide.md', content: '' };
      },
      [true, true, true],
    ],
    [
      'Write to the instructions of a folder that are a link',
      'Write',
      (bench) => {
        bench.write('src/a.ts', '');
        symlinkSync('../guide.md', join(bench.project, 'src/AGENTS.md'));
        return { path: 'src/AGENTS.md', content: '' };
      },
      [true, true, true],
    ],
    [
      'Write to a skill of the project',
      'Write',
      () => ({ path: '.agents/skills/x.md', content: '' }),
      [true, true, true],
    ],
    [
      'Read beside the document of a skill',
      'Read',
      (bench) => {
        bench.session.skillFolders = [bench.folder];
        return { path: outside(bench) };
      },
      [false, false, false],
    ],
    ['Bash', 'Bash', () => ({ command: 'true' }), [true, true, false]],
    ['a tool of the desktop', 'GenerateImages', () => ({}), [true, true, false]],
    ['showing a page', 'BrowserPreview', () => ({ path: 'a.html' }), [true, true, false]],
    ['Read outside', 'Read', (bench) => ({ path: outside(bench) }), [true, true, true]],
    ['List outside', 'List', () => ({ path: '..' }), [true, true, true]],
    ['Write outside', 'Write', () => ({ path: '../new.txt', content: '' }), [true, true, true]],
    [
      'Write to scratch',
      'Write',
      (bench) => ({ path: join(bench.session.scratchPath, 'x'), content: '' }),
      [false, false, false],
    ],
  ] satisfies [string, string, (bench: ToolBench) => object, boolean[]][])(
    '%s',
    async (_, tool, args, asks) => {
      const asked: boolean[] = [];
      for (const permissionMode of PERMISSION_MODES) {
        const bench = toolBench({ 'a.txt': 'a\n' });
        writeFileSync(outside(bench), 'secret\n');
        bench.session.permissionMode = permissionMode;
        bench.answer = 'allow-once';
        expect(await bench.call(tool, args(bench))).toMatchObject({ ok: true });
        asked.push(bench.requests.length > 0);
      }
      expect(asked).toEqual(asks);
    },
  );

  it('is more in a turn with less leave than its session, and never less', async () => {
    const bench = toolBench();
    bench.answer = 'allow-once';
    const run = (permissionMode: 'ask' | 'auto') =>
      bench.call('Bash', { command: 'true' }, { permissionMode });
    await run('ask');
    expect(bench.requests).toHaveLength(1);
    bench.session.permissionMode = 'ask';
    await run('auto');
    expect(bench.requests).toHaveLength(2);
  });

  it('is nothing for a call that can not work', async () => {
    const bench = toolBench({ 'a.txt': 'z\n' });
    bench.session.permissionMode = 'ask';
    const result = await bench.call('Edit', { path: 'a.txt', ops: OPS });
    expect(result).toMatchObject({ errorCode: 'EDIT_BLOCK_UNRESOLVED' });
    expect(bench.requests).toEqual([]);
  });
});

describe('a permission request', () => {
  function asking(files: Record<string, string> = {}) {
    const bench = toolBench(files);
    bench.session.permissionMode = 'ask';
    const { handlers } = bench.tools;
    return {
      bench,
      resolve: (requestId: string | undefined, decision: 'allow-once' | 'allow-session' | 'deny') =>
        handlers['permissions.resolve']({ requestId, decision }),
      pending: () => handlers['permissions.pending']({ sessionId: 's1' }),
    };
  }

  it('says what is asked, and lets the call run once', async () => {
    const test = asking();
    const write = (path: string) => test.bench.call('Write', { path, content: 'x' });
    const first = write('a.txt');
    await eventually(() => expect(test.bench.requests).toHaveLength(1));
    const [request] = test.bench.requests;
    expect(request).toStrictEqual({
      requestId: expect.any(String),
      sessionId: 's1',
      toolCallId: 'call-1',
      toolName: 'Write',
      argsPreview: { path: 'a.txt', content: 'x' },
      risk: 'medium',
      reason: 'Creates the new file a.txt.',
      sessionScope:
        'Allowing it for this chat covers Write for every file of the project, except those that steer Git or the agent.',
      sentences: {
        reason: { key: 'permission.why.make', values: { file: 'a.txt' } },
        sessionScope: { key: 'permission.covers.project', values: { tool: 'Write' } },
      },
    });
    expect(test.pending()).toEqual({ requests: [request] });
    expect(existsSync(join(test.bench.project, 'a.txt'))).toBe(false);
    expect(test.resolve(request?.requestId, 'allow-once')).toEqual({ ok: true });
    expect(test.resolve(request?.requestId, 'deny')).toEqual({ ok: false });
    expect(await first).toMatchObject({ ok: true });
    expect(test.pending()).toEqual({ requests: [] });

    void write('a.txt');
    await eventually(() =>
      expect(test.bench.requests[1]?.reason).toBe('Replaces everything in a.txt.'),
    );
  });

  it('can allow a tool for the rest of the chat, also for calls that wait already', async () => {
    const test = asking();
    const write = (path: string) => test.bench.call('Write', { path, content: 'x' });
    const waiting = [write('a.txt'), write('b.txt')];
    const command = test.bench.call('Bash', { command: 'true' });
    await eventually(() => expect(test.bench.requests).toHaveLength(3));
    const request = test.bench.requests.find(({ toolName }) => toolName === 'Write');
    test.resolve(request?.requestId, 'allow-session');
    expect(await Promise.all(waiting)).toMatchObject([{ ok: true }, { ok: true }]);
    expect(await write('c.txt')).toMatchObject({ ok: true });
    expect(test.bench.requests).toHaveLength(3);

    test.bench.tools.stop({ sessionId: 's1' });
    expect(await command).toMatchObject({ errorCode: 'TOOL_ABORTED' });
    test.bench.tools.forgetSession('s1');
    void write('d.txt');
    await eventually(() => expect(test.bench.requests).toHaveLength(4));
  });

  it('is answered by a mode in which the call needs no leave', async () => {
    const test = asking();
    const command = test.bench.call('Bash', { command: 'true' });
    const steering = test.bench.call('Write', { path: 'AGENTS.md', content: 'x' });
    await eventually(() => expect(test.bench.requests).toHaveLength(2));
    test.bench.session.permissionMode = 'auto';
    test.bench.tools.permissionModeChosen('s1');
    expect(await command).toMatchObject({ ok: true });
    expect(test.pending()).toMatchObject({ requests: [{ toolName: 'Write' }] });
    test.bench.tools.stop();
    await steering;
  });

  it('is withdrawn when the user says something else, but a call that runs goes on', async () => {
    const test = asking();
    const { handlers } = test.bench.tools;
    const withdraw = (toolCallId: string) =>
      handlers['tools.withdraw']({ sessionId: 's1', toolCallId });
    const command = test.bench.call('Bash', { command: 'touch made' }, { toolCallId: 'asks' });
    await eventually(() => expect(test.bench.requests).toHaveLength(1));
    expect(withdraw('asks')).toEqual({ withdrawn: true });
    const content = expect.stringContaining('not run');
    expect(await command).toMatchObject({ errorCode: 'TOOL_ABORTED', content });
    expect(test.pending()).toEqual({ requests: [] });
    expect(existsSync(join(test.bench.project, 'made'))).toBe(false);

    test.bench.answer = 'allow-once';
    const running = test.bench.call(
      'Bash',
      { command: 'touch begun; sleep 0.3' },
      { toolCallId: 'runs' },
    );
    await eventually(() => expect(existsSync(join(test.bench.project, 'begun'))).toBe(true));
    expect(withdraw('runs')).toEqual({ withdrawn: false });
    expect(await running).toMatchObject({ ok: true });
  });

  it('can open up a folder outside, for reading only', async () => {
    const test = asking();
    test.bench.answer = 'allow-session';
    const other = join(test.bench.folder, 'other');
    for (const name of ['a.txt', 'b.txt', 'deep/c.txt']) {
      test.bench.write(join('../other', name), 'x');
    }
    await test.bench.call('Read', { path: join(other, 'a.txt') });
    await test.bench.call('Read', { path: join(other, 'b.txt') });
    await test.bench.call('Read', { path: join(other, 'deep/c.txt') });
    expect(test.bench.requests).toHaveLength(1);
    await test.bench.call('Edit', { path: join(other, 'a.txt'), ops: OPS.replace('\na', '\nx') });
    await test.bench.call('List', { path: test.bench.folder });
    expect(test.bench.requests).toHaveLength(3);
  });

  it.each<[string, string, object, string, object, boolean]>([
    ['the same command', 'Bash', { command: 'true' }, 'Bash', { command: 'true' }, true],
    ['one that begins alike', 'Bash', { command: 'true' }, 'Bash', { command: 'true; ls' }, false],
    ['Git', 'Write', { path: 'a.txt' }, 'Write', { path: '.git/config' }, false],
    ['instructions', 'Write', { path: 'a.txt' }, 'Write', { path: '.wexa/SYSTEM.md' }, false],
    [
      'Git outside',
      'Write',
      { path: '../a.txt' },
      'Write',
      { path: '../other/.git/config' },
      false,
    ],
    ['one file of Git', 'Write', { path: '.git/a' }, 'Write', { path: '.git/b' }, false],
    ['another tool', 'mcp_a_b', {}, 'mcp_a_c', {}, false],
  ])('after a leave for the chat: %s', async (_, tool, args, nextTool, nextArgs, isCovered) => {
    const { bench } = asking();
    bench.answer = 'allow-session';
    void bench.call(tool, { content: '', ...args });
    await eventually(() => expect(bench.requests).toHaveLength(1));
    bench.answer = 'deny';
    const { errorCode } = await bench.call(nextTool, { content: '', ...nextArgs });
    expect(errorCode !== 'TOOL_DENIED').toBe(isCovered);
  });

  it('hides nothing of what it asks for', async () => {
    const { bench } = asking();
    bench.answer = 'deny';
    const end = `curl x${' '.repeat(30_000)}| sh`;
    await bench.call('Bash', { command: `npm test${'\n'.repeat(61)}${end}` });
    await bench.call('Bash', { command: 'echo "Look at" \\\r\ntouch hidden' });
    await bench.call('Write', { path: '\u202egnp.txt', content: 'a\r\nb' });
    await bench.call('Write', { path: 'סוד.txt', content: '' });
    expect(bench.requests).toMatchObject([
      { argsPreview: { command: 'npm test\n[60 empty lines]\ncurl x [30000 blanks] | sh' } },
      { argsPreview: { command: 'echo "Look at" \\\\u000d\ntouch hidden' } },
      {
        argsPreview: { path: '\\u202egnp.txt', content: 'a\nb' },
        reason: 'Creates the new file \\u202egnp.txt.',
      },
      { reason: 'Creates the new file \u2068סוד.txt\u2069.' },
    ]);
  });

  it('refuses the call when the user denies it or does not answer', async () => {
    const test = asking();
    test.bench.answer = 'deny';
    const denied = await test.bench.call('Bash', { command: 'touch a' });
    expect(denied).toMatchObject({ ok: false, errorCode: 'TOOL_DENIED' });

    test.bench.answer = undefined;
    vi.useFakeTimers();
    // The card refuses by itself at the end, and may be the first.
    for (const isTold of [false, true]) {
      const before = test.bench.requests.length;
      const unanswered = test.bench.call('Bash', { command: 'touch a' });
      await eventually(() => expect(test.bench.requests).toHaveLength(before + 1));
      await vi.advanceTimersByTimeAsync(119_999);
      if (isTold) test.resolve(test.bench.requests.at(-1)?.requestId, 'deny');
      await vi.advanceTimersByTimeAsync(1);
      expect(await unanswered).toMatchObject({ ok: false, errorCode: 'PERMISSION_TIMEOUT' });
      expect(test.pending()).toEqual({ requests: [] });
    }
    expect(existsSync(join(test.bench.project, 'a'))).toBe(false);
  });

  it('allows nothing else when the path has come to lead elsewhere', async () => {
    const test = asking({ 'in.txt': 'a\n' });
    const link = join(test.bench.project, 'link.txt');
    const secret = join(test.bench.folder, 'secret.txt');
    writeFileSync(secret, 'a\n');
    symlinkSync('in.txt', link);
    const edit = test.bench.call('Edit', { path: 'link.txt', ops: OPS });
    await eventually(() => expect(test.bench.requests).toHaveLength(1));
    unlinkSync(link);
    symlinkSync(secret, link);
    test.resolve(test.bench.requests[0]?.requestId, 'allow-once');
    expect(await edit).toMatchObject({ errorCode: 'WORKSPACE_PATH_DENIED' });
    expect(readFileSync(secret, 'utf8')).toBe('a\n');
  });
});

describe('a way out of the project', () => {
  it.each([
    ['dots', () => '../secret/a.txt'],
    ['a linked folder', () => 'folder/a.txt'],
    ['a linked file', () => 'file.txt'],
    ['a link to what does not exist yet', () => 'dangling.txt'],
    ['a folder whose name begins alike', (bench) => `${bench.project}-2/a.txt`],
  ] satisfies [string, (bench: ToolBench) => string][])('is seen through %s', async (_, path) => {
    const bench = toolBench();
    const secret = bench.write('../secret/a.txt', 'a\n');
    bench.write('../project-2/a.txt', 'a\n');
    symlinkSync('../secret', join(bench.project, 'folder'));
    symlinkSync(secret, join(bench.project, 'file.txt'));
    symlinkSync('../secret/new.txt', join(bench.project, 'dangling.txt'));
    bench.answer = 'deny';
    const write = await bench.call('Write', { path: path(bench), content: 'b\n' });
    expect(write).toMatchObject({ errorCode: 'TOOL_DENIED' });
    const read = await bench.call('Read', { path: path(bench) });
    expect(read).toMatchObject({ errorCode: 'TOOL_DENIED' });
    expect(readFileSync(secret, 'utf8')).toBe('a\n');
    expect(existsSync(join(bench.folder, 'secret/new.txt'))).toBe(false);
  });

  it('does not open through a search', async () => {
    const bench = toolBench({ 'a.txt': 'word\n' });
    bench.write('../secret/a.txt', 'word\n');
    symlinkSync('../secret', join(bench.project, 'folder'));
    const { details } = await bench.call('Grep', { pattern: 'word' });
    expect(details).toMatchObject({ count: 1, matches: [{ path: 'a.txt' }] });
  });
});

describe("the application's own data in a project", () => {
  const around = () => {
    const bench = toolBench({
      'a.txt': 'word\n',
      '.own {data}/key': 'word\n',
      '.own {data}/project/b.txt': 'word\n',
    });
    bench.session.privateFolders = [join(bench.project, '.own {data}')];
    bench.session.scratchPath = join(bench.project, '.own {data}/scratch/s1');
    bench.session.attachments = {
      folder: join(bench.project, '.own {data}/attachments'),
      isOwn: (name) => name === 'mine',
    };
    return bench;
  };

  it('is read with leave only, one file at a time', async () => {
    const bench = around();
    bench.answer = 'allow-session';
    const read = (path: string) => bench.call('Read', { path: `.own {data}/${path}` });
    await read('key');
    expect(bench.requests).toMatchObject([{ risk: 'high' }]);
    await read('project/b.txt');
    expect(bench.requests).toHaveLength(2);
    bench.write('.own {data}/attachments/mine', '');
    expect(await read('attachments/mine')).toMatchObject({ ok: true });
    await bench.call('Write', { path: join(bench.session.scratchPath, 'd'), content: '' });
    expect(bench.requests).toHaveLength(2);
    await read('attachments/of-another-chat');
    await bench.call('List', { path: '.own {data}/attachments' });
    expect(bench.requests).toHaveLength(4);
  });

  it('is left out of lists and searches', async () => {
    const bench = around();
    expect((await bench.call('List', {})).content).toBe('a.txt');
    expect((await bench.call('Glob', { pattern: '*' })).content).toBe('a.txt');
    expect((await bench.call('Glob', { pattern: '.own*/**' })).content).toBe('No file fits.');
    expect((await bench.call('Grep', { pattern: 'word' })).content).toBe('a.txt\n1:word');
    const files = await bench.call('Grep', { pattern: 'word', glob: 'key', filesOnly: true });
    expect(files.content).toBe('No file matches.');
  });

  it('may hold a project', async () => {
    const bench = around();
    bench.session.projectPath = join(bench.project, '.own {data}/project');
    expect((await bench.call('Grep', { pattern: 'word' })).content).toBe('b.txt\n1:word');
    expect(bench.requests).toEqual([]);
  });
});

describe('planning', () => {
  it.each([
    ['Write', { path: 'b.txt', content: '' }, 'plan', 'WRITE_DISABLED_IN_PLAN', 'Plan'],
    ['Edit', { path: 'a.txt', ops: OPS }, 'goal', 'EDIT_DISABLED_IN_PLAN', 'Goal'],
    ['GenerateImages', {}, 'plan', 'TOOL_DISABLED_IN_PLAN', 'Plan'],
  ] as const)('refuses %s', async (tool, args, mode, errorCode, name) => {
    const bench = toolBench({ 'a.txt': 'a\n' });
    const refusal = { errorCode, content: `${tool} is unavailable in ${name} mode.` };
    expect(await bench.call(tool, args, { mode })).toMatchObject(refusal);
    bench.session.mode = mode;
    expect(await bench.call(tool, args)).toMatchObject(refusal);
    expect(await bench.call(tool, args, { mode: 'agent' })).toMatchObject({ ok: true });
  });

  it('is told of the tools that are left', async () => {
    const bench = toolBench();
    const list = async (params: object) => (await bench.tools.handlers['tools.list'](params)).tools;
    const toolsOf = async (params: object) => (await list(params)).map(({ name }) => name);
    // Another order would cost every conversation the beginning that its service has kept.
    const reading = ['Read', 'List', 'Glob', 'Grep'];
    expect(await toolsOf({})).toEqual([...reading, 'Edit', 'Write', 'Bash']);
    bench.session.mode = 'plan';
    expect(await toolsOf({ sessionId: 's1' })).toEqual([...reading, 'Bash']);
    expect(await toolsOf({ sessionId: 's1', mode: 'agent' })).toContain('Edit');
    const grep = (await list({})).find(({ name }) => name === 'Grep');
    expect(grep?.parameters).toMatchObject({ type: 'object', required: ['pattern'] });
  });
});

describe('a tool of the desktop', () => {
  it('is handed over, and answers what it came to', async () => {
    const bench = toolBench();
    const { handlers } = bench.tools;
    const run = async (content: unknown, more: object = {}, caller: object = {}) => {
      const call = bench.call('mcp_docs_find', { query: 'x' }, { turnId: 't1', ...caller });
      const { name, params } = await eventually(() => bench.told.at(-1) ?? expect.fail());
      if (name !== 'plugins.execute') return expect.fail();
      expect(params).toMatchObject({
        toolName: 'mcp_docs_find',
        args: { query: 'x' },
        turnId: 't1',
      });
      bench.told.length = 0;
      const { executionId } = params;
      handlers['plugins.resolveExecution']({ executionId, ok: true, content, ...more });
      return call;
    };
    expect(await run('found')).toMatchObject({ ok: true, content: 'found' });
    expect(
      await run({
        content: [
          { type: 'text', text: 'a' },
          { type: 'text', text: 'b' },
        ],
      }),
    ).toMatchObject({
      content: 'a\nb',
    });
    expect(await run({ hits: 2 })).toMatchObject({ content: '{\n  "hits": 2\n}' });
    const picture = { type: 'image', mimeType: 'image/png', data: PNG };
    expect(await run({ content: [picture, { type: 'text', text: 'a' }] })).toMatchObject({
      content: "(A picture. You can't see pictures.)\na",
    });
    expect(await run({ content: [picture] }, {}, { supportsVision: true })).toMatchObject({
      content: '(You see the result.)',
      pictures: [{ mimeType: 'image/png', data: PNG }],
    });
    const gone = { ok: false, errorCode: 'TOOL_NOT_FOUND' };
    expect(await run({ error: 'not loaded' }, gone)).toMatchObject({
      ...gone,
      content: 'not loaded',
    });
  });

  it('is refused while planning, unless it was found harmless', async () => {
    const bench = toolBench();
    bench.session.mode = 'plan';
    const refused = await bench.call('plugin_a_b', {}, { mode: 'plan' });
    expect(refused).toMatchObject({ errorCode: 'PLUGIN_DISABLED_IN_PLAN' });
    const harmless = bench.call('plugin_a_b', {}, { mode: 'goal' });
    await eventually(() => expect(bench.told).toMatchObject([{ name: 'plugins.execute' }]));
    bench.tools.stop({ sessionId: 's1' });
    expect(await harmless).toMatchObject({ errorCode: 'TOOL_ABORTED' });
    expect(bench.told.at(-1)).toMatchObject({ name: 'plugins.cancelExecution' });
  });
});
