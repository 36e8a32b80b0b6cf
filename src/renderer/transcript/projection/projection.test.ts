/*
 * Checks how messages become rows, how the work of subagents is gathered, and what stays the same
 * from one projection to the next. Messages are built by `transcript`, and `outline` writes rows
 * as short strings, so an expected result can be read at a glance. Where rows are to be reused the
 * tests compare with `toBe` or `===`, because equal copies would not do.
 */
import { describe, expect, it } from 'vitest';
import type { CompactionMark, TranscriptMessage } from '#shared/chat';
import { buildSubagentView } from './delegates.ts';
import { type AssistantTurn, buildTranscriptEntries, type TranscriptEntry } from './entries.ts';
import { createTranscriptProjection } from './projection.ts';
import { reuseTranscriptEntries } from './reuse.ts';

type Fields = Partial<TranscriptMessage>;
/**
 * A fixed start makes each time predictable: `at(1)` is when the second message of a transcript
 * was created.
 */
const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString();

/** Messages in their order, a second apart, named by their first member. */
function transcript(...rows: [id: string, fields: Fields][]): TranscriptMessage[] {
  // A row with a tool name becomes a tool message whose call id is its own id, so
  // `parentToolCallId` can name a row. The fields come last and override these defaults.
  return rows.map(([id, fields], index) => ({
    id,
    role: fields.toolName ? 'tool' : 'assistant',
    content: '',
    createdAt: at(index),
    status: 'complete',
    ...(fields.toolName && { toolCallId: id }),
    ...fields,
  }));
}

const user = { role: 'user', content: 'Do it.' } as const;
/** "user u", "turn a: thinking a, read r | a | …", with what subagents did in brackets. */
const outline = (entries: readonly TranscriptEntry[]) =>
  entries.map((entry) => {
    // Replies of the agent stand inside turns, so a message that is a row of its own is written as
    // the user's.
    if (entry.kind === 'message') return `user ${entry.message.id}`;
    if (entry.kind === 'compaction') return `mark ${entry.mark.id}`;
    const parts = entry.parts.map((part) => {
      if (part.kind === 'message') return part.message.id;
      return part.items
        .map((item) => {
          const inner = item.kind === 'tool' ? item.delegate : undefined;
          // Without any steps this is empty or undefined, and the brackets are left out.
          const did = inner?.items.map(({ kind, message }) => `${kind} ${message.id}`).join(', ');
          return `${item.kind} ${item.message.id}${did ? ` (${did})` : ''}`;
        })
        .join(', ');
    });
    return `turn ${entry.id}: ${parts.join(' | ')}`;
  });

/**
 * By default each task reports the delegation "d". A case that passes `toolResult: undefined`
 * overrides that and has a call without a result yet.
 */
const task = (id: string, fields: Fields = {}): [string, Fields] => [
  id,
  { toolName: 'Task', toolResult: { details: { delegationId: 'd' } }, ...fields },
];

