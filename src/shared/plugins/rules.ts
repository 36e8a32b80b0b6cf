import { record } from '#shared/values';

/** The sentence about the first fault; nothing when the value is as it should be. */
export type Check = (value: unknown) => string | undefined;

/**
 * The place of a value below the one that is checked ("" for that one itself), its demand, and the
 * sentence for a breach. Rules whose sentences differ come as one check.
 */
export type Rule =
  | readonly [
      path: string,
      holds: (value: unknown) => boolean,
      sentence: string | ((value: unknown) => string),
    ]
  | readonly [path: string, check: Check];

const valueAt = (value: unknown, path: string): unknown =>
  path === '' ? value : path.split('.').reduce((inner, key) => record(inner)?.[key], value);

/** Holds a value against rules in their order. The later ones may rely on the earlier ones. */
export function firstFault(value: unknown, rules: Iterable<Rule>): string | undefined {
  for (const [path, test, sentence] of rules) {
    const found = valueAt(value, path);
    const result = test(found);
    if (typeof result === 'string') return result;
    if (result === false) return typeof sentence === 'function' ? sentence(found) : sentence;
  }
  return undefined;
}

/** Any value as a sentence shows it. */
export const shown = (value: unknown): string =>
  typeof value === 'string' ? value : String(JSON.stringify(value));

/**
 * Checks each entry of a list by the rules that are made for it: from its name, which stands in its
 * field `named`, and from a test for values that no earlier entry had.
 */
export const each =
  (
    named: string,
    rulesFor: (name: string, isNew: (value: unknown) => boolean) => Iterable<Rule>,
  ): Check =>
  (list) => {
    const seen = new Set<unknown>();
    const isNew = (value: unknown) => !seen.has(value) && seen.add(value).has(value);
    for (const entry of Array.isArray(list) ? list : []) {
      const fault = firstFault(entry, rulesFor(shown(valueAt(entry, named)), isNew));
      if (fault !== undefined) return fault;
    }
    return undefined;
  };

export const isString = (value: unknown) => typeof value === 'string';
export const isBoolean = (value: unknown) => typeof value === 'boolean';
export const isFilled = (value: unknown) => typeof value === 'string' && value.trim() !== '';
export const isPlainObject = (value: unknown) => record(value) !== undefined;
export const isAbsent = (value: unknown) => value === undefined;
export const isStringList = (value: unknown) => Array.isArray(value) && value.every(isString);

export const matches = (pattern: RegExp) => (value: unknown) =>
  typeof value === 'string' && pattern.test(value);
export const isOneOf =
  (...options: unknown[]) =>
  (value: unknown) =>
    options.includes(value);
export const optional = (holds: (value: unknown) => boolean) => (value: unknown) =>
  value === undefined || holds(value);
