/*
 * Tells why a stranger's record can't be offered as a server, or null when it can. The checks are
 * generators that yield one complaint after another, but the caller takes only the first, so code
 * after a yield runs only when that rule was kept. The order therefore matters: the id, then the
 * shape of the fields, then the command or address, and last the placeholders, which are collected
 * from an entry whose shape is known.
 */
import { isPublicHttpsUrl } from '#shared/network';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { collectCatalogPlaceholders } from './placeholders.ts';
import { CATALOG_CATEGORIES, type McpCatalogEntry } from './server-entry.ts';

/** Yields the rules that something breaks. The first one is told; the later ones build on it. */
type Broken = Generator<string, void, void>;

/**
 * One to 64 characters, the first a lowercase letter, so "1st" and "My-server" are refused. Ids of
 * market sources must pass this, too.
 */
export const isServerId = (id: unknown): id is string =>
  typeof id === 'string' && /^[a-z][a-z0-9_-]{0,63}$/.test(id);

/**
 * Uppercase only, so "api_key" is refused for a stdio server, though an http server may name an
 * input so.
 */
const ENV_NAME = /^[A-Z_][A-Z0-9_]*$/;
const VARIABLE_NAME = /^[A-Za-z_][A-Za-z0-9_]*$/;
/**
 * The whole key has to be one token with its braces, such as "{key}" or "${key}"; "Bearer {key}"
 * is refused.
 */
const HEADER_TOKEN = /^\$?\{[A-Za-z_][A-Za-z0-9_]*\}$/;

const isString = (value: unknown) => typeof value === 'string';
const isGiven = (value: unknown) => value !== undefined;
const isStringArray = (value: unknown) => Array.isArray(value) && value.every(isString);
/**
 * What is no record is replaced by an object whose null fails the test. An empty fallback would
 * pass, as "every" holds for no values, and an empty record does pass.
 */
const isStringRecord = (value: unknown) =>
  Object.values(record(value) ?? { none: null }).every(isString);

function* headerBindingsError({ transport, headerBindings, headers }: JsonRecord): Broken {
  if (transport !== 'http') yield 'headerBindings requires http transport';
  const bindings = record(headerBindings);
  // Headers were checked before if they were given, so this mostly catches bindings without any
  // headers.
  if (!bindings || !record(headers) || !isStringRecord(headers)) {
    yield 'headerBindings requires headers';
    return;
  }
  for (const [header, value] of Object.entries(bindings)) {
    const tokens = record(value);
    // The header must be spelled as in the headers, case included. Only own keys count, so
    // "constructor" isn't found by inheritance.
    if (!tokens || !Object.hasOwn(record(headers) ?? {}, header)) yield 'invalid header bindings';
    for (const [token, bound] of Object.entries(tokens ?? {})) {
      const binding = record(bound);
      // Exactly one member, so a binding can't hold both an input and a value.
      if (!HEADER_TOKEN.test(token) || !binding || Object.keys(binding).length !== 1) {
        yield 'invalid header token binding';
      }
      const { value: text, input } = binding ?? {};
      // A fixed text may be empty, but an input must be a variable name. A single member of
      // another name gets past the count above and fails here.
      if (!isString(text) && !(typeof input === 'string' && VARIABLE_NAME.test(input))) {
        yield 'header token binding requires an input or literal value';
      }
    }
  }
}

function* requiredEnvError({ transport, requiredEnv }: JsonRecord): Broken {
  if (!Array.isArray(requiredEnv)) {
    yield 'requiredEnv must be an array';
    return;
  }
  const isName = transport === 'http' ? VARIABLE_NAME : ENV_NAME;
  const seen = new Set<unknown>();
  for (const item of requiredEnv) {
    const input = record(item);
    if (!input) yield 'requiredEnv items must be objects';
    const { name, description, optional, defaultValue } = input ?? {};
    if (typeof name !== 'string' || !isName.test(name)) {
      yield 'requiredEnv names must be variable names';
    }
    // Names are compared with their case, so "key" and "KEY" may both stand in an http entry.
    if (seen.has(name)) yield `duplicate requiredEnv name ${name}`;
    seen.add(name);
    if (isGiven(description) && !isString(description)) {
      yield 'requiredEnv descriptions must be strings';
    }
    if (isGiven(optional) && typeof optional !== 'boolean') {
      yield 'requiredEnv optional must be boolean';
    }
    if (isGiven(defaultValue) && !isString(defaultValue)) {
      yield 'requiredEnv defaultValue must be a string';
    }
  }
}