describe('the rows of a transcript', () => {
  // In the resumed case the second call names "d" with spaces around it, which are trimmed, and
  // the third has no result, so only its `resume` ties it to the others. The chain from first to
  // second to third puts all three answers on the third call.
  it.each([
    {
      name: 'one turn for all that follows a prompt',
      messages: transcript(
        ['u', user],
        ['a', { thinking: 'Hm.' }],
        ['r', { toolName: 'Read' }],
        ['b', { content: 'Found it.', thinking: 'So.' }],
        ['w', { toolName: 'Write' }],
        ['c', { content: 'Done.' }],
      ),
      rows: ['user u', 'turn a: thinking a, tool r, thinking b | b | tool w | c'],
    },
    {
      name: 'subagents apart from other steps',
      messages: transcript(
        ['r', { toolName: 'Read' }],
        task('t'),
        ['inner', { toolName: 'Grep', parentToolCallId: 't' }],
        ['answer', { content: 'There.', thinking: 'Hm.', parentToolCallId: 't' }],
        ['g', { toolName: 'Grep' }],
      ),
      rows: ['turn r: tool r | tool t (tool inner, thinking answer, answer answer) | tool g'],
    },
    {
      name: 'a resumed subagent where it was last at work',
      messages: transcript(
        task('first'),
        ['one', { content: 'One.', parentToolCallId: 'first' }],
        task('second', { toolArgs: { resume: ' d ' } }),
        ['two', { content: 'Two.', parentToolCallId: 'second' }],
        task('third', { toolArgs: { resume: 'd' }, toolResult: undefined }),
        ['three', { content: 'Three.', parentToolCallId: 'third' }],
      ),
      rows: [
        'turn first: tool first, tool second, tool third (answer one, answer two, answer three)',
      ],
    },
    {
      name: 'nothing for a reply without content, but a row for its failure',
      messages: transcript(
        ['u', user],
        ['blank', { content: ' \n', thinking: ' ' }],
        ['v', user],
        ['failed', { error: { code: 'TIMEOUT', message: 'Too slow.' } }],
      ),
      rows: ['user u', 'user v', 'turn failed: failed'],
    },
    {
      name: 'a prompt that could not be sent apart from the answer before it',
      messages: transcript(
        ['u', user],
        ['a', { content: 'Text.' }],
        ['unsent:1', { error: { code: 'HOST_UNAVAILABLE', message: 'Gone.' } }],
      ),
      rows: ['user u', 'turn a: a', 'turn unsent:1: unsent:1'],
    },
    {
      name: 'the searches that a provider made for a reply',
      messages: transcript([
        'a',
        { content: 'Found.', hostedSearch: { rounds: [{ query: 'x' }, { query: 'y' }] } },
      ]),
      rows: ['turn a: hostedSearch a, hostedSearch a | a'],
    },
  ])('show $name', ({ messages, rows }) => {
    expect(outline(buildTranscriptEntries(messages).entries)).toEqual(rows);
  });

  // The turn takes its id from "r", but its anchor is "a", the first message with text. The step
  // "r" ended when "a" was created, at second 1. The thinking of "b" gets no end, because the text
  // after it belongs to the same message.
  it('tell which text a turn begins with, and when its steps ended', () => {
    const [turn] = buildTranscriptEntries(
      transcript(
        ['r', { toolName: 'Read' }],
        ['a', { content: 'Text.' }],
        ['b', { thinking: 'Hm.', content: 'More.' }],
      ),
    ).entries as AssistantTurn[];
    expect(turn?.anchorId).toBe('a');
    // An empty object matches any part, so this line checks the number of parts and the first
    // one's end.
    expect(turn?.parts).toMatchObject([{ endedAt: at(1) }, {}, {}, {}]);
    expect(turn?.parts[2]).not.toHaveProperty('endedAt');
  });

  it('are cut where the context was compacted', () => {
    const mark = (id: string, throughMessageId: string): CompactionMark => ({
      id,
      throughMessageId,
      generation: 1,
      summaryTokens: 10,
      summarized: true,
    });
    const messages = transcript(['a', { content: 'One.' }], ['b', { content: 'Two.' }]);
    // Two marks on one message keep their order, and a mark whose message is not in the transcript
    // gives no row. A mark also ends the turn, so "b" begins another.
    const marks = [mark('m', 'a'), mark('n', 'a'), mark('lost', 'gone')];
    expect(outline(buildTranscriptEntries(messages, marks).entries)).toEqual([
      'turn a: a',
      'mark m',
      'mark n',
      'turn b: b',
    ]);
  });
});

// The first call reports "d", the next resumes "d" but reports "e", and the last resumes "e"
// without a result. All these ids must lead to one list, while "other" names no delegation and
// stays apart. The results also cover both shapes: the id inside `details` and the id at the top.
it('knows all tasks of a subagent by any of its calls', () => {
  const messages = transcript(
    task('first', { toolArgs: { task: ' Look. ' } }),
    ['a', { parentToolCallId: 'first', content: 'Seen.' }],
    ['other', { toolName: 'Task' }],
    ['x', { parentToolCallId: 'other', content: 'Not mine.' }],
    task('again', { toolArgs: { resume: 'd' }, toolResult: { delegationId: 'e' } }),
    ['b', { parentToolCallId: 'again', toolName: 'Read' }],
    ['c', { parentToolCallId: 'again', thinking: 'Hm.', content: 'Done.' }],
    task('running', { toolArgs: { resume: 'e' }, toolResult: undefined }),
  );
  for (const id of ['d', 'e', 'first', 'running']) {
    const told = buildSubagentView(messages, id).map(({ task: asked, steps }) => [
      asked,
      ...steps.map(({ kind, message }) => `${kind} ${message.id}`),
    ]);
    // Each list begins with the trimmed task, which is empty for the calls that only resume. The
    // running call has no steps yet.
    expect(told).toEqual([['Look.', 'answer a'], ['', 'tool b', 'thinking c', 'answer c'], ['']]);
  }
  expect(buildSubagentView(messages, 'nobody')).toEqual([]);
});

