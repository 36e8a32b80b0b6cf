/*
 * Checks, through the index, how API and permission names are looked up and how plugin messages
 * and errors are brought into a fixed form, also when the name is unknown or the input is broken.
 */
import { expect, it } from 'vitest';
import {
  isPageApi,
  permissionRisk,
  permissionTexts,
  pluginFailure,
  readPluginMessage,
} from './index.ts';

it('leaves to the code of a plugin what its pages may not call', () => {
  // Every plain object inherits "toString", so it passes for a listed name unless only own keys
  // count.
  expect(['fs.readText', 'fs.remove', 'toString'].map(isPageApi)).toEqual([true, false, false]);
});

it('shows a permission that it does not know as dangerous, by its bare name', () => {
  expect(['notify', 'fs.read.workspace', 'toString'].map(permissionRisk)).toEqual([
    'low',
    'medium',
    'high',
  ]);
  expect(permissionTexts('fs.read.workspace')?.label).toBe('plugins.permissions.fs.read.workspace');
  expect(permissionTexts('toString')).toBeUndefined();
});

// Without a usable type or id, nothing is read; lesser gaps are filled, so an `api` of 7 becomes
// ''.
it.each([
  [null, undefined],
  [{ t: 'event', id: 'c1' }, undefined],
  [{ t: 'call', api: 'fs.stat' }, undefined],
  [
    { t: 'call', id: 'c1', api: 7, invocationId: null },
    { t: 'call', id: 'c1', api: '', args: [], invocationId: null },
  ],
  [
    { t: 'res', id: 'h1', ok: true },
    { t: 'res', id: 'h1', ok: true, value: null },
  ],
  [
    { t: 'res', id: 'h1', error: {} },
    { t: 'res', id: 'h1', ok: false, error: { code: 'UNKNOWN', message: 'plugin call failed' } },
  ],
])('reads %j from a plugin as %j', (sent, read) => {
  expect(readPluginMessage(sent)).toEqual(read);
});

// A text in `data.errorCode` wins over the numeric code. The last object has no `toString`, so
// turning it into a string throws.
it.each([
  [Object.assign(new Error('a'), { code: -32000, data: { errorCode: 'X' } }), 'X', 'a'],
  [Object.assign(new Error('a'), { code: 'ENOENT' }), 'ENOENT', 'a'],
  ['gone', 'FAILED', 'gone'],
  [Object.create(null), 'FAILED', 'an error that can not be put into words'],
])('tells the other process of %s as %s', (error, code, message) => {
  expect(pluginFailure(error, 'FAILED')).toEqual({ code, message });
});
