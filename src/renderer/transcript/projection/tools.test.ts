/*
 * Checks how tools are sorted into kinds, named, summed up and counted, and how durations and
 * rates are worked out. The cases are tables of inputs with expected results, and the functions
 * run for real without mocks. Only the usage test needs whole messages, which a small builder
 * fills with defaults.
 */
import { describe, expect, it } from 'vitest';
import type { TranscriptMessage } from '#shared/chat';
import {
  formatDurationSeconds,
  formatMinutesSeconds,
  pendingRequestSecondsLeft,
  tokensPerSecond,
} from './durations.ts';
import { prettyToolName, toolKind } from './tool-names.ts';
import { toolCallSummary } from './tool-summaries.ts';
import { toolUsageByName } from './tool-usage.ts';

const message = (fields: Partial<TranscriptMessage>): TranscriptMessage => ({
  id: 'm',
  role: 'tool',
  content: '',
  createdAt: '2026-01-01T00:00:00.000Z',
  status: 'complete',
  ...fields,
});

describe('a tool', () => {
  // In the table of endings "websearch" also ends with "search", so the fetch row has to stand
  // before the search row.
  it.each([
    ['mcp__fetch', 'fetch'],
    ['WebSearch', 'fetch'],
    ['apply_patch', 'edit'],
    ['Task', 'delegate'],
    ['server.task_wait', 'delegate'],
    ['fs.write_file', 'write'],
    ['Glob', 'list'],
    ['something', 'use'],
    [undefined, 'use'],
  ])('named %s is one to %s with', (name, kind) => {
    expect(toolKind(name)).toBe(kind);
  });

  it.each([
    ['read_file', 'Read File'],
    ['Plugin_github-createIssue', 'Github Create Issue'],
    ['plugin_', ''],
  ])('named %s reads "%s"', (name, shown) => {
    expect(prettyToolName(name)).toBe(shown);
  });

  // A blank argument is passed over for the next key, and empty arguments give text only for a
  // tool of no known kind. The limit of 220 includes the ellipsis, hence 219 letters. In the last
  // case the cut would fall inside the first emoji, which takes two UTF-16 units, so it is dropped
  // whole.
  it.each([
    ['Read', { path: ' ', file_path: '  notes.md ' }, 'notes.md'],
    ['Grep', { pattern: 'a  b', path: 'src' }, 'a b'],
    ['list_issues', { path: ['a', 'b'] }, 'a, b'],
    ['Read', { lines: 3 }, '{ "lines": 3 }'],
    ['Read', {}, ''],
    ['create_issue', {}, 'Create Issue'],
    ['create_issue', ['no', 'object'], 'Create Issue'],
    ['Bash', { command: 'x'.repeat(300) }, `${'x'.repeat(219)}…`],
    ['Bash', { command: `${'x'.repeat(218)}😀😀` }, `${'x'.repeat(218)}…`],
  ])('%s with %j is summed up as "%s"', (name, args, summary) => {
    expect(toolCallSummary(name, args)).toBe(summary);
  });

  it('is counted with all its calls, measured or guessed', () => {
    const toolUsage = { argumentTokens: 10, resultTokens: 20, totalTokens: 30 };
    // The third call has no measured usage: its name and arguments make 30 characters of JSON,
    // which at 4 per token round up to 8, so 10 + 8 gives 18. The spaces around its name do not
    // open a second row.
    const rows = toolUsageByName([
      message({ toolName: 'Read', toolUsage, toolDurationMs: 5 }),
      message({ content: '1234' }),
      message({ toolName: ' Read ', toolArgs: {}, toolResult: 'four' }),
    ]);
    expect(rows).toEqual([
      {
        toolName: 'Read',
        callCount: 2,
        argumentTokens: 18,
        resultTokens: 21,
        totalTokens: 39,
        durationMs: 5,
        estimated: true,
      },
      { callCount: 1, argumentTokens: 7, resultTokens: 1, totalTokens: 8, estimated: true },
    ]);
  });
});

// The figures are computed while the table is built, before any of these tests runs. A rate over
// no time is undefined rather than infinite.
it.each([
  [formatDurationSeconds(3723.9), '1h 2m 3s'],
  [formatDurationSeconds(60), '1m'],
  [formatDurationSeconds(-5), '0s'],
  [formatMinutesSeconds(75), '01:15'],
  [formatMinutesSeconds(6000), '100:00'],
  [formatMinutesSeconds(Number.NaN), '00:00'],
  [tokensPerSecond(100, 0), undefined],
  [tokensPerSecond(100, 2000), 50],
  [pendingRequestSecondsLeft(0, 119_500), 1],
  [pendingRequestSecondsLeft(0, 121_000), 0],
])('read %s as %s', (figure, expected) => {
  expect(figure).toBe(expected);
});
