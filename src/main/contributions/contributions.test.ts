/*
 * Tests the table of contributions through its public methods alone, with empty objects as owners,
 * since owners are told apart by identity. Each test makes its own table, so no entry or listener
 * carries over.
 */
import { expect, it } from 'vitest';
import { createContributions } from './contributions.ts';

const command = (pluginId: string, id: string) => ({
  pluginId,
  id,
  title: id,
  run: async () => {},
});
const tool = (pluginId: string, fullName: string) => ({
  pluginId,
  fullName,
  description: '',
  execute: async () => null,
});

it("lists entries in the order of the user's plugins, whichever was loaded first", () => {
  const contributions = createContributions();
  const names = () => contributions.list('tools').map(({ fullName }) => fullName);
  contributions.arrange(['a', 'b']);
  const slow = {};
  contributions.add('tools', {}, tool('new', 'new_1'));
  contributions.add('tools', {}, tool('b', 'b_1'));
  contributions.add('tools', slow, tool('a', 'a_2'));
  contributions.add('tools', slow, tool('a', 'a_1'));
  // Plugin a has place 0 and b place 1; the unnamed one gets 2, the number of places. The sort is
  // stable, so a_2 stays before a_1, as added.
  expect(names()).toEqual(['a_2', 'a_1', 'b_1', 'new_1']);

  // A tool that is registered again, or whose plugin starts anew, keeps its place.
  contributions.add('tools', slow, tool('a', 'a_2'));
  expect(names()).toEqual(['a_2', 'a_1', 'b_1', 'new_1']);
  contributions.release(slow);
  contributions.add('tools', {}, tool('a', 'a_2'));
  // The new a_2 now stands last in its map, but place 0 still sorts it to the front.
  expect(names()).toEqual(['a_2', 'b_1', 'new_1']);
});

it('takes away what an owner still has, and tells of it once', () => {
  const contributions = createContributions();
  const [former, next] = [{}, {}];
  contributions.add('commands', former, command('a', 'open'));
  contributions.add('commands', former, command('a', 'close'));
  contributions.add('tools', former, tool('a', 'a_1'));
  contributions.add('commands', next, command('a', 'open'));

  const heard: unknown[] = [];
  // Listens only now, so the four adds above are not among what is heard.
  contributions.onChange((kinds) => heard.push(kinds));
  contributions.release(former);
  contributions.release(former);
  expect(heard).toEqual([['commands', 'tools']]);
  expect(contributions.list('commands').map(({ id }) => id)).toEqual(['open']);
  expect(contributions.remove('commands', 'open')).toBe(true);
  // The release also dropped the former owner's covered "open", so this removal has nothing to
  // bring back.
  expect(contributions.find('commands', 'open')).toBeUndefined();
});

it('gives a command back to whoever still has it once the one that took it is gone', () => {
  const contributions = createContributions();
  const [first, second, third] = [{}, {}, {}];
  const owner = () => contributions.find('commands', 'open')?.pluginId;
  contributions.add('commands', first, command('a', 'open'));
  contributions.add('commands', second, command('b', 'open'));
  contributions.add('commands', third, command('c', 'open'));
  // The second owner's command is covered at this point: it leaves the waiting list, and the
  // third's stays in the table.
  contributions.release(second);
  expect(owner()).toBe('c');
  contributions.release(third);
  expect(owner()).toBe('a');
  contributions.release(first);
  expect(owner()).toBeUndefined();
});
