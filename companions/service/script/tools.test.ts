/*
 * Checks that one fixed set of values, an edit together with a question, is fitted into
 * differently shaped tool schemas. Each row of the table pairs a schema with the arguments
 * expected from it. The test body passes the same values for every row, so differences in the
 * result come from the schema alone.
 */
import { expect, it } from 'vitest';
import { argumentsFor } from './tools.ts';

const text = { type: 'string' };
/**
 * Marks every property as required, so `argumentsFor` must fill even those that no value fits,
 * instead of leaving them out.
 */
const object = (properties: object) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
});

it.each([
  {
    name: 'other names',
    schema: object({ file_path: text, old_string: text, new_string: text }),
    expected: { file_path: 'a.txt', old_string: 'x', new_string: 'y' },
  },
  {
    name: 'a list of changes',
    schema: object({
      path: text,
      edits: { type: 'array', items: object({ oldText: text, newText: text }) },
    }),
    expected: { path: 'a.txt', edits: [{ oldText: 'x', newText: 'y' }] },
  },
  {
    name: 'questions with their options',
    schema: object({
      questions: {
        type: 'array',
        items: object({ question: text, options: { type: 'array', items: text } }),
      },
    }),
    expected: { questions: [{ question: 'Which?', options: ['A', 'B'] }] },
  },
  {
    name: 'arguments that it has no value for',
    schema: object({
      agent: { type: 'string', enum: ['explorer'] },
      reason: text,
      limit: { type: 'integer' },
    }),
    expected: { agent: 'explorer', reason: 'Edit a.txt', limit: 1 },
  },
])('fills $name', ({ schema, expected }) => {
  const values = { path: 'a.txt', from: 'x', to: 'y', question: 'Which?', options: ['A', 'B'] };
  expect(argumentsFor(schema, { ...values, title: 'Edit a.txt' })).toEqual(expected);
});
