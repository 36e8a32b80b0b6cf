import type { McpCatalogEntry } from './server-entry.ts';

const ENV_PLACEHOLDER = /\$\{([A-Z_][A-Z0-9_]*)\}/g;
const HEADER_PLACEHOLDER = /\$?\{([A-Za-z_][A-Za-z0-9_]*)\}/g;

/** How a server is run or reached. */
export type ServerTarget =
  | { transport: 'stdio'; command: string; args: string[]; env: Record<string, string> }
  | { transport: 'http'; url: string; headers: Record<string, string> };

type ValueFor = (input: string) => string;

const own = <Value>(values: Readonly<Record<string, Value>> | undefined, key: string) =>
  values && Object.hasOwn(values, key) ? values[key] : undefined;

const withoutEmpty = (texts: [string, string][]) =>
  Object.fromEntries(texts.filter(([, text]) => text !== ''));

/**
 * An entry's templates with the values of its inputs. Values are texts: a placeholder in one stays as
 * it is. A variable or header that comes out empty is left out.
 */
export function fillTemplates(entry: McpCatalogEntry, valueFor: ValueFor): ServerTarget {
  const fill = (text: string) => text.replace(ENV_PLACEHOLDER, (_, name) => valueFor(name));
  if (entry.transport === 'stdio') {
    const { transport, command, args = [], env = {} } = entry;
    const variables = Object.entries(env).map(([name, text]): [string, string] => [
      name,
      fill(text),
    ]);
    return {
      transport,
      command: fill(command),
      args: args.map(fill),
      env: withoutEmpty(variables),
    };
  }

  const { transport, url, headers = {}, headerBindings, requiredEnv = [] } = entry;
  const fillHeader = ([header, text]: [string, string]): [string, string] => {
    const filled = text.replace(HEADER_PLACEHOLDER, (token: string, name: string) => {
      if (headerBindings) {
        const binding = own(own(headerBindings, header), token);
        if (!binding) return token;
        return 'value' in binding ? binding.value : valueFor(binding.input);
      }
      const isInput = token.startsWith('$') || requiredEnv.some((input) => input.name === name);
      return isInput ? valueFor(name) : token;
    });
    return [header, filled];
  };
  return {
    transport,
    url: fill(url),
    headers: withoutEmpty(Object.entries(headers).map(fillHeader)),
  };
}

/** The names of all values that an entry's templates use, sorted. */
export function collectCatalogPlaceholders(entry: McpCatalogEntry): string[] {
  const names = new Set<string>();
  fillTemplates(entry, (name) => {
    names.add(name);
    return '';
  });
  return [...names].sort();
}
