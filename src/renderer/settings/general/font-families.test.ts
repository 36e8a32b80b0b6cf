/*
 * Checks that a family name survives being stored as a font stack, and which entries the font menu
 * lists.
 */
import { expect, it } from 'vitest';
import { fontFamilyOptions, fontStackFor, primaryFontFamily } from './font-families.ts';

// A quote, a backslash and a comma would each break a stack without quoting and escaping.
it.each(['Noto Serif', "Ada's Hand", 'Back\\slash', 'Comma, Sans'])(
  '%s is found again in what is stored for it',
  (family) => {
    expect(primaryFontFamily(fontStackFor(family))).toBe(family);
  },
);

const texts = { systemDefault: 'Standard', installed: 'System', saved: 'Gespeichert' };
const listed = (current: string) =>
  fontFamilyOptions(['Arial', "Ada's Hand"], current, texts).map(({ label }) => label);

// An installed family is not listed twice, while "Menlo", which is not installed, comes first.
it.each([
  ['', ['Standard', 'Arial', "Ada's Hand"]],
  [fontStackFor("Ada's Hand"), ['Standard', 'Arial', "Ada's Hand"]],
  ['Menlo, monospace', ['Menlo', 'Standard', 'Arial', "Ada's Hand"]],
])('with %j in force, one can choose %j', (current, labels) => {
  expect(listed(current)).toEqual(labels);
});
