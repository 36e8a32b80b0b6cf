/*
 * Pins down what the sheet, the assets and the variables of a plugin's theme may be, mostly as
 * tables of an input and its exact result. The sheet cases share one helper, whose resolver knows
 * a single asset, so a reference counts as declared only when the scan reads it as that very path.
 * The other tables call the path and variable functions directly. Error texts are compared whole,
 * so rewording a sentence in the sources breaks the cases that quote it.
 */
import { describe, expect, it } from 'vitest';
import {
  formatPluginThemeVariables,
  normalizePluginThemeVariableValues,
  normalizeThemeAssetPath,
  sanitizeThemeCss,
  validatePluginThemeVariables,
} from './index.ts';
import {
  type PluginThemeVariable,
  validatePluginThemeVariableDeclaration,
} from './theme-variables.ts';

const resolve = (target: string) => (target === 'img/a.png' ? 'plugin-asset://x/1' : undefined);
const sanitize = (css: string) => sanitizeThemeCss(css, { resolve });

describe('the sheet of a theme', () => {
  // Forbidden words do no harm inside a comment or a string, and "#url" without a bracket is no
  // call. Data URLs pass without the resolver being asked, and a comment may stay open at the end.
  it.each([
    ['a { color: red }'],
    ['/* @import */ a::after { content: "@import url(https://evil.com)" }'],
    ['a { background: url(data:image/png;base64,AA==) }'],
    ['a { background: image-set("data:image/png;base64,AA==" type("image/png") 1x) }'],
    ['a { --note: "https://evil.com"; color: #url }'],
    ['a { color: red } /* url(https://evil.com)'],
  ])('may say %s', (css) => {
    // The mark in front and the blanks around the sheet are added here and have to be gone from
    // the result.
    expect(sanitize(`\uFEFF ${css}\n`)).toEqual({ ok: true, css });
  });

  // A url() call is replaced as a whole, so its blanks, quotes and escapes vanish with it; in
  // image-set() only the string is. The text behind the reference has to stay as it was.
  it.each([
    ["a { background: url( 'img/a.png' ) } /* é */", 'url("plugin-asset://x/1")'],
    ['a { background: \\75 rl(img\\2f a.png) } /* é */', 'url("plugin-asset://x/1")'],
    ['a { background: image-set("img/a.png") } /* é */', 'image-set("plugin-asset://x/1")'],
  ])('gets the addresses of its assets: %s', (css, reference) => {
    expect(sanitize(css)).toEqual({ ok: true, css: `a { background: ${reference} } /* é */` });
  });

  const found = (target: string) =>
    `theme css may only reference data: urls or declared assets (found "${target}")`;
  const malformed = 'theme css contains a malformed url() reference';
  const evil = 'https://evil.com';

  // Only the first fault is told: the forbidden words come before the references, so a
  // "javascript:" address gets the sentence about scripts. A var() in image-set() is refused
  // itself, as the property behind it can hold an address.
  it.each([
    ['\uFEFF \n', 'theme css is empty'],
    ['@IMPORT "a.css";', 'theme css must not use @import'],
    ['@\\69mport "a.css";', 'theme css must not use @import'],
    ['a { } </style >', 'theme css must not contain markup'],
    ['a { width: expression (1) }', 'theme css must not contain script expressions'],
    ['a { b: url("javascript:x") }', 'theme css must not contain script expressions'],
    [`a { b: url( ${evil} ) }`, found(evil)],
    [`a { b: u\\72l("${evil}") }`, found(evil)],
    ['a { b: url("img/a.png\') }', malformed],
    ['a { b: url("img/(a).png") }', malformed],
    ['a { b: url(img/a.png', malformed],
    // A browser ends the text at the line's end, and reads the rest as rules.
    [`a { b: " \n} c { d: url(${evil}) } e { f: " }`, found(evil)],
    [`a { b: "\\\n"; c: url(${evil}); d: "" }`, found(evil)],
    [`a { b: image-set("${evil}" 1x) }`, found(evil)],
    [`a { b: -webkit-image-set(calc(1) "${evil}" 1x) }`, found(evil)],
    [`a { --c: "${evil}"; b: image-set(var(--c) 1x) }`, found('var()')],
    [`a { b: src("${evil}") }`, found(evil)],
    // "#url(" is a colour and a bracket: what seems to be its address opens a comment.
    [`a { b: #url(data:/*) "*/ c: url(${evil}); d: " }`, found(evil)],
    [`a { b: \0url(data:/*) "*/ c: url(${evil}); d: " }`, malformed],
  ])('can not say %j: %s', (css, error) => {
    expect(sanitize(css)).toEqual({ ok: false, error });
  });

  it('has a limit in bytes, without the mark at its start', () => {
    const css = (length: number) => `\uFEFF/*é${'a'.repeat(length - 6)}*/`;
    expect(sanitize(css(262_144)).ok).toBe(true);
    const error = 'theme css exceeds 262144 bytes (262145)';
    expect(sanitize(css(262_145))).toEqual({ ok: false, error });
  });
});

