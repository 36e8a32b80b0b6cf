/*
 * Checks that a text goes back to the very bytes it was read from, whichever encoding was picked,
 * and that binary content gives no text.
 */
import { expect, it } from 'vitest';
import { decodeText, encodeText } from './index.ts';

it.each([
  ['a control character', Buffer.from('colour\u0001code'), 'colour\u0001code'],
  ['a mark', Buffer.from('\ufeffwords'), 'words'],
  ['two bytes a letter', Buffer.from('\ufeffwords', 'utf16le'), 'words'],
  ['an old encoding', Buffer.from('Gr\xfc\xdfe aus M\xfcnchen', 'latin1'), 'Grüße aus München'],
  ['a zero', Buffer.from('PK\0\0'), undefined],
])('reads a file with %s, and writes it back alike', (_, bytes, text) => {
  const read = decodeText(bytes);
  expect(read?.text).toBe(text);
  if (read) expect(encodeText(read.text, read.encoding)).toEqual(bytes);
});

// The mark promises UTF-8, but a lone 0xe9 would come back as three other bytes, so `decodeText`
// passes on to an encoding without a mark.
it('keeps the bytes of a file whose mark is wrong', () => {
  const bytes = Buffer.concat([Buffer.from([0xef, 0xbb, 0xbf]), Buffer.from('caf\xe9', 'latin1')]);
  const read = decodeText(bytes);
  expect(read && encodeText(read.text, read.encoding)).toEqual(bytes);
});
