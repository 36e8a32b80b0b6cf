import { record } from '#shared/values';
import { type ToolOffer, wrong } from './request.ts';

const MAX_TOOLS = 128;
const ARGUMENT_NAME = /^[a-zA-Z0-9_.-]{1,64}$/;
const TYPES = new Set(['string', 'number', 'integer', 'boolean', 'object', 'array', 'null']);

/** Keywords whose schemas have names, and others that hold one schema or several. */
const NAMED = new Set(['properties', '$defs', 'definitions']);
const NESTED = new Set(['items', 'additionalProperties', 'anyOf', 'oneOf', 'allOf']);

const membersOf = (value: unknown): [string, unknown][] =>
  typeof value === 'object' ? Object.entries(value ?? {}) : [];

/** A schema and all that stand within it, each with the names that lead there. */
function* schemasIn(schema: unknown, way: string[] = []): Generator<[unknown, string[]]> {
  yield [schema, way];
  for (const [keyword, value] of membersOf(schema)) {
    if (NAMED.has(keyword) || (NESTED.has(keyword) && Array.isArray(value))) {
      for (const [name, part] of membersOf(value)) yield* schemasIn(part, [...way, keyword, name]);
    } else if (NESTED.has(keyword)) {
      yield* schemasIn(value, [...way, keyword]);
    }
  }
}

function isFound(reference: unknown, whole: unknown): boolean {
  const [start, ...way] = String(reference).split('/');
  const step = (from: unknown, name: string) =>
    membersOf(from).find(([member]) => member === name)?.[1];
  return start === '#' && way.reduce(step, whole) !== undefined;
}

/** What services have against one schema of a tool. */
function faultOf(schema: unknown, whole: unknown): string | undefined {
  if (typeof schema === 'boolean') return undefined;
  const { type, items, required = [], $ref = '#' } = record(schema) ?? { type: schema };
  const types = type === undefined ? [] : [type].flat();
  const odd = types.find((name) => !TYPES.has(String(name)));
  if (odd !== undefined) return `'${odd}' is not valid under any of the given schemas.`;
  if (types.includes('array') && !record(items)) return 'array schema missing items.';
  if (!Array.isArray(required)) return `${required} is not of type 'array'.`;
  if (isFound($ref, whole)) return undefined;
  return `reference to component '${$ref}' which was not found in the schema.`;
}

/** The words in which a format refuses tools. */
export interface ToolRefusals {
  tooMany(count: number): string;
  /** An argument has a name that is not allowed. */
  name(tool: ToolOffer, index: number, rule: string): string;
  schema(tool: ToolOffer, index: number, fault: string): string;
}

/**
 * Refuses what real services refuse: a request with one such tool fails as a whole. `count` has those
 * of the service, too.
 */
export function checkTools(
  tools: readonly ToolOffer[],
  count: number,
  refusals: ToolRefusals,
): void {
  if (count > MAX_TOOLS) throw wrong('tools', refusals.tooMany(count));
  for (const [index, tool] of tools.entries()) {
    for (const [schema, way] of schemasIn(tool.parameters)) {
      const names = Object.keys(record(record(schema)?.properties) ?? {});
      if (!names.every((name) => ARGUMENT_NAME.test(name))) {
        const rule = `Property keys should match pattern '${ARGUMENT_NAME.source}'`;
        throw wrong('tools', refusals.name(tool, index, rule));
      }
      const fault = faultOf(schema, tool.parameters);
      const context = way.map((name) => `'${name}'`).join(', ');
      if (fault) {
        throw wrong('tools', refusals.schema(tool, index, `In context=(${context}), ${fault}`));
      }
    }
  }
}

/** The words of the formats that call tools functions. */
export const FUNCTION_REFUSALS: ToolRefusals = {
  tooMany: (count) =>
    `Invalid 'tools': array too long. Expected an array with maximum length ${MAX_TOOLS}, but got an array with length ${count} instead.`,
  name: ({ name }, _, rule) => `Invalid schema for function '${name}': ${rule}`,
  schema: ({ name }, _, fault) => `Invalid schema for function '${name}': ${fault}`,
};

export const CUSTOM_TOOL_REFUSALS: ToolRefusals = {
  tooMany: (count) =>
    `tools: List should have at most ${MAX_TOOLS} items after validation, not ${count}`,
  name: (_, index, rule) => `tools.${index}.custom.input_schema.properties: ${rule}`,
  schema: (_, index) =>
    `tools.${index}.custom.input_schema: JSON schema is invalid. It must match JSON Schema draft 2020-12.`,
};
