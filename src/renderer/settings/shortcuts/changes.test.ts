/*
 * Checks, for changes to one shortcut on Linux, both the overrides that result and the shortcut
 * that stands in the way.
 */
import { expect, it } from 'vitest';
import { KEYBOARD_SHORTCUTS, type KeyboardShortcutId } from '#shared/keys';
import { findConflict, withBinding } from './changes.ts';

const shortcutOf = (id: KeyboardShortcutId) =>
  KEYBOARD_SHORTCUTS.find((one) => one.id === id) ?? KEYBOARD_SHORTCUTS[0];

// Each row has the shortcut, its new binding, the overrides before and after, and the conflict.
// The last row shows that restoring a default can conflict too: `abort` took Mod+N in the
// meantime.
it.each<[KeyboardShortcutId, string | null | undefined, object, object, string | undefined]>([
  ['newTask', 'Mod+Shift+N', {}, { newTask: 'Mod+Shift+N' }, undefined],
  ['newTask', 'Mod+N', { newTask: 'F2', abort: null }, { abort: null }, undefined],
  ['newTask', null, {}, { newTask: null }, undefined],
  ['newTask', 'Mod+Shift+Equal', {}, { newTask: 'Mod+Shift+Equal' }, 'zoomIn'],
  ['newTask', 'Mod+Equal', { zoomIn: null }, { zoomIn: null, newTask: 'Mod+Equal' }, undefined],
  ['newTask', undefined, { newTask: 'F2', abort: 'Mod+N' }, { abort: 'Mod+N' }, 'abort'],
])('gives %s the keys %s over %j', (id, binding, before, after, taken) => {
  const next = withBinding(before as never, shortcutOf(id), binding, 'linux');
  expect(next).toEqual(after);
  expect(findConflict(shortcutOf(id), next, before as never, 'linux')?.id).toBe(taken);
});
