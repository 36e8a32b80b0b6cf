/*
 * Turns pasted JSON into server records. `parseMcpImport` finds the entries, gives each an id and
 * passes it through `readPasted`, which adds import rules to the more lenient `readForeignServer`.
 * Both return either a record or a reason code, and a string result therefore means that the entry
 * is skipped. Only a text without a usable object or entry throws.
 */
import { parsePastedServers } from '#shared/catalogues';
import { CodedError, messageOf } from '#shared/errors';
import type { McpServerRecord } from '#shared/host';
import { type JsonRecord, record, trimmed } from '#shared/values';

const MAX_ENTRIES = 32;

/** Why an entry can't be taken over. */
const REASONS = {
  noAddress: 'an http server requires url',
  noCommand: 'a stdio server requires command',
  disabled: 'marked disabled',
  limit: `over the ${MAX_ENTRIES} server import limit`,
};
type Reason = keyof typeof REASONS;

/** Servers that were defined for another tool, and those that can't be taken over. */
export interface McpImportResult {
  servers: McpServerRecord[];
  skipped: { id: string; code: Reason; reason: string }[];
}

/**
 * Numbers and booleans become strings, 42 giving "42"; null, lists and objects are dropped.
 */
const stringMap = (value: unknown) =>
  Object.fromEntries(
    Object.entries(record(value) ?? {}).flatMap(([name, entry]) =>
      ['string', 'number', 'boolean'].includes(typeof entry) ? [[name, String(entry)]] : [],
    ),
  );

const stringList = (value: unknown): string[] =>
  (Array.isArray(value) ? value : []).filter((item) => typeof item === 'string');

/** An id that can begin the names of tools. `index` counts the servers from 0. */
export function mcpImportId(key: string, index: number): string {
  // "My files!" becomes "My-files-". Leading hyphens go before the cut to 64 characters, and what
  // still doesn't start with a letter is replaced: "2nd" at index 1 becomes `server-2`.
  const plain = key.trim().replace(/[^A-Za-z0-9_-]/g, '-');
  const id = plain.replace(/^-+/, '').slice(0, 64);
  return /^[A-Za-z]/.test(id) ? id : `server-${index + 1}`;
}

/** A server as the other tool has written it, or why it can't be one. */
export function readForeignServer(id: string, entry: JsonRecord): McpServerRecord | Reason {
  const description = trimmed(entry.description);
  const common = { id, label: trimmed(entry.label) || id, ...(description && { description }) };
  const url = trimmed(entry.url);
  const command = trimmed(entry.command);
  // The first of the two that is a string counts, so a `type` hides a differing `transport`.
  const kind = [entry.type, entry.transport].find((value) => typeof value === 'string') ?? '';
  // An address is enough to make an http server, even beside a command. Without one, a kind such
  // as "SSE" still leads here and gives `noAddress`.
  if (url || /http|sse/i.test(kind)) {
    if (!url) return 'noAddress';
    const headers = record(entry.headers) && stringMap(entry.headers);
    return { ...common, transport: 'http', url, ...(headers && { headers }) };
  }
  if (!command) return 'noCommand';
  const { args, env } = entry;
  return {
    ...common,
    transport: 'stdio',
    command,
    args: stringList(args),
    env: stringMap(env),
  };
}

function readPasted(id: string, entry: JsonRecord): McpServerRecord | Reason {
  if (entry.disabled === true) return 'disabled';
  const read = readForeignServer(id, entry);
  if (typeof read === 'string' || read.transport !== 'http') return read;
  // `URL.canParse` also accepts other schemes, such as ftp, hence the separate test for http and
  // https.
  return /^https?:/i.test(read.url) && URL.canParse(read.url) ? read : 'noAddress';
}

const isServerLike = (value: JsonRecord) =>
  [value.command, value.url, value.transport].some((member) => typeof member === 'string');

const unreadable = (message: string) => new CodedError('INVALID_ARGUMENT', message);

function parse(text: string): JsonRecord {
  let parsed: unknown;
  try {
    parsed = parsePastedServers(text);
  } catch (error) {
    throw unreadable(`not valid JSON: ${messageOf(error)}`);
  }
  const root = record(parsed);
  if (!root) throw unreadable('expected a JSON object');
  return root;
}

/** Reads servers under "mcpServers" or "servers", or without such a member, or a single one. */
export function parseMcpImport(text: string): McpImportResult {
  const root = parse(text);
  const container = record(root.mcpServers) ?? record(root.servers);
  const single = { [typeof root.id === 'string' ? root.id : 'server']: root };
  // Without a container, a string `command`, `url` or `transport` at the top marks the root as one
  // server; otherwise its members are taken as the servers.
  const listed = container ?? (isServerLike(root) ? single : root);
  // Values that are no objects vanish here, without an entry in `skipped`, and don't count towards
  // the index or the limit.
  const entries = Object.entries(listed).flatMap(([key, value]) => {
    const entry = record(value);
    return entry ? [{ key, entry }] : [];
  });
  if (entries.length === 0) throw unreadable('no MCP servers found');

  const result: McpImportResult = { servers: [], skipped: [] };
  for (const [index, { key, entry }] of entries.entries()) {
    // The limit counts entries, not accepted servers, so disabled ones use up places too.
    if (index >= MAX_ENTRIES) {
      result.skipped.push({ id: key, code: 'limit', reason: REASONS.limit });
      continue;
    }
    const id = mcpImportId(key, index);
    const read = readPasted(id, entry);
    if (typeof read === 'string') result.skipped.push({ id, code: read, reason: REASONS[read] });
    else result.servers.push(read);
  }
  return result;
}
