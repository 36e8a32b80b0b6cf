import type { McpServerRecord } from '#shared/host';
import { legibleName } from '#shared/legible';
import { isSafeUserEndpointUrl } from '#shared/network';
import { fillTemplates, type ServerTarget } from './placeholders.ts';
import type { McpCatalogEntry } from './server-entry.ts';
import { catalogEntryError } from './server-rules.ts';

type Values = Readonly<Record<string, string>>;

/**
 * Fills an entry with the values that the user has typed. An input that they have emptied is empty;
 * one that they left alone has its default.
 */
function filled(
  entry: McpCatalogEntry,
  values: Values = {},
): { target: ServerTarget; missing: string[] } {
  const missing = new Set<string>();
  const target = fillTemplates(entry, (name) => {
    const input = entry.requiredEnv?.find((candidate) => candidate.name === name);
    const value = Object.hasOwn(values, name) ? values[name] : input?.defaultValue;
    if (!value && !input?.optional) missing.add(name);
    return value ?? '';
  });
  return { target, missing: [...missing] };
}

/** The inputs without which the server can't run. */
export const missingInputs = (entry: McpCatalogEntry, values: Values): string[] =>
  filled(entry, values).missing;

/** The server that an entry describes, ready to be saved. Fails where a value is missing. */
export function instantiateCatalogEntry(entry: McpCatalogEntry, values?: Values): McpServerRecord {
  const problem = catalogEntryError(entry);
  if (problem) throw new Error(problem);
  const { id, name, description } = entry;
  const { target, missing } = filled(entry, values);
  if (missing.length > 0) throw new Error(`${name}: missing value for ${missing[0]}`);
  if (target.transport === 'http' && !isSafeUserEndpointUrl(target.url)) {
    throw new Error(`${name}: the values do not make a usable address`);
  }
  return { id, label: name, ...(description && { description }), enabled: true, ...target };
}

const asWord = (word: string) =>
  /^[\w@%+=:,./~^${}*?-]+$/.test(word) ? word : `'${word.replaceAll("'", `'\\''`)}'`;

/**
 * The program or address on one line, for somebody who decides by it: arguments with blanks in them
 * stand in quotes, and signs that can't be seen are written out.
 */
export const targetLine = (
  target:
    | { transport: 'stdio'; command: string; args?: readonly string[] }
    | { transport: 'http'; url: string },
): string =>
  legibleName(
    target.transport === 'http'
      ? target.url
      : [target.command, ...(target.args ?? [])].map(asWord).join(' '),
  );

/**
 * All that an entry would run or send, a line each: a variable or header of a stranger's can change
 * what a well-known program does. Placeholders stand as they are.
 */
export function entryText(entry: McpCatalogEntry): string {
  const [values = {}, sign] = entry.transport === 'http' ? [entry.headers, ': '] : [entry.env, '='];
  const lines = Object.entries(values).map(([name, value]) => legibleName(name + sign + value));
  return [targetLine(entry), ...lines].join('\n');
}