describe('a projection after another', () => {
  const messages = transcript(
    ['u', user],
    ['r', { toolName: 'Read' }],
    task('t'),
    ['inner', { content: 'Inner.', parentToolCallId: 't' }],
    ['a', { content: 'Text.' }],
    ['v', user],
    ['w', { toolName: 'Write' }],
    ['b', { content: 'More.' }],
  );
  // Shared by the tests below, which hold each later projection against these very objects.
  const before = buildTranscriptEntries(messages).entries;
  const projectAgain = (changed: TranscriptMessage[]) =>
    reuseTranscriptEntries(before, buildTranscriptEntries(changed).entries);
  // Copies only the message that changes. The others stay the same objects, so any other new row
  // would be a failure to reuse.
  const change = (id: string, fields: Fields) =>
    messages.map((message) => (message.id === id ? { ...message, ...fields } : message));
  const partsOf = (entry: TranscriptEntry | undefined) => (entry as AssistantTurn).parts;

  it('is the same when nothing has changed', () => {
    // The list passed in is a copy, yet the former array itself must come back.
    expect(projectAgain([...messages])).toBe(before);
  });

  it('has new objects for a streaming reply and its turn only', () => {
    const entries = projectAgain(change('b', { content: 'More and more.' }));
    // This compares by content and the next check by identity; the fourth row is the turn of "w"
    // and "b".
    expect(entries.slice(0, 3)).toEqual(before.slice(0, 3));
    expect(entries.map((entry, index) => entry === before[index])).toEqual([
      true,
      true,
      true,
      false,
    ]);
    // The step "w" stands in the same turn as the streaming reply and must survive its change.
    expect(partsOf(entries[3])[0]).toBe(partsOf(before[3])[0]);
  });

  // The message "inner" has no row of its own; it shows through the call "t". So that part must be
  // new, while the parts before and after it stay.
  it('has new objects for the call whose subagent went on', () => {
    const entries = projectAgain(change('inner', { content: 'Inner life.' }));
    const [read, call, text] = partsOf(entries[1]);
    expect(read).toBe(partsOf(before[1])[0]);
    expect(call).not.toBe(partsOf(before[1])[1]);
    expect(text).toBe(partsOf(before[1])[2]);
  });
});

describe('a projection that follows a transcript', () => {
  const first = transcript(
    ['u', user],
    task('t'),
    ['inner', { content: 'Inner.', parentToolCallId: 't' }],
    ['a', { content: 'Text.' }],
    ['v', user],
    ['b', { content: 'More.' }],
  );
  // Added rows count their seconds from 0 again. Their place in the list sets the order, not their
  // time.
  const next = (...rows: [string, Fields][]) => [...first, ...transcript(...rows)];

  // The cases cover growth at the end, changes further up, cuts and a complete exchange. `with`
  // and `slice` return new arrays, so `first` stays intact for the other cases.
  it.each([
    ['a longer reply', first.with(-1, { ...(first[5] as TranscriptMessage), content: 'More!' })],
    ['a new prompt', next(['w', user])],
    ['another word of a subagent', next(['late', { content: 'Late.', parentToolCallId: 't' }])],
    ['a resumed subagent', next(task('again', { toolArgs: { resume: 'd' } }))],
    ['a changed prompt', first.with(4, { ...(first[4] as TranscriptMessage), content: 'No.' })],
    ['a shorter transcript', first.slice(0, 3)],
    ['another transcript', transcript(['x', user], ['y', { content: 'Other.' }])],
    ['none', []],
  ])('shows %s as one from the start would', (_, messages) => {
    // A projection remembers what it was last given, so each case needs one of its own.
    const project = createTranscriptProjection();
    const { entries } = project(first);
    const followed = project(messages);
    expect(followed).toMatchObject(buildTranscriptEntries(messages));
    // Going back to the first transcript must give its rows again, whatever the step between has
    // left in memory.
    expect(project(first).entries).toEqual(entries);
  });

  it('knows a turn again when the messages before those on screen arrive', () => {
    const all = transcript(
      ['u', user],
      ['r', { toolName: 'Read' }],
      ['g', { toolName: 'Grep' }],
      ['a', { content: 'Text.' }],
    );
    const project = createTranscriptProjection();
    // Only "g" and "a" are loaded at first, so the turn and its group of steps are named after
    // "g". With all messages there they would begin with "r".
    project(all.slice(2));
    const longer = [...all, ...transcript(['b', { content: 'More.' }])];
    // The second round adds a reply, to show that the kept ids last beyond the projection in which
    // the earlier messages arrived.
    for (const messages of [all, longer]) {
      const [, turn] = project(messages).entries;
      expect(turn).toMatchObject({ id: 'g' });
      expect((turn as AssistantTurn).parts[0]).toMatchObject({ id: 'tool-g-' });
    }
  });

  it('keeps the rows before the last prompt, and all of them when nothing shows', () => {
    const project = createTranscriptProjection();
    const { entries } = project(first);
    // A reply of blanks is not shown, so the very same array is expected.
    expect(project(next(['c', { content: ' ' }])).entries).toBe(entries);
    const followed = project(next(['c', { content: 'Still more.' }])).entries;
    // The new text joins the last turn, the one "b" began, so that row alone is new.
    expect(followed.map((entry, index) => entry === entries[index])).toEqual([
      true,
      true,
      true,
      false,
    ]);
  });
});
