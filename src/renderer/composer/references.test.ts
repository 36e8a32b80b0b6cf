import { expect, it } from 'vitest';
import {
  directoryToken,
  isAbsolutePath,
  isChipCharacter,
  makeFileReference,
  nextChipCharacter,
  stripImageTokens,
} from './references.ts';

it('has a character for every file in a text, and begins anew after the last', () => {
  expect(nextChipCharacter()).toBe('\ue001');
  const chips = Array.from({ length: 6399 }, nextChipCharacter);
  expect(chips.slice(-2)).toEqual(['\uf8ff', '\ue000']);
  expect(chips.every(isChipCharacter)).toBe(true);
  expect(['\uf900', 'ab', '', '\ue000\ue000'].some(isChipCharacter)).toBe(false);
});

it('takes pictures out of the text, and keeps the caret where it was', () => {
  const [image, file] = ['\ue001', '\ue002'];
  const references = [
    makeFileReference('a.PNG', undefined, '', { token: image }),
    makeFileReference('b.txt', undefined, '', { token: file }),
  ];
  const stripped = stripImageTokens(`one ${image}two ${file}`, references, 8);
  expect(stripped).toMatchObject({ text: `one two ${file}`, caret: 7 });
  expect(stripped.references.map(({ token }) => token)).toEqual([undefined, file]);
});

it.each([
  ['/work/docs/', '@/work/docs/'],
  ['C:\\My files\\', '@"C:\\My files/"'],
])('mentions the folder %s as %s', (path, token) => {
  expect(directoryToken(path)).toBe(token);
  expect(isAbsolutePath(path)).toBe(true);
  expect(isAbsolutePath('docs/a')).toBe(false);
});
