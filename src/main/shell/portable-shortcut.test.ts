/*
 * Runs ensurePortableDesktopShortcut against real files in a temporary folder that plays the
 * desktop. Each test gets a fresh folder and a cleared warn, and looks at what lies in the folder
 * afterwards, so a staging folder that was left over would show as well.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createMemoryShell } from '#platform/memory';
import {
  ensurePortableDesktopShortcut,
  type PortableShortcutOptions,
} from './portable-shortcut.ts';

let desktop: string;
const warn = vi.fn();
beforeEach(() => {
  desktop = mkdtempSync(join(tmpdir(), 'tessary-desktop-'));
  warn.mockClear();
});
afterEach(() => rmSync(desktop, { recursive: true, force: true }));

const { system } = createMemoryShell();
const ensure = (executable: string, more: Partial<PortableShortcutOptions> = {}) =>
  ensurePortableDesktopShortcut({
    platform: 'win32',
    isPackaged: true,
    executable,
    // Read when it is called, since beforeEach puts a new folder here for each test.
    getDesktopPath: () => desktop,
    writeShortcut: (...link) => system.writeShortcut(...link),
    warn,
    ...more,
  });

it('links to the program once, and never writes over what is there', async () => {
  // The capitals show that the ending is compared without regard to case.
  const program = join(desktop, 'Tessary.EXE');
  writeFileSync(program, '');
  await ensure(program);
  const shortcut = join(desktop, 'Tessary.lnk');
  expect(JSON.parse(readFileSync(shortcut, 'utf8'))).toMatchObject({ target: program });

  writeFileSync(shortcut, 'mine');
  await ensure(program);
  expect(readFileSync(shortcut, 'utf8')).toBe('mine');
  expect(readdirSync(desktop).sort()).toEqual(['Tessary.EXE', 'Tessary.lnk']);
  expect(warn).not.toHaveBeenCalled();
});

it.each([
  ['a relative path', 'Tessary.exe', {}, 1],
  ['a missing program', '/nowhere/Tessary.exe', {}, 1],
  ['an installed build', undefined, {}, 0],
  ['another system', '/nowhere/Tessary.exe', { platform: 'linux' }, 0],
] as const)(
  'warns about what it cannot link to, only where it should: %s',
  async (...[_case, executable, more, warnings]) => {
    // The path goes in through the second argument, which is spread last, so that undefined gets
    // through and replaces the first one.
    await ensure('', { executable, ...more });
    expect(warn).toHaveBeenCalledTimes(warnings);
    expect(readdirSync(desktop)).toEqual([]);
  },
);

it('leaves nothing behind when the link cannot be written', async () => {
  const program = join(desktop, 'Tessary.exe');
  writeFileSync(program, '');
  // False makes the function throw after its staging folder exists, so this covers the removal as
  // well as the warning.
  await ensure(program, { writeShortcut: () => false });
  expect(warn).toHaveBeenCalledTimes(1);
  expect(readdirSync(desktop)).toEqual(['Tessary.exe']);
});
