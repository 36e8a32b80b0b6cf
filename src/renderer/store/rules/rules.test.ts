import { describe, expect, it } from 'vitest';
import type { ThinkingLevel, TranscriptMessage } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { session } from '#test/page-store';
import {
  contextUsage,
  percentOfTotal,
  resolveContextWindow,
  usageTokenTotal,
} from './context-usage.ts';
import {
  formatDurationSeconds,
  formatMinutesSeconds,
  pendingRequestSecondsLeft,
  tokensPerSecond,
} from './durations.ts';
import {
  createThinkingProviderView,
  providerDisplayLabel,
  supportedThinkingLevels,
  type ThinkingProvider,
} from './providers.ts';
import { withResponseStats } from './response-stats.ts';
import { prettyToolName, toolKind } from './tool-names.ts';
import { toolCallSummary } from './tool-summaries.ts';
import { toolUsageByName } from './tool-usage.ts';
import {
  summarizeWorkspaceChanges,
  withReviewState,
  workspaceChangesOf,
} from './workspace-changes.ts';

const message = (fields: Partial<TranscriptMessage>): TranscriptMessage => ({
  id: 'm',
  role: 'tool',
  content: '',
  createdAt: '2026-01-01T00:00:00.000Z',
  status: 'complete',
  ...fields,
});

