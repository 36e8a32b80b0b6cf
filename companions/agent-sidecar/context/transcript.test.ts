import { expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { Conversation } from './conversation.ts';
import { contextFromTranscript } from './transcript.ts';

const row = (
  role: TranscriptMessage['role'],
  id: string,
  more: Partial<TranscriptMessage>,
): TranscriptMessage => ({ role, id, content: '', createdAt: '', status: 'complete', ...more });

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
  expect(new Conversation(entries).messages(true).map(({ text }) => text)).toEqual([
    'Look\n@"a b.txt" @dot.png',
    '',
    'dot.png is a picture.',
    expect.stringContaining('Read them again to see them'),
    'A dot.',
  ]);
});
