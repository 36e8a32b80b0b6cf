import { record, withoutEnd } from '#shared/values';
import { isWholeTreePattern, normalizeFsPath } from './file-globs.ts';
import {
  each,
  firstFault,
  isBoolean,
  isFilled,
  isOneOf,
  isPlainObject,
  optional,
  type Rule,
} from './rules.ts';

export const PLUGIN_FS_MODES = ['read', 'write', 'delete'] as const;
export type PluginFsMode = (typeof PLUGIN_FS_MODES)[number];

/** The files with which a plugin may work without a question to the user. */
export interface PluginFsRule {
  /** The project of the running tool, or a folder that the user has picked for the plugin. */
  root: 'workspace' | 'userSelected';
  /** Globs below the root, as `normalizeFsPath` writes them. */
  scope: readonly string[];
  /**
   * True when the plugin may delete the files that it has written. Only on the rule for deleting.
   */
  own?: true;
}

export type PluginFsPolicy = { [Mode in PluginFsMode]?: PluginFsRule };

/**
 * Permissions from before files had scopes. Each counts as that of its mode, and brings a rule for
 * manifests that have none.
 */
export const LEGACY_FS_PERMISSIONS = {
  'fs.read.workspace': { mode: 'read', rule: { root: 'workspace', scope: ['**/*'] } },
  'fs.write.workspace': { mode: 'write', rule: { root: 'workspace', scope: [] } },
  'fs.delete.workspace': { mode: 'delete', rule: { root: 'workspace', scope: [], own: true } },
} satisfies Record<string, { mode: PluginFsMode; rule: PluginFsRule }>;
export type LegacyFsPermission = keyof typeof LEGACY_FS_PERMISSIONS;

export const isLegacyFsPermission = (name: string): name is LegacyFsPermission =>
  Object.hasOwn(LEGACY_FS_PERMISSIONS, name);

const FS_DENY_DIR_SEGMENTS = /^\.(?:git|ssh|aws|gnupg|kube|docker)$/i;
const FS_DENY_FILE_PATTERNS =
  /^(?:\.env(?:\..*)?|\.npmrc|\.netrc|\.pypirc|\.git-credentials|id_(?:rsa|dsa|ecdsa|ed25519).*|.*\.(?:pem|p12|pfx|keystore))$/i;

/** Windows opens ".npmrc" also as ".npmrc." and as ".npmrc::$DATA". */
const asWindowsReads = (name: string) => withoutEnd(name.replace(/:.*$/s, ''), '. ');
const isDenied = (pattern: RegExp, name: string) =>
  pattern.test(name) || pattern.test(asWindowsReads(name));

/** Credentials and the inner life of a repository, which no plugin gets, whatever it was granted. */
export function isDeniedFsPath(path: string): boolean {
  const names = normalizeFsPath(path).split('/').filter(Boolean);
  return (
    names.some((name) => isDenied(FS_DENY_DIR_SEGMENTS, name)) ||
    isDenied(FS_DENY_FILE_PATTERNS, names.at(-1) ?? '')
  );
}

/** "??/**" would be another way to write nearly everything. */
const coversRoot = (glob: string) => isWholeTreePattern(glob.replaceAll('?', '*'));

function scopePatternError(pattern: unknown, mode: PluginFsMode): string | undefined {
  const entry = `fs.${mode}.scope entry must`;
  return firstFault(pattern, [
    ['', isFilled, `fs.${mode}.scope entries must be non-empty strings`],
    [
      '',
      (glob) => !/^(?:[a-z]:|[\\/])/i.test(String(glob)),
      (glob) => `${entry} be relative to the root: ${glob}`,
    ],
    [
      '',
      (glob) => !normalizeFsPath(glob).split('/').includes('..'),
      (glob) => `${entry} not contain "..": ${glob}`,
    ],
    [
      '',
      (glob) => mode === 'read' || !coversRoot(String(glob)),
      (glob) => `fs.${mode}.scope must not cover the whole root: ${glob}`,
    ],
  ]);
}

/** Each file that the plugin names is held against all globs, by the process that everybody shares. */
const MAX_SCOPE_LENGTH = 8192;
const isShortScope = (globs: unknown) =>
  !Array.isArray(globs) || globs.join('').length <= MAX_SCOPE_LENGTH;

function parseRule(
  raw: unknown,
  mode: PluginFsMode,
): { ok: true; rule: PluginFsRule } | { ok: false; error: string } {
  const field = `fs.${mode}`;
  const ownRule: Rule =
    mode === 'delete'
      ? ['own', optional(isBoolean), `${field}.own must be a boolean`]
      : ['own', (own) => own === undefined, `${field} does not support "own"`];
  const error = firstFault(raw, [
    ['', isPlainObject, `${field} must be an object`],
    [
      'root',
      isOneOf(undefined, 'workspace', 'userSelected'),
      `${field}.root must be "workspace" or "userSelected"`,
    ],
    ['scope', optional(Array.isArray), `${field}.scope must be an array`],
    ['scope', each('', () => [['', (pattern) => scopePatternError(pattern, mode)]])],
    ownRule,
    [
      'scope',
      isShortScope,
      `${field}.scope must not have more than ${MAX_SCOPE_LENGTH} characters in all`,
    ],
  ]);
  if (error !== undefined) return { ok: false, error };
  const { root, scope, own } = record(raw) ?? {};
  const rule: PluginFsRule = {
    root: root === 'userSelected' ? 'userSelected' : 'workspace',
    scope: Array.isArray(scope) ? [...new Set(scope.map(normalizeFsPath))] : [],
    ...(own === true && { own: true }),
  };
  return { ok: true, rule };
}

/** Reads `fs` of a manifest. The error begins with the path below the manifest. */
export function parseFsPolicy(
  raw: unknown,
): { ok: true; policy: PluginFsPolicy } | { ok: false; error: string } {
  const fields = record(raw ?? {});
  if (!fields) return { ok: false, error: 'fs must be an object' };
  const stranger = Object.keys(fields).find((key) => !isOneOf(...PLUGIN_FS_MODES)(key));
  if (stranger !== undefined) {
    return { ok: false, error: `fs.${stranger} is not a recognized mode` };
  }
  const policy: PluginFsPolicy = {};
  for (const mode of PLUGIN_FS_MODES) {
    if (fields[mode] === undefined) continue;
    const parsed = parseRule(fields[mode], mode);
    if (!parsed.ok) return parsed;
    policy[mode] = parsed.rule;
  }
  return { ok: true, policy };
}

export interface PluginFsAccess {
  /** Legacy names are replaced by those of their mode. */
  permissions: string[];
  /** With the rules that legacy permissions bring. */
  policy: PluginFsPolicy;
  /** The legacy names among the permissions. */
  legacy: LegacyFsPermission[];
}

/** The access to files that a manifest, or the user's grant, comes to. */
export function resolveFsAccess(input: { permissions?: unknown; fs?: unknown }): PluginFsAccess {
  const parsed = parseFsPolicy(input.fs);
  const policy = parsed.ok ? parsed.policy : {};
  const names = (Array.isArray(input.permissions) ? input.permissions : []).filter(
    (name): name is string => typeof name === 'string',
  );
  const legacy = names.filter(isLegacyFsPermission);
  for (const name of legacy) {
    const { mode, rule } = LEGACY_FS_PERMISSIONS[name];
    policy[mode] ??= rule;
  }
  const current = names.map((name) =>
    isLegacyFsPermission(name) ? `fs.${LEGACY_FS_PERMISSIONS[name].mode}` : name,
  );
  return { permissions: [...new Set(current)], policy, legacy };
}
