/*
 * Checks the functions behind the tool rows of a transcript: the blocks of a call, its chips and
 * state, what a permission request shows, how a subagent is followed through several calls, and
 * how steps, pictures and films are counted. The tests render nothing. Most build a tool message
 * with `call`, wrap it with `item` where a function takes the steps of a turn, and compare plain
 * data. Time spans are worked out from fixed timestamps, so no test waits for a clock. The store
 * of opened rows is made anew in its own test, so no state passes from one test to another.
 */
import { describe, expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import type { ToolItem } from '../projection/entries.ts';
import { activitySummary, turnTimeSpan } from './activity.ts';
import {
  agentNamesSummary,
  delegationSpan,
  delegationStatuses,
  delegationTimings,
  taskControlEntries,
  taskControlStatus,
} from './delegations.ts';
import { DisclosureChoiceStore } from './disclosure.tsx';
import { beginningOf, type SheetBlock } from './folded-blocks.ts';
import { failedImagesOf, filmOf, generatedImagesOf } from './generated-image-list.ts';
import { permissionBlocks } from './permission-blocks.ts';
import { blockCopyText, hasToolDetails, toolResultBlocks } from './tool-blocks.ts';
import { toolResultChips } from './tool-chips.ts';
import { toolState } from './tool-state.ts';

/**
 * Builds a call that has ended well, unless told otherwise. `more` is spread last and so wins over
 * every default, which is how the tests below set an error status, a duration or a whole
 * `toolResult`. Without `details` there is no `toolResult` key at all. The id is the tool's name,
 * so two calls of one tool share it.
 */
const call = (
  toolName: string,
  toolArgs: unknown,
  details?: unknown,
  more: Partial<TranscriptMessage> = {},
): TranscriptMessage => ({
  id: toolName,
  role: 'tool',
  content: '',
  createdAt: '2026-01-01T00:00:00.000Z',
  status: 'complete',
  toolStatus: 'success',
  toolName,
  toolArgs,
  ...(details !== undefined && { toolResult: { content: [], details } }),
  ...more,
});

const item = (message: TranscriptMessage): ToolItem => ({ kind: 'tool', message });

/** The blocks in short: role and text of each. */
const shown = (message: TranscriptMessage) =>
  toolResultBlocks(message, { hideSummaryArg: true }).map((block) => [
    block.role,
    blockCopyText(block),
  ]);

describe('the body of a call', () => {
  // Each row is a title, a message and the expected pairs of role and text. The summary argument
  // is hidden here, so the failed `Read` lists `offset: 5` but not its path. Exit code 2 of `ls`
  // makes no block; it is tested as a chip further down. The third match of `Grep` has a word for
  // its line number and no text, so it is left out while the other two keep their order.
  it.each<[string, TranscriptMessage, [string, string][]]>([
    [
      'shows a file that was read',
      call('Read', { path: 'a.py' }, { path: 'a.py', content: 'x = 1' }),
      [['content', 'x = 1']],
    ],
    [
      'shows what a command says, and not the command again',
      call('Bash', { command: 'ls' }, { stdout: 'a', stderr: 'b', exitCode: 2 }),
      [
        ['stdout', 'a'],
        ['stderr', 'b'],
      ],
    ],
    ['is empty for a silent command', call('Bash', { command: 'ls' }, { stdout: '' }), []],
    [
      'says why a call has failed, and what it was given',
      call('Read', { path: 'a', offset: 5 }, { error: 'Gone', code: 'NOT_FOUND' }),
      [
        ['error', 'NOT_FOUND: Gone'],
        ['input', 'offset: 5'],
      ],
    ],
    [
      'keeps matches in their order',
      call(
        'Grep',
        { pattern: 'x' },
        {
          matches: [
            { path: 'a', line: 1, text: 'x' },
            { path: 'b', line: 2, text: 'xx' },
            { path: 'a', line: 'three' },
          ],
        },
      ),
      [['matches', 'a:1: x\nb:2: xx']],
    ],
    [
      'lists anything it does not know, but for the record of a change',
      call('tides_get', { harbour: 'x' }, { rows: 7, review: {}, note: 'a\nb', tags: ['c', 'd'] }),
      [
        ['details', 'rows: 7'],
        ['details', 'a\nb'],
        ['files', 'c\nd'],
        ['input', 'harbour: x'],
      ],
    ],
    [
      'tells what the user was asked and has answered in words',
      call('Ask', { questions: [{ question: 'Which colour?' }] }, undefined, {
        toolResult: {
          content: [{ type: 'text', text: 'Which colour?\n→ blue' }],
          details: { questions: [{ question: 'Which colour?' }], answers: [['blue']] },
        },
      }),
      [['output', 'Which colour?\n→ blue']],
    ],
    [
      'has the whole answer of a call whose row says what it was about',
      call('plugin_page', { action: 'fill', element: 'e1' }, undefined, {
        toolResult: { content: [{ type: 'text', text: 'Filled.' }], details: { subject: 'Name' } },
      }),
      [
        ['output', 'Filled.'],
        ['input', 'element: e1'],
      ],
    ],
    [
      'takes plain text as it is',
      call('odd', {}, undefined, { toolResult: 'done' }),
      [['output', 'done']],
    ],
  ])('%s', (_, message, blocks) => {
    // Order and number count too: a block too many fails as much as a missing one.
    expect(shown(message)).toEqual(blocks);
  });

  it('lists so many matches, and counts the others', () => {
    const matches = Array.from({ length: 250 }, (_, line) => ({ path: 'a', line, text: '' }));
    const [block] = toolResultBlocks(call('Grep', { pattern: 'x' }, { matches }));
    expect(block).toMatchObject({ kind: 'matches', hidden: 50 });
  });
});

// The numbers are the lines drawn and the lines said to follow. A hundred times `a` with a line
// break gives 40 drawn and 60 more, so the empty piece behind the last break is not counted. The
// text of 100,000 letters has one line only, yet one more is told, because a line that is cut has
// a rest as well.
it.each([
  ['a short text', 'a\nb', 2, 0],
  ['many lines', 'a\n'.repeat(100), 40, 60],
  ['one line without an end', 'a'.repeat(100_000), 1, 1],
])('draws no more of %s than can be seen', (_, text, lines, more) => {
  // A result that is a plain string becomes one output block, so the first block holds the whole
  // text. The cast is for the type checker: `beginningOf` takes sheet blocks only.
  const [block] = toolResultBlocks(call('odd', {}, undefined, { toolResult: text }));
  const { beginning, moreLines } = beginningOf(block as SheetBlock);
  expect(blockCopyText(beginning).split('\n')).toHaveLength(lines);
  expect(moreLines).toBe(more);
});

describe('what the user is asked to allow', () => {
  // The kind of each block is compared here, not its role as above, as it tells whether an
  // argument stands among the fields or as code.
  const asked = (toolName: string, args: object) =>
    permissionBlocks(toolName, args).map((block) => [block.kind, blockCopyText(block)]);

  // The order of the blocks does not follow that of the arguments: `Write` is given its content
  // first, and still shows the path before it. For `Bash` the command leads and the folder
  // follows. Items of `GenerateImages` are numbered from 1, with the count behind `×` and the
  // source pictures behind `←`, each only where it was given. `ops` that is a mere string is shown
  // as it stands.
  it.each<[string, object, [string, string][]]>([
    [
      'GenerateImages',
      {
        items: [
          { prompt: 'a fox', count: 2 },
          { prompt: 'at night', images: ['a.png'] },
        ],
      },
      [['fields', '1: a fox × 2\n2: at night ← a.png']],
    ],
    [
      'Write',
      { content: 'text', path: 'a.txt' },
      [
        ['fields', 'path: a.txt'],
        ['code', 'text'],
      ],
    ],
    [
      'Edit',
      { path: 'a.txt', ops: 'no blocks' },
      [
        ['fields', 'path: a.txt'],
        ['code', 'no blocks'],
      ],
    ],
    [
      'Bash',
      { command: 'rm x', cwd: '/etc' },
      [
        ['code', 'rm x'],
        ['fields', 'cwd: /etc'],
      ],
    ],
  ])('%s always names its target', (toolName, args, blocks) => {
    expect(asked(toolName, args)).toEqual(blocks);
  });
});

describe('the row of a call', () => {
  it('opens only where there is more to see', () => {
    // Just the output and the hiding of the command vary. The exit code is 0 in all three cases,
    // which alone gives a row nothing to open for.
    const opens = (stdout: string, hideSummaryArg = true) =>
      hasToolDetails(call('Bash', { command: 'mkdir tides' }, { stdout, exitCode: 0 }), {
        hideSummaryArg,
      });
    expect(opens('made')).toBe(true);
    expect(opens('')).toBe(false);
    // The rest of a long command stands there.
    expect(opens('', false)).toBe(true);
  });

  // An offset counts from 0 and the chip from 1, so offset 0 with 50 lines reads `L1-L50`. An
  // offset of 0.5 is no line, so that row has no chip for lines and keeps only the one for the
  // cut. For `Glob` the given count of 3 is told although the list of files is empty.
  it.each([
    [{ exitCode: 2, bytes: 9 }, 'Bash', ['exit 2', 'size 9 B']],
    [{ offset: 0, lineCount: 50, bytes: 9 }, 'Read', ['lines 50,L1-L50']],
    [{ offset: 0.5, lineCount: 50, truncated: true }, 'Read', ['truncated ']],
    [{ files: [], count: 3, root: 'scratch' }, 'Glob', ['files 3', 'scratch ']],
  ])('tells of %j', (details, toolName, chips) => {
    const told = toolResultChips(call(toolName, {}, details)).map((chip) => {
      // A chip may have a count, a text or neither. With neither, the value is empty and the role
      // keeps its space, hence `truncated ` and `scratch ` in the table.
      const value = 'count' in chip ? chip.count : 'text' in chip && chip.text;
      return `${chip.role} ${value || ''}`;
    });
    expect(told).toEqual(chips);
  });

  // Spread into the call by the first four rows. The last two leave it out, so their status stays
  // `success`, and exit code 1 alone has to make the state `failed`.
  const failed = { toolStatus: 'error', isError: true } as const;
  it.each([
    ['a refusal', { code: 'TOOL_DENIED' }, failed, 'denied'],
    ['silence', { code: 'PERMISSION_TIMEOUT' }, failed, 'denied'],
    ['the user, who stopped it', { code: 'TOOL_ABORTED' }, failed, 'stopped'],
    ['a failure of its own', { code: 'NOT_FOUND' }, failed, 'failed'],
    ['a command that could not do it', { exitCode: 1 }, {}, 'failed'],
    ['nothing but its end', { exitCode: 0 }, {}, 'done'],
  ])('tells what has ended it: %s', (_, details, more, state) => {
    expect(toolState(call('Bash', {}, details, more))).toBe(state);
  });
});

describe('a subagent', () => {
  // The call that starts subagent `d` at 1000 ms. `more` can add to these details or replace them.
  const task = (status: string, more = {}) =>
    item(call('Task', {}, { delegationId: 'd', status, startedAt: 1000, ...more }));
  const told = (toolName: string, details: object) => item(call(toolName, {}, details));

  // The flag tells whether the turn is still running. A later report moves `running` on to
  // `completed`, but `running` from a list does not undo `timed_out`. Being listed under `stopped`
  // outweighs the status `running` in that very entry. Once the turn is over, a subagent still
  // said to run counts as `aborted`.
  it.each([
    [
      'the latest word',
      [
        task('running'),
        told('TaskWait', { delegations: [{ delegationId: 'd', status: 'completed' }] }),
      ],
      true,
      'completed',
    ],
    [
      'its own last word',
      [
        task('timed_out'),
        told('TaskList', { delegations: [{ delegationId: 'd', status: 'running' }] }),
      ],
      true,
      'timed_out',
    ],
    [
      'that it was stopped',
      [task('running'), told('TaskStop', { stopped: [{ delegationId: 'd', status: 'running' }] })],
      true,
      'stopped',
    ],
    ['that the turn is over', [task('running')], false, 'aborted'],
  ])('is where %s has it', (_, items, turnLive, status) => {
    expect(delegationStatuses(items, { turnLive }).get('d')).toBe(status);
  });

  it('works from its start until all are done', () => {
    // The other one has no end. Together they span from the earlier start, 500 rather than 1000,
    // and have no end either, although the first was done at 3000.
    const other = item(call('Task', {}, { delegationId: 'e', startedAt: 500 }));
    const items = [task('completed', { completedAt: 3000 }), other];
    expect(delegationSpan(items, delegationTimings(items))).toEqual({ startedAt: 500 });
    // The timings still hold both subagents, but only the items given count, so the span is now
    // 1000 to 3000.
    expect(delegationSpan(items.slice(0, 1), delegationTimings(items))).toEqual({
      startedAt: 1000,
      completedAt: 3000,
    });
  });

  it('is summed up with others by who looks after them', () => {
    const entry = (delegationId: string, agent: string, status: string) => ({
      delegationId,
      agent,
      status,
    });
    // Three subagents of two names, each ended in another way.
    const entries = taskControlEntries(
      call(
        'TaskWait',
        {},
        {
          delegations: [
            entry('1', 'review', 'completed'),
            entry('2', 'review', 'stopped'),
            entry('3', 'docs', 'failed'),
          ],
        },
      ),
    );
    // Names stand in the order in which they first appear, and the number is added only from two
    // on.
    expect(agentNamesSummary(entries)).toBe('review ×2, docs');
    // One failure outweighs those that were completed or stopped.
    expect(taskControlStatus(entries)).toBe('failed');
  });
});

describe('several steps', () => {
  const thinking = { kind: 'thinking', message: call('', {}) } as const;
  // Exit code 1 makes this step an issue although its tool status is `success`; the search has no
  // details and is none.
  const run = item(call('Bash', {}, { exitCode: 1 }));
  const search = item(call('Grep', {}));
  // Thinking does not count beside tools: two commands and a thought are 2 commands, with 2
  // issues. It is counted only where there is nothing else. A search and a command have no label
  // in common and fall back to the one for tools.
  it.each([
    [[run, run, thinking], 'chat.activityCommands', 2, 2],
    [[search], 'chat.activitySearches', 1, 0],
    [[search, run], 'chat.activityTools', 2, 1],
    [[thinking, thinking], 'chat.activityThinking', 2, 0],
  ])('are counted as what they have in common (%#)', (items, label, count, issues) => {
    expect(activitySummary(items)).toMatchObject({ label, count, issues });
  });

  it('last until the latest of them has ended', () => {
    const late = call('Bash', {}, {}, { toolDurationMs: 5000 });
    // The date of the second step cannot be parsed. It must be passed over, as a NaN would spoil
    // the earliest start and the latest end of the whole turn.
    const items = [item(late), item(call('Read', {}, {}, { createdAt: 'never' }))];
    const startedAt = Date.parse(late.createdAt);
    const part = { kind: 'activity', items } as const;
    expect(turnTimeSpan([part])).toEqual({ startedAt, endedAt: startedAt + 5000 });
    // With that step alone there is no time to tell, so neither start nor end is given.
    expect(turnTimeSpan([{ ...part, items: items.slice(1) }])).toEqual({});
  });
});

it('numbers pictures by what was asked for', () => {
  const results = [
    { status: 'succeeded', path: 'a.png' },
    { status: 'failed', errorCode: 'LIMIT' },
    { status: 'succeeded', path: 'c.png', mimeType: 'image/png' },
  ];
  const message = call('GenerateImages', {}, { kind: 'generated-images', results });
  // The index is the place in the results, not among the pictures that were made. The failure at 1
  // leaves a gap, so the third stays 2.
  expect(generatedImagesOf(message).map(({ index }) => index)).toEqual([0, 2]);
  expect(failedImagesOf(message)).toEqual([{ index: 1, errorCode: 'LIMIT' }]);
});

it('shows the pictures and films of the media script', () => {
  const made = (result: object) => call('PlatformMedia', {}, { kind: 'platform-media', result });
  // Here pictures and failures come in two lists. The numbers of the failures go on behind the
  // pictures: one picture at 0, so the first failure is 1.
  const pictures = made({ images: [{ file: '/a/image-1.png' }], failures: [{ message: 'no' }] });
  expect(generatedImagesOf(pictures)).toEqual([{ path: '/a/image-1.png', index: 0 }]);
  expect(failedImagesOf(pictures)).toEqual([{ index: 1 }]);
  expect(filmOf(made({ status: 'completed', file: '/a/video.mp4' }))).toBe('/a/video.mp4');
});

it('tells only those whose row was opened or closed', () => {
  const store = new DisclosureChoiceStore();
  const heard: string[] = [];
  const leave = store.subscribe('a', () => heard.push('a'));
  store.subscribe('b', () => heard.push('b'));
  store.set('a', { open: true });
  // The same choice in a new object is no change, so nobody is told a second time.
  store.set('a', { open: true });
  leave();
  store.set('a', { open: false });
  // One entry in all: the repeated choice was silent, the closing came after `leave`, and the
  // listener of `b` never heard of `a`.
  expect(heard).toEqual(['a']);
});