const TEXTS = ['description', 'author', 'homepage', 'command', 'url', 'notes'];

function* entryShapeError(entry: JsonRecord): Broken {
  const { name, transport, categories, verified } = entry;
  if (!trimmed(name)) yield 'name is required';
  if (transport !== 'stdio' && transport !== 'http') yield 'transport is invalid';
  // Typed wider than the list itself, since "includes" would otherwise not accept a value of
  // unknown type.
  const known: readonly unknown[] = CATALOG_CATEGORIES;
  if (
    isGiven(categories) &&
    !(Array.isArray(categories) && categories.every((category) => known.includes(category)))
  ) {
    yield 'categories must be an array of known categories';
  }
  // Only undefined counts as absent. A null is given, so "args: null" is refused.
  const has = (field: string) => isGiven(entry[field]);
  if (has('args') && !isStringArray(entry.args)) yield 'args must be an array of strings';
  if (has('env') && !isStringRecord(entry.env)) yield 'env must be an object of strings';
  if (has('headers') && !isStringRecord(entry.headers)) {
    yield 'headers must be an object of strings';
  }
  if (has('headerBindings')) yield* headerBindingsError(entry);
  if (has('prerequisites') && !isStringArray(entry.prerequisites)) {
    yield 'prerequisites must be an array of strings';
  }
  if (has('requiredEnv')) yield* requiredEnvError(entry);
  for (const field of TEXTS) {
    if (has(field) && !isString(entry[field])) yield `${field} must be a string`;
  }
  if (isGiven(verified) && typeof verified !== 'boolean') yield 'verified must be boolean';
}

function* targetError({ transport, command, url }: JsonRecord): Broken {
  if (transport === 'stdio') {
    if (!trimmed(command)) yield 'stdio requires command';
    // Any two dots in a row are refused, in "../run" as in "a..b".
    if (String(command).includes('..')) yield 'command must not contain ..';
    return;
  }
  if (!url) yield 'http requires url';
  // Has to come before the next line, where "new URL" would throw for such a text.
  if (!URL.canParse(String(url))) yield 'url does not parse';
  if (new URL(String(url)).protocol !== 'https:') yield 'catalog endpoints must be https';
  if (!isPublicHttpsUrl(url)) yield 'catalog endpoints must use a public https address';
}

function* brokenBy(entry: JsonRecord): Broken {
  yield* entryShapeError(entry);
  yield* targetError(entry);
  const checked = entry as McpCatalogEntry;
  // Without requiredEnv the set is empty, so a single placeholder is enough to refuse the entry.
  const declared = new Set(checked.requiredEnv?.map(({ name }) => name));
  for (const name of collectCatalogPlaceholders(checked)) {
    if (!declared.has(name)) yield `placeholder ${name} is not declared in requiredEnv`;
  }
}

/** Why an entry can't be offered; null for one that can, which is a `McpCatalogEntry` then. */
export function catalogEntryError(value: unknown): string | null {
  const entry = record(value);
  if (!entry) return 'entry is not an object';
  const { id } = entry;
  if (!isServerId(id)) return `bad id: ${typeof id === 'string' ? id : 'unknown'}`;
  // Destructuring draws one value and closes the generator. For an entry with nothing but the id
  // "x" the answer is "x: name is required".
  const [broken] = brokenBy(entry);
  return broken === undefined ? null : `${id}: ${broken}`;
}
