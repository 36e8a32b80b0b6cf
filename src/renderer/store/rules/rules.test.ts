/*
 * Checks the store's rules for cut-short replies, permission times, file changes and thinking
 * levels by calling them directly on plain data. Small builders make a valid message or review
 * row, and each case overrides just the fields it is about. Times are fixed and passed in, so the
 * results do not depend on the clock of the machine.
 */
import { describe, expect, it } from 'vitest';
import { THINKING_LEVELS, type ThinkingLevel, type TranscriptMessage } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { session } from '#test/page-store';
import { requestBeganAt } from './pending-requests.ts';
import {
  createThinkingProviderView,
  providerDisplayLabel,
  supportedThinkingLevels,
  type ThinkingProvider,
  withModelThinkingSupport,
} from './providers.ts';
import { withResponseStats } from './response-stats.ts';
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

describe('a reply that was cut short', () => {
  // Two seconds after the default createdAt of a message, hence the 2000 ms expected below.
  const now = Date.parse('2026-01-01T00:00:02.000Z');
  const usage = { inputTokens: 1, outputTokens: 5, totalTokens: 6 };

  // Thinking and content are joined before counting: "Hmm 😀😀" has 6 code points, so 2 tokens. A
  // duration of 7 is kept, counted usage adds no estimate, and an empty createdAt cannot be
  // parsed, so no duration appears.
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

// A start one second ago is kept. One whose time would have run out, or that lies in the future,
// is replaced by now.
it.each([
  ['a moment ago', 999_000, 999_000],
  ['by a clock that is slow', 5000, 1_000_000],
  ['by a clock that is fast', 1_500_000, 1_000_000],
])('a request made %s can be answered from %i on', (_, told, begins) => {
  expect(requestBeganAt(told, 1_000_000)).toBe(begins);
});

describe('a change of a file', () => {
  // A valid review but for two parts that reading must drop: the line of type "odd" and the hunk
  // with a blank header.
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
  // The first argument alters the review inside the tool result, the second the message around it.
  const row = (changes: object = {}, fields: Partial<TranscriptMessage> = {}) =>
    message({
      toolName: 'Write',
      toolStatus: 'success',
      toolResult: { details: { root: 'workspace', review: { ...review, ...changes } } },
      ...fields,
    });

  it('is read from the row of the call that made it', () => {
    // A well-formed optional field such as reversible survives, while binary is dropped because it
    // is not a boolean.
    const [item] = workspaceChangesOf([row({ reversible: true, binary: 'yes' })]);
    expect(item?.change).toEqual({
      ...review,
      hunks: [{ header: '@@', lines: [{ type: 'add', text: 'x' }] }],
      reversible: true,
    });
  });

  it('is found whichever tool made it', () => {
    expect(workspaceChangesOf([row({}, { toolName: 'plugin_notes_rename' })])).toHaveLength(1);
  });

  // Each row breaks one condition; the last has a review but no root beside it.
  it.each([
    row({ version: 2 }),
    row({ additions: -1 }),
    row({ state: 'lost' }),
    row({ path: ' ' }),
    row({}, { toolStatus: 'error' }),
    message({ toolName: 'Write', toolStatus: 'success', toolResult: { details: { review } } }),
  ])('is not made up from what cannot be one (%#)', (other) => {
    expect(workspaceChangesOf([other])).toEqual([]);
  });

  it('counts once more when it is taken back', () => {
    // The rollback is a second change, not a replacement, so the line counts double: 2 + 2
    // additions and 1 + 1 deletions.
    const changes = workspaceChangesOf([row(), withReviewState(row(), 'rolledBack')]);
    expect(summarizeWorkspaceChanges(changes)).toEqual({
      changeCount: 2,
      activeCount: 1,
      rolledBackCount: 1,
      additions: 4,
      deletions: 2,
    });
    // Without a review to alter, the very same object comes back, which toBe checks by identity.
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
    // The unknown "loud" falls out because the result is filtered from THINKING_LEVELS, which also
    // sets the order.
    const levels = ['high', 'loud', 'low'] as ThinkingLevel[];
    expect(supportedThinkingLevels({ ...provider, supportedThinkingLevels: levels })).toEqual([
      'low',
      'high',
    ]);
    // Levels alone are not enough: supportsReasoning is absent here.
    expect(supportedThinkingLevels({ supportedThinkingLevels: levels })).toEqual([]);
  });

  // In the last row the session's own view yields no levels at all, so the catalog's provider is
  // used instead.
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

  it.each([
    ['what the user has set up', { thinkingLevels: ['low'] }, true, ['low']],
    ['nothing, where the user has set up nothing', { thinkingLevels: [] }, true, []],
    ['what lists say, where the user has not said', {}, true, ['high']],
    ['anything, where no list knows the model', { thinkingLevels: [] }, false, THINKING_LEVELS],
  ] as const)('is %s', (_, binding, isListed, levels) => {
    // An empty thinkingLevels differs from a missing one: for a listed model it means no levels,
    // whereas a missing one lets the list decide. For an unlisted model, empty falls through to
    // all levels.
    const models = [{ id: 'm', ...binding }] as ProviderRow['models'];
    // The capital M shows that model ids match regardless of case.
    const listed = isListed ? [{ modelId: 'M', supportedThinkingLevels: ['high' as const] }] : [];
    const view = withModelThinkingSupport({ ...provider, models }, 'm', listed);
    expect(supportedThinkingLevels(view)).toEqual(levels);
  });

  it('names a provider by its account too', () => {
    // With no account the label falls back to the trimmed name, which is then shown once, not
    // twice.
    expect(providerDisplayLabel(provider)).toBe('Tessary');
    expect(providerDisplayLabel({ ...provider, oauthAccountLabel: 'ada' })).toBe('ada Tessary');
  });
});