// "/C:/Themes" loses its first slash, "/home" keeps it. "%zz" can't be decoded, which gives the
// empty path. An empty segment counts against relative paths only, as "/home" begins with one.
it.each([
  ['./img/bg.png', 'img/bg.png'],
  ['img\\bg.PNG', 'img/bg.PNG'],
  ['file:///C:/Themes/bg%20one.webp', 'C:/Themes/bg one.webp'],
  ['file:///home/m/a.png', '/home/m/a.png'],
  ['file:///a%zz.png', ''],
  ['img/../bg.png', ''],
  ['img//bg.png', ''],
  ['/notes.txt', ''],
  ['https://a.com/bg.png', ''],
])('takes %s for the asset "%s"', (reference, path) => {
  expect(normalizeThemeAssetPath(reference)).toBe(path);
});

describe('variables', () => {
  const length = { name: '--blur', type: 'length', unit: 'px', min: 0, max: 24, default: 8 };

  // The name has room for 64 signs behind its dashes. A min of 9 fails because the default of 8
  // lies below it, and null is a bound that is no number, not an absent one. "toString" must not
  // be found as a type through what objects inherit.
  it.each([
    [length, true],
    [{ ...length, name: '--wexa-accent' }, false],
    [{ ...length, name: '--font-size' }, false],
    [{ ...length, name: `--${'a'.repeat(64)}` }, true],
    [{ ...length, name: `--${'a'.repeat(65)}` }, false],
    [{ ...length, unit: undefined }, false],
    [{ ...length, min: undefined }, false],
    [{ ...length, min: 9 }, false],
    [{ name: '--a', type: 'number', default: 1 }, true],
    [{ name: '--a', type: 'number', min: null, default: 1 }, false],
    [{ name: '--a', type: 'color', default: '#112233' }, true],
    [{ name: '--a', type: 'color', default: 'url(x)' }, false],
    [{ name: '--a', type: 'select', values: ['a', 'b;'], default: 'a' }, false],
    [{ name: '--a', type: 'toString', default: 'a' }, false],
  ])('can be declared as %j: %s', (variable, isFine) => {
    expect(validatePluginThemeVariableDeclaration(variable)).toBe(isFine);
  });

  const variables: PluginThemeVariable[] = [
    { name: '--blur', type: 'length', unit: 'px', min: 0, max: 24, default: 8 },
    { name: '--mood', type: 'select', values: ['calm', 'loud'], default: 'calm' },
  ];

  // Nothing is converted, so the text "12" is no number, and 25 is one above the range. One
  // undeclared name spoils the valid value beside it.
  it.each([
    [[], 'theme variables must be an object'],
    [{ '--blur': 1, '--other': 1 }, 'undeclared theme variable: --other'],
    [{ '--blur': '12' }, 'theme variable --blur must be a finite number'],
    [{ '--blur': 25 }, 'theme variable --blur is outside its declared range'],
    [{ '--mood': 'sad' }, 'theme variable --mood must be one declared fixed option'],
  ])('can not be set to %j: %s', (values, error) => {
    expect(validatePluginThemeVariables(variables, values)).toEqual({ ok: false, error });
  });

  it('become one rule of the theme, with defaults where nothing was chosen', () => {
    // The number is stored without its unit, which is added by the formatting. If this step
    // failed, the empty values would give 8px and the comparison would still catch it.
    const stored = normalizePluginThemeVariableValues(variables, { '--blur': 0.5 });
    expect(
      formatPluginThemeVariables('plugin:a.b:c', variables, stored.ok ? stored.values : {}),
    ).toBe(':root[data-plugin-theme="plugin:a.b:c"] { --blur: 0.5px; --mood: calm; }');
  });
});
