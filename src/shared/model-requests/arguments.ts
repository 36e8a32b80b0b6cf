import { type JsonRecord, listOf, record, recordsOf } from '#shared/values';

/** Services take no other names of arguments. */
const PLAIN_NAME = /^[\w.-]{1,64}$/;
const TYPES: ReadonlySet<unknown> = new Set(
  'string number integer boolean object array null'.split(' '),
);

/** The names of all arguments in a schema, also of those within others. */
function* namesIn(schema: unknown): Generator<string> {
  if (typeof schema !== 'object' || schema === null) return;
  for (const [keyword, part] of Object.entries(schema)) {
    const named = keyword === 'properties' && record(part);
    if (named) yield* Object.keys(named);
    yield* namesIn(named ? Object.values(named) : part);
  }
}

/** What is sent in place of the names that no service takes, such as "filter_status". */
function sentNames(parameters: JsonRecord): Map<string, string> {
  const names = new Set(namesIn(parameters));
  const sent = new Map<string, string>();
  for (const name of [...names].filter((name) => !PLAIN_NAME.test(name))) {
    const plain =
      name
        .replace(/[^\w.-]+/g, '_')
        .replace(/^_|_$/g, '')
        .slice(0, 60) || 'argument';
    let unique = plain;
    for (let count = 2; names.has(unique); count += 1) unique = `${plain}_${count}`;
    names.add(unique);
    sent.set(name, unique);
  }
  return sent;
}

/** Whether a reference leads to another part of the schema, by names that stay as they are. */
function isFound(reference: unknown, schema: JsonRecord, renamed: ReadonlyMap<string, string>) {
  const [start, ...path] = String(reference).split('/');
  let part: unknown = start === '#' && schema;
  for (const step of path) {
    const name = step.replaceAll('~1', '/').replaceAll('~0', '~');
    part =
      !renamed.has(name) && Object.entries(part ?? {}).find(([member]) => member === name)?.[1];
  }
  return record(part) !== undefined;
}

/**
 * The arguments as one object with names, as services demand it. Where a tool takes one of several
 * sets, the model is told of all names.
 */
function asOneObject(parameters: JsonRecord): JsonRecord {
  const { oneOf, anyOf, allOf, not: _, enum: __, ...schema } = parameters;
  const named = [...[oneOf, anyOf, allOf].flatMap(recordsOf), schema];
  const properties = Object.assign({}, ...named.map(({ properties }) => record(properties)));
  return { ...schema, type: 'object', properties };
}

/**
 * The schema of a tool's arguments without all for which services refuse the whole request. The model
 * then knows less of an argument, but of each.
 */
export function plainArguments(parameters: JsonRecord): JsonRecord {
  const renamed = sentNames(parameters);
  const whole = asOneObject(parameters);

  function plainSchema(schema: unknown): JsonRecord {
    const members = Object.entries(record(schema) ?? {})
      .map(([keyword, value]) => [keyword, plainMember(keyword, value)] as const)
      .filter(([, value]) => value !== undefined);
    const plain: JsonRecord = Object.fromEntries(members);
    const lacksItems = [plain.type].flat().includes('array') && !plain.items;
    return lacksItems ? { ...plain, items: {} } : plain;
  }

  function plainMember(keyword: string, value: unknown): unknown {
    switch (keyword) {
      case 'type': {
        const known = [value].flat().filter((type) => TYPES.has(type));
        return known.length > 1 ? known : known[0];
      }
      case 'properties':
        return Object.fromEntries(Object.entries(record(value) ?? {}).map(plainProperty));
      case '$defs':
      case 'definitions':
        return Object.fromEntries(
          Object.entries(record(value) ?? {}).map(([name, part]) => [name, plainSchema(part)]),
        );
      case 'required':
        return listOf(value).map((name) => renamed.get(String(name)) ?? name);
      case 'items':
        return plainSchema(value);
      case '$ref':
        return isFound(value, whole, renamed) ? value : undefined;
      // Earlier drafts have a yes or no there.
      case 'exclusiveMinimum':
      case 'exclusiveMaximum':
        return typeof value === 'number' ? value : undefined;
      case 'default':
      case 'const':
      case 'enum':
      case 'examples':
        return value;
      default:
        if (Array.isArray(value)) return value.map((part) => plainMember('', part));
        return record(value) ? plainSchema(value) : value;
    }
  }

  function plainProperty([name, property]: [string, unknown]): [string, JsonRecord] {
    const plain = plainSchema(property);
    const sent = renamed.get(name);
    if (!sent) return [name, plain];
    const description = [`"${name}"`, plain.description].filter(Boolean).join(': ');
    return [sent, { ...plain, description }];
  }

  return plainSchema(whole);
}

/**
 * The arguments of a call under the names that its tool knows. Objects within them may have any
 * names: those of the tool's own arguments mean something else there.
 */
export function ownArguments(argumentsText: string, parameters: JsonRecord): string {
  const own = new Map([...sentNames(parameters)].map(([name, sent]) => [sent, name]));
  if (own.size === 0) return argumentsText;
  const { properties, ...others } = asOneObject(parameters);
  const inner = new Set(namesIn([others, Object.values(properties ?? {})]));
  try {
    return JSON.stringify(JSON.parse(argumentsText), (place, value) => {
      const members = record(value);
      if (!members) return value;
      const ownName = (name: string) => {
        const known = own.get(name);
        return known && (place === '' || inner.has(known)) ? known : name;
      };
      return Object.fromEntries(
        Object.entries(members).map(([name, member]) => [ownName(name), member]),
      );
    });
  } catch {
    // Not whole. Whoever runs it says so.
    return argumentsText;
  }
}
