/*
 * Runs one small transcript through the conversion, first with a checkpoint and a tool to strip,
 * then with tight length limits. Its rows cover the reasons for leaving a message out.
 */
import { expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import { pluginLlmContextFromTranscript, serializePluginLlmContext } from './index.ts';

/**
 * The content doubles as the id, so a checkpoint can be named by its text.
 */
const row = (role: string, content: string, more: object = {}) =>
  ({ id: content, role, content, status: 'complete', ...more }) as TranscriptMessage;

const transcript = [
  row('user', 'old'),
  row('assistant', 'checkpoint'),
  row('user', ' new '),
  row('assistant', 'failed', { status: 'error' }),
  row('assistant', 'of a subagent', { parentToolCallId: 't' }),
  row('tool', '', { toolName: 'Read', toolResult: { lines: 3 } }),
  row('tool', 'asking', { toolName: 'plugin_ask', toolStatus: 'running' }),
];

it('hands a plugin what a model should know of a session', () => {
  const { messages, truncated } = pluginLlmContextFromTranscript(transcript, {
    compaction: { throughMessageId: 'checkpoint', summary: 'before', tokensBefore: 12 },
    stripToolName: 'plugin_ask',
  });
  expect(truncated).toBe(false);
  // The summary replaces `old` and `checkpoint`; the failed answer, the subagent's row and the
  // running `plugin_ask` are gone as well.
  expect(serializePluginLlmContext(messages)).toBe(
    [
      '### System\nConversation summary (12 tokens before checkpoint):\nbefore',
      '### User\nnew',
      '### Tool Read\n{"lines":3}',
    ].join('\n\n'),
  );
});

// The contents add up to 56 characters. Dropping 3, 10 and 3 leaves exactly 40, which is allowed;
// a limit of 3 leaves just the summary, cut.
it.each([
  [{ maxChars: 40 }, 3],
  [{ maxChars: 3, maxToolResultChars: 2 }, 1],
])('leaves out the oldest messages first: %j', (limits, count) => {
  const summary = { compaction: { summary: 'S' } };
  const { messages, truncated } = pluginLlmContextFromTranscript(transcript, {
    ...limits,
    ...summary,
  });
  expect(truncated).toBe(true);
  expect(messages.map(({ role }) => role)).toEqual(['system', 'tool', 'tool'].slice(0, count));
});
