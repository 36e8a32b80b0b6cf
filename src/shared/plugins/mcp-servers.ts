/*
 * Checks the MCP server entries that a plugin brings along and fills in the settings they refer
 * to. `validateMcpServer` builds one list of rules, whose second half depends on the transport,
 * and answers the text of the first broken one or nothing. `resolveMcpRefs` later turns `env` or
 * `headers` into plain texts. It reads `value.setting` without looking at the value's form, so the
 * check has to come first.
 */
import { record } from '#shared/values';
import { relativePathError } from './relative-path.ts';
import {
  type Check,
  firstFault,
  isAbsent,
  isFilled,
  isOneOf,
  isPlainObject,
  isStringList,
  matches,
  optional,
  type Rule,
  shown,
} from './rules.ts';

/** A text as it is, or the value of one of the plugin's settings. */
export type McpValue = string | { setting: string };

interface McpServerBase {
  id: string;
  /** Not checked; the id stands in when it is no text. */
  label?: unknown;
}

/** An MCP server that a plugin brings along. */
export type PluginMcpServer =
  | (McpServerBase & {
      transport: 'stdio';
      /** The name of a program, or a path within the plugin's folder. */
      command: string;
      args?: string[];
      env?: Record<string, McpValue>;
    })
  | (McpServerBase & { transport: 'http'; url: string; headers?: Record<string, McpValue> });

const MCP_SERVER_ID = /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/;
const MCP_ENV_KEY = /^[A-Za-z_][A-Za-z0-9_]*$/;
const MCP_HEADER_KEY = /^[A-Za-z0-9][A-Za-z0-9-]*$/;
/**
 * Takes "npx" and "g++", but not "a b" or "-v".
 */
const BARE_COMMAND = /^[A-Za-z0-9][A-Za-z0-9._+-]*$/;

const isMcpValue = (value: unknown) => {
  const setting = record(value)?.setting;
  return typeof value === 'string' || (typeof setting === 'string' && setting !== '');
};

/**
 * The rules are built before the first one runs, so `values` may still be of any kind; `?? {}`
 * then yields no entries and leaves the object rule to report it.
 */
const checkRefRecord =
  (names: RegExp, field: string): Check =>
  (values) =>
    firstFault(values, [
      ['', optional(isPlainObject), `${field} must be an object`],
      ...Object.entries(record(values) ?? {}).flatMap(([name, value]): Rule[] => [
        ['', () => names.test(name), `${field} key "${name}" is not allowed`],
        ['', () => isMcpValue(value), `${field}.${name} must be a string or { setting: "<key>" }`],
      ]),
    ]);

/**
 * The order counts: a blank command fails as missing before its path is judged, and only one
 * without a slash or backslash must look like a bare name.
 */
const stdioRules = (server: string): Rule[] => [
  ['url', isAbsent, `${server} must not set url or headers`],
  ['headers', isAbsent, `${server} must not set url or headers`],
  ['command', isFilled, `${server} requires command`],
  ['command', (command) => relativePathError(String(command).trim(), `${server} command`)],
  [
    'command',
    (command) => /[\\/]/.test(String(command)) || BARE_COMMAND.test(String(command).trim()),
    (command) => `${server} command "${String(command).trim()}" is not a valid executable name`,
  ],
  ['args', optional(isStringList), `${server} args must be an array of strings`],
  ['env', checkRefRecord(MCP_ENV_KEY, `${server} env`)],
];

/**
 * `new URL` throws on a text it can't parse, so the rule with `canParse` must stay ahead of the
 * protocol rule.
 */
const httpRules = (server: string): Rule[] => [
  ...['command', 'args', 'env'].map(
    (name): Rule => [name, isAbsent, `${server} must not set command, args or env`],
  ),
  ['url', isFilled, `${server} requires url`],
  ['url', (url) => URL.canParse(String(url)), `${server} url is not a valid absolute url`],
  [
    'url',
    (url) => /^https?:$/.test(new URL(String(url)).protocol),
    `${server} url must use http or https`,
  ],
  ['headers', checkRefRecord(MCP_HEADER_KEY, `${server} headers`)],
];

export function validateMcpServer(raw: unknown): string | undefined {
  const fields = record(raw);
  const server = `mcp server "${shown(fields?.id)}"`;
  // An unknown transport gets the stdio rules too, but the transport rule stands before them and
  // fails first.
  return firstFault(raw, [
    ['', isPlainObject, 'mcp server entry must be an object'],
    ['id', matches(MCP_SERVER_ID), 'mcp server id must match [a-zA-Z][a-zA-Z0-9_-]{0,63}'],
    ['transport', isOneOf('stdio', 'http'), `${server} transport must be "stdio" or "http"`],
    ...(fields?.transport === 'http' ? httpRules(server) : stdioRules(server)),
  ]);
}

/** The texts of `env` or `headers`, once the values of the plugin's settings are known. */
export function resolveMcpRefs(
  values: Record<string, McpValue> | undefined,
  settings: Readonly<Record<string, unknown>>,
): { ok: true; values: Record<string, string> } | { ok: false; error: string } {
  // Kept as pairs: `Object.fromEntries` makes even `__proto__`, which `MCP_ENV_KEY` admits, an
  // ordinary key.
  const resolved: [string, string][] = [];
  for (const [name, value] of Object.entries(values ?? {})) {
    if (typeof value === 'string') {
      resolved.push([name, value]);
      continue;
    }
    const key = value.setting;
    // Without `hasOwn`, the key "toString" would find the inherited method and pass as its source
    // text.
    const setting = Object.hasOwn(settings, key) ? settings[key] : undefined;
    // 0 and false count as configured and become "0" and "false".
    if (setting === undefined || setting === null || setting === '') {
      return { ok: false, error: `setting "${key}" is not configured` };
    }
    if (typeof setting === 'object') {
      return { ok: false, error: `setting "${key}" must be a scalar` };
    }
    resolved.push([name, String(setting)]);
  }
  return { ok: true, values: Object.fromEntries(resolved) };
}
