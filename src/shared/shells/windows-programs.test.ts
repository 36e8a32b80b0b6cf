/*
 * Pins that the path is built from the `SystemRoot` handed in, whatever the drive.
 */
import { expect, it } from 'vitest';
import { windowsProgram } from './windows-programs.ts';

it('names programs of Windows by their whole path, so that no project brings its own', () => {
  const env = { SystemRoot: 'D:\\Windows' };
  expect(windowsProgram('taskkill.exe', env)).toBe('D:\\Windows\\System32\\taskkill.exe');
});
