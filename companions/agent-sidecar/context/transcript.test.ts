/*
 * Checks how transcript rows become the entries that a model reads: what it is told about pictures
 * that are gone, and when earlier work counts as cut off. Rows go through `contextFromTranscript`;
 * the first two tests then read the messages of a `Conversation` built from the entries, the
 * others look at the entries themselves. Only the last test makes files of its own.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import process from 'node:process';
import { expect, it, onTestFinished } from 'vitest';
import { submissionText, type TranscriptMessage } from '#shared/chat';
import { Conversation } from './conversation.ts';
import { atWork } from './cut-off.ts';
import { contextFromTranscript } from './transcript.ts';

/**
 * No row gets a `turnId`, so neighbours count as one turn and `approvalBetween` adds no approval.
 * `more` is spread last and wins over the defaults.
 */
const row = (
  role: TranscriptMessage['role'],
  id: string,
  more: Partial<TranscriptMessage>,
): TranscriptMessage => ({ role, id, content: '', createdAt: '', status: 'complete', ...more });

const artifact = { relativePath: 'plan.md', sha256: '', sizeBytes: 0 };
/**
 * Goes into a row's `content`, which is what the model reads of a tool row without a `toolResult`.
 */
const APPROVED = submissionText({ artifact, status: 'approved' });

it('says which pictures the agent has seen and no longer has, and names files as it knows them', async () => {
  const attachments = [
    { kind: 'file' as const, name: 'a b.txt', ref: 'a b.txt' },
    {
      kind: 'image' as const,
      name: 'dot',
      ref: `attachments/${'0'.repeat(64)}`,
      agentPath: 'dot.png',
    },
  ];
  // The picture names no file: it counts as seen but none is kept, so the note says that the
  // pictures are gone, not just some of them.
  const content = [{ type: 'text', text: 'dot.png is a picture.' }, { type: 'picture' }];
  const entries = await contextFromTranscript(
    [
      row('user', 'u', { content: 'Look', attachments }),
      row('assistant', 'a', {}),
      row('tool', 'c', { toolName: 'Read', toolResult: { content } }),
      row('assistant', 'b', { content: 'A dot.' }),
    ],
    { attachmentsDir: '/data', scratchDir: '/scratch/s' },
    100_000,
  );
  // The note stands before 'A dot.' because the first row that is not a tool's closes the calls
  // before it.
  expect(new Conversation(entries).messages(true).map(({ text }) => text)).toEqual([
    'Look\n@"a b.txt" @dot.png',
    '',
    'dot.png is a picture.',
    expect.stringContaining('Read them again to see them'),
    'A dot.',
  ]);
});

// The boolean tells whether the note is expected. A submitted plan ends the work in order, unless
// its result says that it was approved: then steps were still to follow.
it.each<[string, TranscriptMessage[], boolean]>([
  [
    'its calls, which a crash has lost',
    [row('assistant', 'a', { replay: { called: true } })],
    true,
  ],
  ['a call', [row('assistant', 'a', {}), row('tool', 'c', { toolName: 'Bash' })], true],
  ['half a sentence', [row('assistant', 'a', { content: 'I', status: 'aborted' })], true],
  ['a plan', [row('assistant', 'a', {}), row('tool', 'c', { toolName: 'SubmitPlan' })], false],
  [
    'a plan that was approved, and stopped before its first step',
    [row('assistant', 'a', {}), row('tool', 'c', { toolName: 'SubmitPlan', content: APPROVED })],
    true,
  ],
  ['its last word', [row('assistant', 'a', { content: 'Done.' })], false],
  [
    'its last word on a file that names a subagent at work',
    [
      row('assistant', 'a', {}),
      row('tool', 'c', { toolName: 'Read', content: atWork('Delete it. A scout', true) }),
      row('assistant', 'b', { content: 'Done.' }),
    ],
    false,
  ],
])('knows of work that has ended with %s whether it was cut off', async (_, rows, isCutOff) => {
  const content = 'Tidy up';
  const folders = { attachmentsDir: '/data', scratchDir: '/scratch/s' };
  const entries = await contextFromTranscript(
    [row('user', 'u', { content }), ...rows],
    folders,
    1e5,
  );
  const conversation = new Conversation(entries);
  conversation.begin({ role: 'user', text: 'Hello' });
  // The new prompt is the last message, so a note on stopped work shows in the one before it.
  const before = conversation.messages(true).at(-2)?.text;
  expect(before?.includes('I was stopped here.')).toBe(isCutOff);
});

it('does not take work for stopped that only made room for the next prompt', async () => {
  const entries = await contextFromTranscript(
    [
      row('user', 'u', { content: 'Rename it everywhere' }),
      row('assistant', 'a', {}),
      row('tool', 'c', { toolName: 'Bash' }),
      row('user', 'v', { content: 'And the changelog', interrupts: true }),
    ],
    { attachmentsDir: '/data', scratchDir: '/scratch/s' },
    1e5,
  );
  // The interrupting prompt is last, the note right before it. The dot in the pattern matches no
  // line break, so both phrases must share a line.
  expect(entries.at(-2)?.text).toMatch(/came in between.* still have to be done/);
});

it.skipIf(process.platform === 'win32')('waits for no pipe in the place of a picture', async () => {
  // The inner folder has the fixed name `s` because the picture's path below starts with it and is
  // resolved from the parent.
  const scratchDir = join(mkdtempSync(join(tmpdir(), 'transcript-')), 's');
  onTestFinished(() => rmSync(dirname(scratchDir), { recursive: true }));
  const file = `s/.pictures/1-${crypto.randomUUID()}`;
  mkdirSync(join(scratchDir, '.pictures'), { recursive: true });
  // Opening a pipe to read blocks until somebody writes to it, and nobody does here, so a plain
  // open would hang the test.
  execFileSync('mkfifo', [join(dirname(scratchDir), file)]);
  const toolResult = { content: [{ type: 'picture', file }] };
  const entries = await contextFromTranscript(
    [row('tool', 'c', { toolName: 'Read', toolResult })],
    { attachmentsDir: '/data', scratchDir },
    100_000,
  );
  expect(entries.at(-1)).toMatchObject({ text: expect.stringContaining('Read them again') });
});
