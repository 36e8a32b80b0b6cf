/*
 * Checks which answers pass as a catalogue of shells, by changing one valid empty catalogue a
 * little in each row.
 */
import { expect, it } from 'vitest';
import { isCommandShellCatalog } from './index.ts';

const shell = { id: 'cmd', dialect: 'cmd', label: 'Command', available: true, isDefault: false };
const empty = { configuredId: null, effective: null, fallback: false, choices: [] };

// Null is a valid `effective`, but undefined is not. The fourth row fails only because
// "windows-pwsh" has the dialect "powershell".
it.each([
  [empty, true],
  [{ ...empty, configuredId: 'cmd', effective: shell, choices: [shell] }, true],
  [{ ...empty, configuredId: 'zsh' }, false],
  [{ ...empty, choices: [{ ...shell, id: 'windows-pwsh', dialect: 'posix' }] }, false],
  [{ ...empty, effective: { ...shell, label: ' ' } }, false],
  [{ ...empty, effective: undefined }, false],
  [[], false],
])('%j is a catalogue of shells: %s', (value, valid) => {
  expect(isCommandShellCatalog(value)).toBe(valid);
});
