import { expect, it } from 'vitest';
import { placeByTyping } from './typed-name.ts';

const NAMES = ['Ask every time', 'Accept edits', 'Auto', 'İzin kipi'];
let now = 0;

/** Types a text as fast as people do, and answers the places that had the focus on the way. */
function type(text: string, from: number): (number | undefined)[] {
  now += 5000;
  let current = from;
  return [...text].map((letter) => {
    now += 150;
    const key = letter === '\n' ? 'Enter' : letter;
    const keys = { ctrlKey: false, metaKey: false, altKey: false };
    const place = placeByTyping({ ...keys, key, timeStamp: now }, NAMES, current);
    current = place ?? current;
    return place;
  });
}

it.each([
  ['a name', 'acc', [1, 1, 1]],
  ['a name with a blank', 'ask e', [1, 0, 0, 0, 0]],
  ['a name in Turkish', 'iz', [3, 3]],
  ['the same letter again', 'aaaa', [1, 2, 0, 1]],
  // "undefined" lets the key press what has the focus.
  ['a name and Enter', 'au\n', [1, 2, undefined]],
  ['a blank on its own', ' ', [undefined]],
  ['a prompt', 'adapt it\n', [1, 0, 0, 0, 0, 0, 0, 0, 0]],
])('follows %s', (_, text, places) => {
  expect(type(text, 0)).toEqual(places);
});
