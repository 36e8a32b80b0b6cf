/*
 * Sends values through `encode` and `decode` in turn and compares what arrives with the source or,
 * where a case has `expected`, with what is left after losses and changes on the way. The last
 * test gives both halves their callbacks, by which a function travels as a number.
 */
import { expect, it } from 'vitest';
import { createCopies } from './copies.ts';

const { encode, decode } = createCopies();
const copy = (value: unknown) => decode(encode(value));

class Point {
  x = 1;
  /**
   * Stands on the prototype, not among the object's own entries, so the copy has `x` alone.
   */
  get double() {
    return 2 * this.x;
  }
}

const circle: { name: string; self?: unknown } = { name: 'o' };
// The inner `self` is met while `circle` is still being converted, so it is dropped and `name`
// remains.
circle.self = circle;

it.each<{ name: string; value: unknown; expected?: unknown }>([
  { name: 'plain data', value: { a: [1, 'two', null, true], b: { c: -0.5 } } },
  { name: 'a list of arguments with nothing between', value: [undefined, 1, undefined] },
  { name: 'numbers that JSON does not know', value: [Number.NaN, Infinity, -Infinity] },
  { name: 'bytes', value: { image: new Uint8Array([0, 127, 128, 255]) } },
  { name: 'a part of a buffer', value: new Uint8Array([1, 2, 3, 4]).subarray(1, 3) },
  { name: 'dates', value: [new Date(1_700_000_000_000), new Date(Number.NaN)] },
  { name: 'an object with the key that marks', value: { '\u0000': 'bytes', content: [undefined] } },
  { name: 'a key that is no ordinary one', value: JSON.parse('{"__proto__":{"a":1},"b":2}') },
  { name: 'an address, as JSON has it', value: { at: new URL('a:b') }, expected: { at: 'a:b' } },
  {
    name: 'an object that tells JSON of its copy',
    value: {
      a: 1,
      // The answer carries this same method along. Asking it again would give a new object each
      // time, without end.
      toJSON: function own(this: object) {
        return { ...this, b: 2 };
      },
    },
    expected: { a: 1, b: 2 },
  },
  { name: 'an instance, as its own fields', value: new Point(), expected: { x: 1 } },
  {
    name: 'an error, as name and message',
    value: Object.assign(new TypeError('no'), { code: 7 }),
    expected: { name: 'TypeError', message: 'no', code: 7 },
  },
  {
    name: 'functions, left out',
    value: { keep: 1, drop: () => {}, list: [() => {}] },
    expected: { keep: 1, list: [null] },
  },
  { name: 'a circle, cut', value: circle, expected: { name: 'o' } },
])('copies $name', ({ value, ...rest }) => {
  expect(copy(value)).toStrictEqual('expected' in rest ? rest.expected : value);
});

it('hands functions over by their number', () => {
  const call = () => 'called';
  // `numberOf` is asked about the outer object too; `undefined` lets that one be copied field by
  // field.
  const text = encode({ call }, (value) => (value === call ? 3 : undefined));
  expect(decode(text, (number) => [number])).toEqual({ call: [3] });
});
