/*
 * Holds the rules to the table of tools: when a planning session refuses one, what a tool from run
 * time can say of itself, and that no entry spends or runs programs without a question.
 */
import { describe, expect, it } from 'vitest';
import { disabledIn, factsOf, TOOLS } from './index.ts';

describe('a session that still plans', () => {
  it.each([
    ['Read', undefined, undefined],
    ['Bash', undefined, undefined],
    ['Edit', 'EDIT_DISABLED_IN_PLAN', 'EDIT_DISABLED_IN_PLAN'],
    ['GenerateImages', 'TOOL_DISABLED_IN_PLAN', 'TOOL_DISABLED_IN_PLAN'],
    ['mcp_docs_find', undefined, undefined],
    // The mode "goal" is how a plugin's harmless actions come through.
    ['plugin_db_query', 'PLUGIN_DISABLED_IN_PLAN', undefined],
  ] as const)('refuses %s with %s, and with %s while it agrees on a goal', (name, plan, goal) => {
    // The empty `planSafeActions` of `plugin_` still counts as a list, so "goal" lets
    // `plugin_db_query` pass; `Edit` has none and keeps its code.
    expect([disabledIn('plan', name), disabledIn('goal', name)]).toEqual([plan, goal]);
    expect(disabledIn('agent', name)).toBeUndefined();
  });
});

it('takes from a contributed tool what it says of itself, and from a known name nothing', () => {
  const own = { risk: 'low', planSafeActions: ['list'] } as const;
  const facts = factsOf('plugin_db_query', { ...own, planSafeActions: ['list'] });
  expect(facts).toMatchObject({ ...own, asks: 'permission.why.plugin' });
  expect(factsOf('Bash', { risk: 'low' })).toBe(TOOLS.Bash);
  // Objects inherit `toString`, but it is no key of the table's own, so it gets `OTHER_TOOL`.
  expect(factsOf('toString').asks).toBeUndefined();
});

it('spends nothing and starts nothing without the user', () => {
  const silent = Object.entries<{ does: string; asks?: string }>(TOOLS).filter(
    ([, { does, asks }]) => (does === 'spends' || does === 'runs programs') && !asks,
  );
  expect(silent).toEqual([]);
});
