/*
 * Checks `composerStateOf` with plain objects in place of the store's state, so no component is
 * rendered. One table covers what is blocked or running, the other what the next prompt is sent
 * with. `stateOf` and `session` supply a usable default for both, and each row replaces just the
 * fields that its case is about.
 */
import { describe, expect, it } from 'vitest';
import type { SessionRow } from '#renderer/store';
import type { PlanProposal } from '#shared/chat';
import type { ProviderRow } from '#shared/models';
import { composerStateOf } from './composer-state.ts';

/**
 * 'large' has no 'medium' between its two levels, and 'plain' has none at all: the cases about
 * thinking levels below depend on both gaps.
 */
const provider = {
  id: 'p',
  name: 'Provider',
  enabled: true,
  hasSecret: true,
  models: [
    { id: 'large', thinkingLevels: ['low', 'high'], defaultThinkingLevel: 'low' },
    { id: 'plain', thinkingLevels: [] },
  ],
} as unknown as ProviderRow;

/**
 * The id has to stay 's', because the maps of runs and plans below use it as their key.
 */
const session = (more: Partial<SessionRow>) =>
  ({
    id: 's',
    mode: 'agent',
    permissionMode: 'ask',
    providerId: 'p',
    modelId: 'large',
    ...more,
  }) as SessionRow;

type Source = Parameters<typeof composerStateOf>[0];

/**
 * Without `more` there is neither an active session nor a draft configuration, so the settings
 * choose the model. A field in `more` replaces the whole default and is not merged into it.
 */
const stateOf = (more: Partial<Source> = {}) =>
  composerStateOf({
    sessions: [],
    runningSessions: {},
    stoppingSessions: {},
    planningStates: {},
    planCheckpoints: {},
    settings: { defaultProviderId: 'p', defaultModelId: 'large' } as Source['settings'],
    draftConfiguration: null,
    providers: [provider],
    providerModels: { p: [{ modelId: 'large' }, { modelId: 'plain' }] },
    ...more,
  });

/**
 * `canPrompt` decides whether the block is 'read-only' or depends on what the session is doing.
 */
const native = (canPrompt: boolean) =>
  session({ source: 'wexa-native', capabilities: { canPrompt } });
const proposal = (more: Partial<PlanProposal>) => ({ s: more as PlanProposal });
const running = { s: true };

describe('what can be done in the composer', () => {
  // After the title come the session, the changed state, and the expected `block`, `inputBlocked`
  // and `runActive`.
  it.each([
    ['a session that runs', session({}), { runningSessions: running }, undefined, false, true],
    [
      'a plan that waits',
      session({}),
      { planCheckpoints: proposal({ status: 'pending' }) },
      'approval',
      // Whoever is writing the next prompt writes on.
      false,
      false,
    ],
    [
      'a plan that is about to be carried out',
      session({}),
      { planCheckpoints: proposal({ status: 'approved', executionState: 'queued' }) },
      undefined,
      false,
      true,
    ],
    ['a native session at rest', native(true), {}, 'native', false, false],
    ['one that runs', native(true), { runningSessions: running }, 'native-running', true, true],
    ['one that can only be read', native(false), {}, 'read-only', true, false],
  ] as const)('%s', (_, row, more, block, inputBlocked, runActive) => {
    const state = stateOf({ activeSessionId: 's', sessions: [row], ...more });
    // The controls have no column of their own: any block at all closes them, even 'approval',
    // which leaves the input open.
    expect(state).toMatchObject({
      block,
      inputBlocked,
      controlsBlocked: block !== undefined,
      runActive,
    });
  });
});

describe('what the next prompt is sent with', () => {
  // The settings name no modes here, so 'agent' and 'ask' are the last fallbacks, while 'low' is
  // the default level of 'large'.
  it('is the usual before the first session, with the level of the model', () => {
    expect(stateOf()).toMatchObject({
      mode: 'agent',
      composerPermissionMode: 'ask',
      modelId: 'large',
      thinkingLevel: 'low',
      modelReady: true,
    });
  });

  // 'medium' lies between 'low' and 'high' and is moved up to 'high'. In the goal case the session
  // still says 'ask', and the mode overrules it.
  it.each([
    ['the next level that the model has', { thinkingLevel: 'medium' }, { thinkingLevel: 'high' }],
    [
      'no level of a model that does not think',
      { modelId: 'plain', thinkingLevel: 'high' },
      { thinkingLevel: 'off' },
    ],
    [
      'no questions while a goal is worked on',
      { mode: 'goal' },
      { composerPermissionMode: 'auto' },
    ],
    ['no model that only makes pictures', { modelId: 'dall-e-3' }, { modelReady: false }],
  ] as const)('%s', (_, chosen, expected) => {
    expect(stateOf({ activeSessionId: 's', sessions: [session(chosen)] })).toMatchObject(expected);
  });
});
