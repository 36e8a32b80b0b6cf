import { record } from '#shared/values';
import { contributionFacts, contributionKinds } from './contribution-kinds.ts';
import { PLUGIN_FS_MODES, parseFsPolicy, resolveFsAccess } from './file-policy.ts';
import { localizedStringError } from './localized-text.ts';
import type { PluginManifest } from './manifest.ts';
import { parseNetDomains } from './network-policy.ts';
import { relativePathError } from './relative-path.ts';
import {
  type Check,
  firstFault,
  isBoolean,
  isFilled,
  isOneOf,
  isPlainObject,
  isString,
  isStringList,
  optional,
  type Rule,
} from './rules.ts';
import { validateContributions } from './validate-contributions.ts';

const isText = (value: unknown) => isString(value) && value !== '';

const identity: Rule[] = [
  ['', (raw) => typeof raw === 'object' && raw !== null, 'manifest must be an object'],
  ['id', isText, 'manifest.id is required'],
  // The plugin's data lies in a folder of this name.
  ['id', (id) => !/^\.+$/.test(String(id)), 'manifest.id must not consist of dots'],
  ['name', isText, 'manifest.name is required'],
  ['version', isText, 'manifest.version is required'],
  ['main', isText, 'manifest.main is required'],
  ['main', (path) => relativePathError(String(path), 'manifest.main')],
  ['schemaVersion', (version) => typeof version === 'number', 'manifest.schemaVersion is required'],
  ['enabledByDefault', optional(isBoolean), 'manifest.enabledByDefault must be a boolean'],
];

const manifestAuthorError: Check = (author) =>
  firstFault(author, [
    ['', (it) => !isString(it) || isFilled(it), 'manifest.author must not be empty'],
    [
      '',
      (it) => it === undefined || isString(it) || isPlainObject(it),
      'manifest.author must be a string or { name, email?, url? }',
    ],
    [
      '',
      (it) => !isPlainObject(it) || isFilled(record(it)?.name),
      'manifest.author.name is required',
    ],
    ['email', optional(isString), 'manifest.author.email must be a string'],
    ['url', optional(isString), 'manifest.author.url must be a string'],
  ]);

const manifestI18nError: Check = (i18n) =>
  firstFault(i18n, [
    [
      '',
      optional(isPlainObject),
      'manifest.i18n must be an object of locale → { name?, description?, safetyNotes? }',
    ],
    ...Object.entries(record(i18n) ?? {}).flatMap(([locale, texts]): Rule[] => [
      ['', () => isPlainObject(texts), `manifest.i18n.${locale} must be an object`],
      ...['name', 'description', 'safetyNotes'].map(
        (field): Rule => [
          '',
          () => optional(isString)(record(texts)?.[field]),
          `manifest.i18n.${locale}.${field} must be a string`,
        ],
      ),
    ]),
  ]);

const panel: Rule[] = [
  ['ui', optional(isPlainObject), 'manifest.ui must be an object'],
  ['ui.title', (title) => localizedStringError(title, 'manifest.ui.title')],
  ['ui.panel', optional(isFilled), 'manifest.ui.panel must be a non-empty string'],
  ['ui.panel', (path) => relativePathError(String(path), 'manifest.ui.panel')],
  [
    'ui.shape',
    isOneOf(undefined, 'panel', 'widget'),
    'manifest.ui.shape must be "panel" or "widget"',
  ],
  ['ui.alwaysOnTop', optional(isBoolean), 'manifest.ui.alwaysOnTop must be a boolean'],
  ['ui.resizable', optional(isBoolean), 'manifest.ui.resizable must be a boolean'],
];

const isThere = (value: unknown) =>
  Array.isArray(value) ? value.length > 0 : value !== undefined && value !== null;

const contributions = (permissions: unknown): Rule[] => [
  ['permissions', optional(isStringList), 'manifest.permissions must be an array of strings'],
  ['contributes', validateContributions],
  ...contributionKinds.flatMap((kind): Rule[] => {
    const { permission, isDemanded } = contributionFacts(kind);
    const isAskedFor = Array.isArray(permissions) && permissions.includes(permission);
    if (!isDemanded || isAskedFor) return [];
    const sentence = `contributes.${kind} requires the ${permission} permission`;
    return [[`contributes.${kind}`, (value) => !isThere(value), sentence]];
  }),
];

const errorOf = (parsed: { ok: true } | { ok: false; error: string }) =>
  parsed.ok ? undefined : `manifest.${parsed.error}`;

const reach = (manifest: { permissions?: unknown }): Rule[] => [
  ['net', optional(isPlainObject), 'manifest.net must be an object'],
  ['net.domains', (domains) => errorOf(parseNetDomains(domains))],
  ['fs', (policy) => errorOf(parseFsPolicy(policy))],
  ...PLUGIN_FS_MODES.map(
    (mode): Rule => [
      `fs.${mode}`,
      (rule) => rule === undefined || resolveFsAccess(manifest).permissions.includes(`fs.${mode}`),
      `manifest.fs.${mode} needs the fs.${mode} permission`,
    ],
  ),
];

/** Checks the content of a "manifest.json", and answers the very same object, or its first fault. */
export function validateManifest(
  raw: unknown,
): { ok: true; manifest: PluginManifest } | { ok: false; error: string } {
  const { permissions } = record(raw) ?? {};
  const error = firstFault(raw, [
    ...identity,
    ['author', manifestAuthorError],
    ['homepage', optional(isFilled), 'manifest.homepage must be a non-empty string'],
    ['repository', optional(isFilled), 'manifest.repository must be a non-empty string'],
    ['i18n', manifestI18nError],
    ...panel,
    ...contributions(permissions),
    ...reach({ permissions }),
  ]);
  return error === undefined ? { ok: true, manifest: raw as PluginManifest } : { ok: false, error };
}