describe('a tool', () => {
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

  it.each([
    ['Read', { path: ' ', file_path: '  notes.md ' }, 'notes.md'],
    ['Grep', { pattern: 'a  b', path: 'src' }, 'a b'],
    ['list_issues', { path: ['a', 'b'] }, 'a, b'],
    ['Read', { lines: 3 }, '{ "lines": 3 }'],
    ['Read', {}, ''],
    ['create_issue', {}, 'Create Issue'],
    ['create_issue', ['no', 'object'], 'Create Issue'],
    ['Bash', { command: 'x'.repeat(300) }, `${'x'.repeat(219)}…`],
  ])('%s with %j is summed up as "%s"', (name, args, summary) => {
    expect(toolCallSummary(name, args)).toBe(summary);
  });

  it('is counted with all its calls, measured or guessed', () => {
    const toolUsage = { argumentTokens: 10, resultTokens: 20, totalTokens: 30 };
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

describe('figures', () => {
  it.each([
    [formatDurationSeconds(3723.9), '1h 2m 3s'],
    [formatDurationSeconds(60), '1m'],
    [formatDurationSeconds(-5), '0s'],
    [formatMinutesSeconds(75), '01:15'],
    [formatMinutesSeconds(6000), '100:00'],
    [formatMinutesSeconds(Number.NaN), '00:00'],
    [tokensPerSecond(100, 0), undefined],
    [tokensPerSecond(100, 2000), 50],
    [percentOfTotal(0, 0), undefined],
    [percentOfTotal(1, 2), 67],
    [pendingRequestSecondsLeft(0, 119_500), 1],
    [pendingRequestSecondsLeft(0, 121_000), 0],
    [usageTokenTotal({ totalTokens: 500 }), 500],
    [usageTokenTotal({ inputTokens: 10, outputTokens: 5, cacheReadTokens: 100 }), 115],
  ])('read %s as %s', (figure, expected) => {
    expect(figure).toBe(expected);
  });

  it('fill a context to its brim, and no further', () => {
    expect(contextUsage({ totalTokens: 200_000 })).toMatchObject({
      usedRatio: 1,
      usedPercent: 100,
      remainingPercent: 0,
      remainingTokens: 0,
    });
  });
});

describe('the window of a model', () => {
  const provider = (models: ProviderRow['models'], contextWindow?: number) =>
    ({ id: 'p', models, contextWindow }) as unknown as ProviderRow;
  const listed = {
    p: [{ modelId: 'org/m', contextWindow: 10 }],
    q: [{ modelId: 'm', contextWindow: 20 }],
  };
  const binding = { id: 'M', contextWindow: 30 };

  it.each([
    [
      'is what the user set',
      'p',
      'm',
      [provider([{ ...binding, contextWindowSource: 'user' }])],
      30,
    ],
    [
      'is what its provider lists, where the setting came from there',
      'q',
      'm',
      [{ ...provider([{ ...binding, contextWindowSource: 'catalog' }]), id: 'q' }],
      20,
    ],
    ['is what any provider lists, where none is named', undefined, 'm', [], 20],
    ['is that of a provider without models of its own', 'p', 'x', [provider([], 40)], 40],
    ['is the usual one where nobody knows', 'p', 'x', [provider([binding], 40)], 128_000],
  ] as const)('%s', (_, providerId, modelId, providers, expected) => {
    expect(resolveContextWindow(providerId, modelId, listed, providers)).toBe(expected);
  });
});

describe('a reply that was cut short', () => {
  const now = Date.parse('2026-01-01T00:00:02.000Z');
  const usage = { inputTokens: 1, outputTokens: 5, totalTokens: 6 };

  it.each([
    [
      { thinking: 'Hm', content: 'm 😀😀' },
      { responseDurationMs: 2000, responseOutputTokens: 2 },
    ],
    [
      { content: 'text', responseDurationMs: 7 },
      { responseDurationMs: 7, responseOutputTokens: 1 },
    ],
    [{ content: 'text', usage }, { responseDurationMs: 2000 }],
    [{ content: 'text', createdAt: '' }, { responseOutputTokens: 1 }],
  ])('with %j gets %j', (fields, stats) => {
    const reply = message(fields);
    expect(withResponseStats(reply, now)).toEqual({ ...reply, ...stats });
  });
});

describe('a change of a file', () => {
  const review = {
    version: 1,
    snapshotId: 's',
    messageId: 'm',
    path: 'a.txt',
    operation: 'write',
    status: 'added',
    state: 'active',
    additions: 2,
    deletions: 1,
    hunks: [
      {
        header: '@@',
        lines: [
          { type: 'add', text: 'x' },
          { type: 'odd', text: 'y' },
        ],
      },
      { header: ' ', lines: [] },
    ],
  };
  const row = (changes: object = {}, fields: Partial<TranscriptMessage> = {}) =>
    message({
      toolName: 'Write',
      toolStatus: 'success',
      toolResult: { details: { root: 'workspace', review: { ...review, ...changes } } },
      ...fields,
    });

  it('is read from the row of the call that made it', () => {
    const [item] = workspaceChangesOf([row({ reversible: true, binary: 'yes' })]);
    expect(item?.change).toEqual({
      ...review,
      hunks: [{ header: '@@', lines: [{ type: 'add', text: 'x' }] }],
      reversible: true,
    });
  });

  it.each([
    row({ version: 2 }),
    row({ additions: -1 }),
    row({ state: 'lost' }),
    row({ path: ' ' }),
    row({}, { toolStatus: 'error' }),
    row({}, { toolName: 'Bash' }),
    message({ toolName: 'Write', toolStatus: 'success', toolResult: { details: { review } } }),
  ])('is not made up from what cannot be one (%#)', (other) => {
    expect(workspaceChangesOf([other])).toEqual([]);
  });

  it('counts once more when it is taken back', () => {
    const changes = workspaceChangesOf([row(), withReviewState(row(), 'rolledBack')]);
    expect(summarizeWorkspaceChanges(changes)).toEqual({
      changeCount: 2,
      activeCount: 1,
      rolledBackCount: 1,
      additions: 4,
      deletions: 2,
    });
    const plain = message({ toolResult: 'text' });
    expect(withReviewState(plain, 'rolledBack')).toBe(plain);
  });
});

describe('what a model can think', () => {
  const provider: ThinkingProvider & { id: string; name: string } = {
    id: 'p',
    name: ' Tessary ',
    supportsReasoning: true,
  };

  it('is listed in rising order, and not at all for one that cannot', () => {
    const levels = ['high', 'loud', 'low'] as ThinkingLevel[];
    expect(supportedThinkingLevels({ ...provider, supportedThinkingLevels: levels })).toEqual([
      'low',
      'high',
    ]);
    expect(supportedThinkingLevels({ supportedThinkingLevels: levels })).toEqual([]);
  });

  it.each([
    ['of the session itself', {}, ['low']],
    ['of the lists, for another model', { modelId: 'other' }, ['max']],
    ['of the lists, when the session says that it cannot', { supportsReasoning: false }, ['max']],
  ])('is the word %s', (_, changes, levels) => {
    const activeSession = {
      ...session('s', { providerId: 'p', modelId: 'm' }),
      supportsReasoning: true,
      supportedThinkingLevels: ['low' as const],
      ...changes,
    };
    const view = createThinkingProviderView({
      provider,
      modelId: 'm',
      activeSession,
      catalogThinkingProvider: { ...provider, supportedThinkingLevels: ['max' as const] },
    });
    expect(supportedThinkingLevels(view)).toEqual(levels);
  });

  it('names a provider by its account too', () => {
    expect(providerDisplayLabel(provider)).toBe('Tessary');
    expect(providerDisplayLabel({ ...provider, oauthAccountLabel: 'ada' })).toBe('ada Tessary');
  });
});
