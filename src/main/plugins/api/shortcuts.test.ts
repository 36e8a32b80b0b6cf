/*
 * Tests the global shortcuts of plugins against a shell in memory, where `press` plays the
 * system's part. Plugins register through the handlers or through their manifest, and the tests
 * look at the answer, at which commands ran and at what stays registered. Bindings are given in
 * the application's spelling, such as 'Mod+Shift+K', but pressed in the system's, such as
 * 'Control+Shift+K'.
 */
import { expect, it } from 'vitest';
import { createContributions } from '#main/contributions';
import { createMemoryShell } from '#platform/memory';
import { fakeLoadedPlugin } from '#test/loaded-plugin';
import { createPluginShortcuts } from './shortcuts.ts';

/**
 * Host bindings are never empty by default, as an empty list would bring the application's usual
 * ones into play.
 */
function bench({ platform = 'linux', hostBindings = ['Alt+Shift+W'] } = {}) {
  const contributions = createContributions();
  const { shortcuts } = createMemoryShell();
  const log: object[] = [];
  const ran: string[] = [];
  const { handlers, registerDeclaredShortcuts } = createPluginShortcuts({
    contributions,
    shortcuts,
    hostBindings: () => hostBindings,
    audit: (entry) => log.push(entry),
    onRefused() {},
    platform,
  });
  const plugin = (id: string, options: Parameters<typeof fakeLoadedPlugin>[0] = {}) => {
    const { run, call, end } = fakeLoadedPlugin({ id, ...options });
    const command = `${id}.go`;
    const go = async () => void ran.push(id);
    contributions.add('commands', run, { pluginId: id, id: command, title: '', run: go });
    // The shortcuts free only the system's keys when a run ends. Its contributions have to be
    // released separately, which the bench does here.
    run.ended.addEventListener('abort', () => contributions.release(run));
    const register = (name: string, accelerator: string) =>
      handlers['keyboard.registerGlobalShortcut'](call, { id: name, accelerator, command });
    return { run, call, end, register };
  };
  return { contributions, shortcuts, log, ran, handlers, registerDeclaredShortcuts, plugin };
}

it('runs a command of the plugin that holds the keys, until that ends', () => {
  const { shortcuts, ran, plugin, contributions } = bench();
  const [one, two] = [plugin('a.one'), plugin('a.two')];
  // Order and case of the keys don't matter: both spellings become 'Mod+Shift+K', which is why the
  // second plugin runs into a conflict.
  expect(one.register('x', 'Shift+Mod+k')).toMatchObject({ accelerator: 'Mod+Shift+K' });
  expect(two.register('x', 'Mod+Shift+K')).toMatchObject({ error: 'SHORTCUT_CONFLICT' });
  shortcuts.press('Control+Shift+K');
  one.end();
  expect(two.register('x', 'Mod+Shift+K')).toMatchObject({ registered: true });
  shortcuts.press('Control+Shift+K');
  expect(ran).toEqual(['a.one', 'a.two']);
  expect(contributions.list('shortcuts')).toHaveLength(1);
});

it('leaves a plugin its old keys when it can not have the new ones', () => {
  const { shortcuts, ran, plugin, handlers } = bench();
  const { register, call } = plugin('a.one');
  register('x', 'Mod+Shift+K');
  // The shell refuses keys in `taken`, so this failure comes after all of the code's own checks
  // have passed.
  shortcuts.taken.add('Control+Shift+L');
  expect(register('x', 'Mod+Shift+L')).toMatchObject({ error: 'SHORTCUT_UNAVAILABLE' });
  shortcuts.press('Control+Shift+K');
  expect(ran).toEqual(['a.one']);
  register('x', 'F5');
  // Once the new keys are registered, the old ones must be gone from the system.
  expect(shortcuts.registered).toEqual(['F5']);
  expect(handlers['keyboard.listGlobalShortcuts'](call)).toMatchObject([{ accelerator: 'F5' }]);
});

// Off the Mac, Ctrl counts as Mod, so 'Ctrl+C' is reserved on linux but free on darwin.
// 'Shift+Alt+W' meets the host's 'Alt+Shift+W' once both are normalized.
it.each([
  ['K', 'linux', 'INVALID_ACCELERATOR'],
  ['Mod+C', 'linux', 'SHORTCUT_CONFLICT'],
  ['Ctrl+C', 'linux', 'SHORTCUT_CONFLICT'],
  ['Ctrl+C', 'darwin', undefined],
  ['Mod+Q', 'darwin', 'SHORTCUT_CONFLICT'],
  ['Mod+Q', 'win32', undefined],
  ['Shift+Alt+W', 'linux', 'SHORTCUT_CONFLICT'],
  ['Alt+Space', 'linux', undefined],
])('answers to %s on %s with %s', (accelerator, platform, error) => {
  const { register } = bench({ platform }).plugin('a.one');
  expect(register('x', accelerator)).toHaveProperty('registered', error === undefined);
  // The second call has the same id and keys, so a shortcut must not be in conflict with itself.
  expect(register('x', accelerator)).toMatchObject(error ? { error } : {});
});

it('takes eight of a plugin, and what its manifest declares', () => {
  const { plugin, registerDeclaredShortcuts, contributions, log } = bench();
  const globalShortcuts = ['a.one.go', 'missing'].map((command, index) => ({
    id: command,
    command,
    default: `Alt+${index}`,
  }));
  const { run, register } = plugin('a.one', {
    granted: ['keyboard.globalShortcut'],
    contributes: { globalShortcuts },
  });
  registerDeclaredShortcuts(run);
  expect(contributions.list('shortcuts')).toMatchObject([{ accelerator: 'Alt+0' }]);
  expect(log.at(-1)).toMatchObject({ errorCode: 'NOT_FOUND', command: 'missing' });
  // With the declared 'Alt+0' these seven make eight. 'Alt+1' is free because the declared
  // shortcut with the missing command never took it. A ninth id is refused, while new keys for the
  // known id '7' are fine.
  for (let key = 1; key < 8; key++) register(`${key}`, `Alt+${key}`);
  expect(register('8', 'Alt+8')).toMatchObject({ error: 'LIMIT_EXCEEDED' });
  expect(register('7', 'Alt+8')).toMatchObject({ registered: true });
});
