/*
 * Checks that argument names which services refuse are replaced in the schema and restored in the
 * arguments of a call.
 */
import { expect, it } from 'vitest';
import { ownArguments, plainArguments } from './arguments.ts';

it('gives only those arguments their own names back that went out under others', () => {
  const within = { type: 'object', properties: { 'ids[]': { type: 'array' } } };
  const parameters = {
    type: 'object',
    properties: { $search: { type: 'string' }, within, content: { type: 'object' } },
  };
  expect(plainArguments(parameters)).toMatchObject({
    properties: { search: {}, within: { properties: { ids: {} } } },
  });
  // "$search" is declared at the top level alone, so "search" within content is free data and
  // keeps its name.
  const called = { search: 'tides', within: { ids: [1] }, content: { search: 'moon' } };
  expect(JSON.parse(ownArguments(JSON.stringify(called), parameters))).toEqual({
    $search: 'tides',
    within: { 'ids[]': [1] },
    content: { search: 'moon' },
  });
});
