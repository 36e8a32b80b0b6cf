/*
 * Runs the registration handlers against a real contributions store, with plugins reduced to an id
 * and a mocked `runTool`. Each test builds its own store through `setUp`, registers through the
 * handlers and then looks at what the store holds or what a stored tool does when executed.
 * Ownership, size limits, refused descriptions and plan mode are covered.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, it, vi } from 'vitest';
import { createContributions } from '#main/contributions';
import type { HostCall } from './handler.ts';
import { createRegistrationHandlers } from './registrations.ts';

// The flag has to come before the new context: V8 adds `gc` to the globals of contexts created
// afterwards, not to the one this module already runs in.
setFlagsFromString('--expose-gc');
const gc: () => void = runInNewContext('gc');

function setUp() {
  const contributions = createContributions();
  const handlers = createRegistrationHandlers({ contributions });
  const runTool = vi.fn(async () => 'done');
  // Makes a new run object at each call. A test that takes back a command must keep the object, as
  // removal goes by the run and not only by its id.
  const plugin = (id: string) => ({ run: { id, runTool } }) as unknown as HostCall;
  const find = (name: string) => contributions.find('tools', name);
  return { contributions, handlers, runTool, plugin, find };
}

// The two kinds differ: commands share one space of ids, while a tool's name contains the id of
// its plugin. So b asks to remove a tool name that nobody holds, and a's tool stays.
it('lets a plugin take back only what it has registered itself', () => {
  const { contributions, handlers, plugin, find } = setUp();
  const [a, b] = [plugin('a'), plugin('b')];
  handlers['commands.register'](a, { id: 'open' });
  handlers['agent.registerTool'](a, { name: 'read-file' });
  handlers['commands.unregister'](b, 'open');
  handlers['agent.unregisterTool'](b, 'read-file');
  expect(contributions.find('commands', 'open')).toMatchObject({ title: 'open', pluginId: 'a' });
  expect(find('plugin_a_read_file')).toBeDefined();

  // The id passes to whoever registers it next, until that one has no use for it.
  const owner = () => contributions.find('commands', 'open')?.pluginId;
  // b's command covers a's without deleting it, which is why a owns the id again once b withdraws.
  handlers['commands.register'](b, { id: 'open' });
  expect(owner()).toBe('b');
  handlers['commands.unregister'](b, 'open');
  expect(owner()).toBe('a');
  // Now the covered one is withdrawn first. b must stay the owner, and afterwards nothing of a's
  // may come back.
  handlers['commands.register'](b, { id: 'open' });
  handlers['commands.unregister'](a, 'open');
  expect(owner()).toBe('b');
  handlers['commands.unregister'](b, 'open');
  expect(owner()).toBeUndefined();
});

it('lets no plugin put its tool in the place of another', () => {
  const { handlers, plugin, find } = setUp();
  handlers['agent.registerTool'](plugin('a.b'), { name: 'read' });
  expect(() => handlers['agent.registerTool'](plugin('a_b'), { name: 'read' })).toThrow(
    'plugin_a_b_read belongs to another plugin: a.b',
  );
  // The refusal comes before the store is changed, so the first holder keeps its tool.
  expect(find('plugin_a_b_read')?.pluginId).toBe('a.b');
});

// Fifty titles of ten million one-byte characters would take about 500 MB if kept whole; the bound
// is 50 MB. Cutting alone may not be enough, since a slice in V8 can hold on to the whole text it
// came from.
it('keeps no more of a title than can be read', () => {
  const { handlers, plugin } = setUp();
  const before = process.memoryUsage().heapUsed;
  for (let n = 0; n < 50; n++) {
    handlers['commands.register'](plugin('a'), { id: `c${n}`, title: 'x'.repeat(1e7) });
  }
  // Without a collection, titles that nobody holds any more would still count as used.
  gc();
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(5e7);
});

const schema = { type: 'object', properties: { action: { enum: ['list', 'read', 'delete'] } } };

// The last case has two texts of 300,000 characters. Each fits alone, but together they pass
// 524,288, so description and schema must be counted as one.
it.each([
  [{ name: '' }, 'tool.name is required'],
  [{ planSafeActions: 'list' }, 'plugin tool t planSafeActions must be a string array'],
  [{ planSafeActions: [''] }, 'plugin tool t planSafeActions entries must be non-empty strings'],
  [
    { planSafeActions: ['list', 'open'], schema },
    'plugin tool t planSafeActions entry open is not in the schema action enum',
  ],
  [{ description: 'x'.repeat(300_000), schema: { title: 'y'.repeat(300_000) } }, 'at most 524288'],
])('refuses a tool (%#)', (tool, words) => {
  const { handlers, plugin } = setUp();
  expect(() => handlers['agent.registerTool'](plugin('a'), { name: 't', ...tool })).toThrow(words);
});

it('runs a tool while the agent plans only for what changes nothing', async () => {
  const { handlers, plugin, find, runTool } = setUp();
  // "list" is named twice, and is expected once, in its first place.
  const planSafeActions = ['list', 'read', 'list'];
  handlers['agent.registerTool'](plugin('a'), { name: 't', schema, planSafeActions });
  // Names no actions for planning, so it is refused as a whole and not for a single action.
  handlers['agent.registerTool'](plugin('a'), { name: 'other' });
  const tool = find('plugin_a_t');
  expect(tool?.planSafeActions).toEqual(['list', 'read']);
  const run = async (args: unknown, mode: 'agent' | 'plan' | 'goal', name = 'plugin_a_t') =>
    find(name)?.execute(args, { mode });

  await expect(run({ action: 'delete' }, 'plan')).rejects.toThrow(
    'plugin tool t action "delete" is not allowed in plan mode',
  );
  // A missing action is printed without quotes, because `JSON.stringify(undefined)` gives no text.
  await expect(run({}, 'goal')).rejects.toThrow('action undefined is not allowed in goal mode');
  await expect(run({}, 'plan', 'plugin_a_other')).rejects.toThrow('is not available in plan mode');
  // The mode is checked before the plugin is asked, so none of the three refusals may have reached
  // it.
  expect(runTool).not.toHaveBeenCalled();
  expect(await run({ action: 'list' }, 'plan')).toBe('done');
  expect(await run({ action: 'delete' }, 'agent')).toBe('done');
});
