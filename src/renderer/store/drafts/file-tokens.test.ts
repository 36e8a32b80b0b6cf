/*
 * Checks how private use characters stand for files in a text. The table of characters lives as
 * long as the module, so the tests build on each other and their order matters.
 */
import { expect, it } from 'vitest';
import {
  addFileToken,
  adoptDraft,
  changeFileToken,
  filesIn,
  withFileMentions,
  withoutFileTokens,
} from './file-tokens.ts';

const file = (path: string) => ({ path, name: path });

it('has a character for every file in a text', () => {
  const [first, second] = [addFileToken(file('a b')), addFileToken(file('c'))];
  expect([first, second]).toEqual(['\uE001', '\uE002']);
  const text = `see ${second} and ${first}, ${second}`;
  expect(filesIn(text).map(({ path }) => path)).toEqual(['c', 'a b']);
  expect(withFileMentions(text)).toBe('see @c and @"a b", @c');
  // Some typefaces have signs of their own there.
  expect(withoutFileTokens(`\uE0A0 main ${first}`)).toBe('\uE0A0 main ');
});

it('takes in a draft whose characters stand for other files by now', () => {
  const token = addFileToken(file('old'));
  const image = { ...file('a.png'), kind: 'image' as const };
  const adopted = adoptDraft({
    text: `x ${token} y \uE777z\uE778`,
    fileReferences: [
      { ...file('new'), token },
      { ...image, token: '\uE777' },
      { ...file('lost'), token: '\uE778', isSaving: true },
    ],
  });
  // The character of 'old' is taken, so 'new' gets another one; the picture and the unsaved file
  // leave the line.
  expect(withFileMentions(adopted.text)).toBe('x @new y z');
  expect(adopted.fileReferences).toMatchObject([file('new'), image]);
  expect(filesIn(token)).toMatchObject([file('old')]);
});

it('starts anew after the last character, when every one stands for a file', () => {
  const tokens = Array.from({ length: 6400 }, () => addFileToken(file('x')));
  expect(tokens).toContain('\uE000');
  expect(tokens).toContain('\uF8FF');
  changeFileToken('\uE000', file('y'));
  expect(filesIn('\uE000')).toMatchObject([{ path: 'y', token: '\uE000' }]);
});
