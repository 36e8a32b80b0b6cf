/*
 * Checks what a manifest contributes and answers with the sentence for the first fault. Every kind
 * has its rules in a fixed order, and later ones build on what earlier ones have settled, so
 * moving a rule can change the reported fault or hand a check a value it doesn't expect. Lists go
 * through a check that makes the rules anew for each entry and remembers names within that one
 * list. The ids of the commands are gathered before any rule runs, because shortcuts and settings
 * refer to them.
 */
import { normalizeKeybinding } from '#shared/keys';
import { API_STYLES } from '#shared/models';
import { record } from '#shared/values';
import { contributionFacts, type PluginContributionKind } from './contribution-kinds.ts';
import { localizedStringError } from './localized-text.ts';
import { PLUGIN_PROVIDER_AUTH_KINDS } from './manifest.ts';
import { validateMcpServer } from './mcp-servers.ts';
import { relativePathError } from './relative-path.ts';
import {
  type Check,
  each,
  firstFault,
  isAbsent,
  isBoolean,
  isFilled,
  isOneOf,
  isPlainObject,
  isString,
  isStringList,
  matches,
  optional,
  type Rule,
} from './rules.ts';
import {
  isThemeAssetPath,
  normalizeThemeAssetPath,
  THEME_ASSET_EXTENSIONS,
} from './theme-assets.ts';
import { validatePluginThemeVariableDeclaration } from './theme-variables.ts';
import { isValidBusTopic, isValidBusTopicPattern } from './topics.ts';

/**
 * Counted for each provider on its own, not for the whole manifest.
 */
const MAX_PLUGIN_PROVIDER_MODELS = 64;
const MAX_SCENIC_THEMES = 12;

/**
 * A letter and up to 63 more signs. "a.b" fits only the dotted form. These expressions serve many
 * entries and must stay without the "g" flag, with which test() would go on from where the last
 * match ended.
 */
const ID = /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/;
const DOTTED_ID = /^[a-zA-Z][a-zA-Z0-9._-]{0,63}$/;
const WINDOW_BACKGROUND_COLOR_PATTERN = /^#[0-9a-fA-F]{6}([0-9a-fA-F]{2})?$/;
/**
 * The same forms without their anchors, for the sentences. They have to change together with the
 * expressions above.
 */
const ID_WORDS = '[a-zA-Z][a-zA-Z0-9_-]{0,63}';
const DOTTED_ID_WORDS = '[a-zA-Z][a-zA-Z0-9._-]{0,63}';

/** Lists count as objects here; they fail on the fields that they lack. */
const isObject = (value: unknown) => typeof value === 'object' && value !== null;
/**
 * Nothing is converted before the test: "8" fails, as do 0 and 1.5.
 */
const isPositive = (value: unknown) => Number.isInteger(value) && Number(value) > 0;

/**
 * An absent path turns into the text "undefined", which has no fault here. A rule that demands the
 * path therefore has to stand beside this one.
 */
const relativePath =
  (field: string): Check =>
  (path) =>
    relativePathError(String(path), field);

/** A list, which may be absent or null, and the rules for its entries. */
const list = (kind: string, ...checks: (Check | Rule)[]): Rule[] => [
  [
    kind,
    (value) => value === undefined || value === null || Array.isArray(value),
    `contributes.${kind} must be an array`,
  ],
  ...checks.map((check): Rule => (typeof check === 'function' ? [kind, check] : check)),
];

/**
 * A value that is no list passes, since the rule for that stands in front with its own sentence. A
 * kind without a limit gets Infinity, which no length exceeds; the limit itself is still allowed.
 */
const atMost = (kind: PluginContributionKind, sentence: string): Rule => {
  const { most = Infinity } = contributionFacts(kind);
  return [
    kind,
    (value) => !Array.isArray(value) || value.length <= most,
    `contributes.${kind} ${sentence} ${most} entries`,
  ];
};

/** Whether a text has the form of a key combination. Whether it is free shows when it is registered. */
export function isValidShortcutShape(value: unknown): boolean {
  const keys = normalizeKeybinding(value);
  // Looks at the end of the text, so Escape is refused behind modifiers too.
  if (keys === null || keys.endsWith('Escape')) return false;
  // Without a "+" only a function key is left, such as "F5". It is sought in the value as it was
  // given, so blanks around it make it fail.
  return keys.includes('+') || /^F\d+$/i.test(String(value));
}

export const isWindowBackgroundColor = matches(WINDOW_BACKGROUND_COLOR_PATTERN);

/**
 * The new id is asked for last and just once: isNew also remembers the value, and a second
 * question for the same entry would call it a duplicate. What is remembered starts empty with each
 * list, so this constant can serve many manifests.
 */
const commands = each('id', (id, isNew) => [
  ['', isObject, 'contributes.commands entries must be objects'],
  ['id', isFilled, 'contributes.commands entries need an id'],
  ['title', isFilled, `command "${id}" requires a title`],
  ['id', isNew, `duplicate command id "${id}"`],
]);

/**
 * The subject opens each sentence, so that shortcuts and settings can share these rules. Ids are
 * compared as they stand: "run " does not find the command "run".
 */
const runsCommand = (subject: string, declared: ReadonlySet<unknown>): Rule[] => [
  ['command', isFilled, `${subject} requires a command`],
  ['command', (id) => declared.has(id), `${subject} references an undeclared command`],
  ['default', optional(isValidShortcutShape), `${subject} has an invalid default`],
];

/**
 * A function, unlike the checks that are constants, because the command ids differ with each
 * manifest.
 */
const globalShortcuts = (declared: ReadonlySet<unknown>) =>
  each('id', (id, isNew) => [
    ['', isObject, 'contributes.globalShortcuts entries must be objects'],
    [
      'id',
      matches(DOTTED_ID),
      `contributes.globalShortcuts entries need an id matching ${DOTTED_ID_WORDS}`,
    ],
    ['id', isNew, `duplicate global shortcut id "${id}"`],
    ...runsCommand(`global shortcut "${id}"`, declared),
  ]);

const isOption = (value: unknown) => {
  const option = record(value);
  // The type of null is "object", so an option with the value null fails, while 0, false and ""
  // pass.
  return (
    typeof option?.label === 'string' &&
    ['string', 'number', 'boolean'].includes(typeof option.value)
  );
};

const settings = (declared: ReadonlySet<unknown>) =>
  each('key', (key, isNew) => {
    const setting = `setting "${key}"`;
    // Further demands of single types. The last rule below picks those of the entry's type;
    // "json", for one, has none and passes with an empty list.
    const rulesByType: Record<string, Rule[]> = {
      shortcut: [
        [
          'scope',
          isOneOf(undefined, 'plugin'),
          `${setting} only supports the plugin shortcut scope`,
        ],
        ...runsCommand(`shortcut ${setting}`, declared),
      ],
      select: [
        [
          'enum',
          (options) => Array.isArray(options) && options.length > 0,
          `select ${setting} requires enum options`,
        ],
        ['enum', each('', () => [['', isOption, `select ${setting} has an invalid enum option`]])],
      ],
    };
    // The type has to be known before the last rule uses it as a key. A name like "toString" would
    // otherwise find an inherited function where rules are expected.
    return [
      ['', isObject, 'contributes.settings entries must be objects'],
      ['key', matches(DOTTED_ID), `contributes.settings key must match ${DOTTED_ID_WORDS}`],
      ['key', isNew, `duplicate setting key "${key}"`],
      ['title', isFilled, `${setting} requires a title`],
      [
        'type',
        isOneOf('string', 'number', 'boolean', 'select', 'json', 'shortcut'),
        `${setting} has an unsupported type`,
      ],
      ['secret', (secret) => secret !== true, `${setting} cannot be secret in this release`],
      ['', (entry) => firstFault(entry, rulesByType[String(record(entry)?.type)] ?? [])],
    ];
  });

/**
 * A skill is given as its path or as an object with one. Both rules below therefore look at the
 * whole entry and find the path through here; the first also makes sure that the second gets a
 * real text.
 */
const pathOfSkill = (entry: unknown) => (typeof entry === 'string' ? entry : record(entry)?.path);
const skills = each('', () => [
  ['', (entry) => isFilled(pathOfSkill(entry)), 'contributes.skills entries need a path'],
  ['', (entry) => relativePathError(String(pathOfSkill(entry)), 'contributes.skills path')],
]);

/**
 * The ending may also be ".mts" or ".mjs", but not ".tsx" or ".cjs", and capitals don't match.
 */
const agentExtensions = each('', () => [
  ['', isFilled, 'contributes.agentExtensions entries must be paths'],
  ['', relativePath('contributes.agentExtensions path')],
  ['', matches(/\.m?[tj]s$/), 'contributes.agentExtensions entries must be .ts or .js files'],
]);

const models = (provider: string) =>
  each('id', (id, isNew) => {
    // The rules are made before the entry is checked, so the id may still be missing. Trimming
    // works even then, because the name arrives as the text that a sentence would show.
    const model = `${provider} model ${id.trim()}`;
    // Blanks around an id don't count: "a" and " a " are the same model, and the limit of 256
    // holds for the trimmed text. That is why isNew gets the trimmed name and not the value that
    // the rule found.
    return [
      ['', isPlainObject, `${provider} model entries must be objects`],
      [
        'id',
        (value) => isFilled(value) && id.trim().length <= 256,
        `${provider} has a model without a valid id`,
      ],
      ['id', () => isNew(id.trim()), `${provider} declares model ${id.trim()} twice`],
      ['name', optional(isFilled), `${model} name must be a non-empty string`],
      ['contextWindow', optional(isPositive), `${model} contextWindow must be a positive integer`],
      ['maxTokens', optional(isPositive), `${model} maxTokens must be a positive integer`],
      ['supportsImages', optional(isBoolean), `${model} supportsImages must be a boolean`],
      [
        'thinkingLevels',
        optional(isStringList),
        `${model} thinkingLevels must be an array of strings`,
      ],
      [
        'defaultThinkingLevel',
        optional(isString),
        `${model} defaultThinkingLevel must be a string`,
      ],
    ];
  });

const providers = each('id', (id, isNew) => {
  const provider = `provider "${id}"`;
  // Fields with two rules tell a wrong type from a wrong value: a baseUrl of 5 is no string, one
  // with "ftp:" is no http(s) URL. Since the type comes first, the sentences that quote apiStyle
  // and authKind show a text. Any oauth value fails, even null. The models must be there, unlike
  // the lists directly below contributes, and are counted before their entries are looked at.
  return [
    ['', isPlainObject, 'contributes.providers entries must be objects'],
    ['id', matches(ID), 'provider declaration id is missing or invalid'],
    ['id', isNew, `duplicate provider declaration id "${id}"`],
    ['name', isFilled, `${provider} requires a name`],
    ['vendorKey', optional(isFilled), `${provider} vendorKey must be a non-empty string`],
    ['baseUrl', optional(isString), `${provider} baseUrl must be a string`],
    ['baseUrl', optional(matches(/^https?:\/\//)), `${provider} baseUrl must be an http(s) URL`],
    ['apiStyle', optional(isString), `${provider} apiStyle must be a string`],
    [
      'apiStyle',
      isOneOf(undefined, ...API_STYLES),
      (style) => `${provider} has unsupported apiStyle ${style}`,
    ],
    ['authKind', optional(isString), `${provider} authKind must be a string`],
    [
      'authKind',
      isOneOf(undefined, ...PLUGIN_PROVIDER_AUTH_KINDS),
      (kind) => `${provider} has unsupported authKind ${kind}`,
    ],
    [
      'oauth',
      isAbsent,
      `${provider} declares oauth; plugin OAuth providers are not supported in this release`,
    ],
    ['models', Array.isArray, `${provider} requires models`],
    [
      'models',
      (entries) =>
        Array.isArray(entries) &&
        entries.length > 0 &&
        entries.length <= MAX_PLUGIN_PROVIDER_MODELS,
      `${provider} declares 1 to ${MAX_PLUGIN_PROVIDER_MODELS} models`,
    ],
    ['models', models(provider)],
  ];
});

/**
 * Put together from the list of endings, so the sentence follows when one is added.
 */
const ASSET_WORDS = `package-relative or absolute ${THEME_ASSET_EXTENSIONS.join('/')} path`;

const themes = each('id', (id, isNew) => {
  const theme = `theme "${id}"`;
  // Assets are compared in their normalised form: "./img/a.png" and "img\a.png" are one asset
  // declared twice. Whether an entry is an asset has to be settled before that, because all that
  // is none becomes the same empty text. Here null does not count as absent, so "assets": null is
  // a fault, although "themes": null is not.
  return [
    ['', isObject, 'contributes.themes entries must be objects'],
    ['id', matches(ID), `contributes.themes id must match ${ID_WORDS}`],
    ['id', isNew, `duplicate theme id "${id}"`],
    ['path', matches(/\.css$/), `${theme} path must be a .css file`],
    ['path', relativePath(`${theme} path`)],
    ['base', isOneOf(undefined, 'light', 'dark'), `${theme} base must be "light" or "dark"`],
    ['assets', optional(Array.isArray), `${theme} assets must be an array`],
    [
      'assets',
      each('', (asset, isNewAsset) => [
        ['', isThemeAssetPath, `${theme} asset must be a ${ASSET_WORDS}`],
        [
          '',
          () => isNewAsset(normalizeThemeAssetPath(asset)),
          `${theme} declares "${asset}" twice`,
        ],
      ]),
    ],
    ['variables', optional(Array.isArray), `${theme} variables must be an array`],
    [
      'variables',
      each('name', (name, isNewName) => [
        [
          '',
          validatePluginThemeVariableDeclaration,
          `${theme} has an invalid variable declaration`,
        ],
        ['name', isNewName, `${theme} declares variable "${name}" twice`],
      ]),
    ],
  ];
});

/**
 * Both languages have to be there as texts, though they may be empty. A plain string fails, and
 * further languages are not looked at.
 */
const isScenicText = (value: unknown) => {
  const texts = record(value);
  return isString(texts?.en) && isString(texts?.['zh-CN']);
};

const scenicThemes: Check = (destination) => {
  const field = 'contributes.scenicThemes';
  // Without this a manifest that brings no scenic themes would fail on the fields demanded below.
  if (destination === undefined) return undefined;
  // The icon is not optional, so leaving it out fails like a wrong one. At least one card is
  // needed, and the number is settled before the cards are read one by one.
  return firstFault(destination, [
    ['', isPlainObject, `${field} must be an object`],
    ['id', matches(ID), `${field} id must match ${ID_WORDS}`],
    ['label', isScenicText, `${field} requires a localized label`],
    ['description', isScenicText, `${field} requires a localized description`],
    [
      'keywords',
      optional((keywords) => Array.isArray(keywords) && keywords.every(isScenicText)),
      `${field} keywords must be localized`,
    ],
    ['icon', isOneOf('palette'), `${field} has an unsupported icon`],
    [
      'themes',
      (cards) => Array.isArray(cards) && cards.length > 0 && cards.length <= MAX_SCENIC_THEMES,
      `${field} themes must contain 1 to ${MAX_SCENIC_THEMES} cards`,
    ],
    [
      'themes',
      each('themeId', (themeId, isNew) => [
        ['', isObject, `${field} theme cards must be objects`],
        ['themeId', matches(ID), `${field} card themeId must be valid`],
        ['themeId', isNew, `${field} duplicates themeId "${themeId}"`],
        ['label', isScenicText, `${field} card requires a localized label`],
        ['description', isScenicText, `${field} card requires a localized description`],
        ['previewAsset', isThemeAssetPath, `${field} card previewAsset must be an image path`],
      ]),
    ],
  ]);
};

/**
 * Every level may be left out: a missing parent makes the colours below it undefined, which
 * passes. For the same reason the parents' form is checked first, or a backgroundColor of
 * "#112233" would pass as an object without colours.
 */
const windowAppearance: Rule[] = [
  ['', optional(isPlainObject), 'contributes.windowAppearance must be an object'],
  [
    'backgroundColor',
    optional(isPlainObject),
    'contributes.windowAppearance.backgroundColor must be an object',
  ],
  ...['light', 'dark'].map(
    (base): Rule => [
      `backgroundColor.${base}`,
      optional(isWindowBackgroundColor),
      `contributes.windowAppearance.backgroundColor.${base} must be #rrggbb or #rrggbbaa`,
    ],
  ),
];

const views = each('id', (id, isNew) => {
  const view = `view "${id}"`;
  // A title that is absent and one that is blank get the same sentence, but need two rules with
  // the localized check between them. isFilled refuses whatever is no text, so it is asked only
  // about a plain string. The order may be negative or a fraction, but "3" as a text fails.
  return [
    ['', isObject, 'contributes.views entries must be objects'],
    ['id', matches(ID), `contributes.views id must match ${ID_WORDS}`],
    ['id', isNew, `duplicate view id "${id}"`],
    ['title', (title) => title !== undefined, `${view} requires a title`],
    ['title', (title) => localizedStringError(title, `${view} title`)],
    ['title', (title) => !isString(title) || isFilled(title), `${view} requires a title`],
    ['entry', isFilled, `${view} requires an entry`],
    ['entry', relativePath(`${view} entry`)],
    ['order', optional(Number.isFinite), `${view} order must be a number`],
  ];
});

const sessionSources = each('id', (id, isNew) => {
  const label = `session source "${id}" label`;
  // Only a plain text is tested for being blank; other forms of a label are left to the localized
  // check in front.
  return [
    ['', isObject, 'contributes.sessionSources entries must be objects'],
    ['id', matches(DOTTED_ID), `session source id must match ${DOTTED_ID_WORDS}`],
    ['id', isNew, `duplicate session source id "${id}"`],
    ['label', (text) => localizedStringError(text, label)],
    ['label', (text) => !isString(text) || isFilled(text), `${label} must not be empty`],
  ];
});

/**
 * The check of a server sees one entry at a time, so repeated ids have to be found here.
 */
const mcpServers = each('id', (id, isNew) => [
  ['', validateMcpServer],
  ['id', isNew, `duplicate mcp server id "${id}"`],
]);

const services = each('id', (id, isNew) => [
  ['', isObject, 'contributes.services entries must be objects'],
  ['id', matches(ID), `contributes.services id must match ${ID_WORDS}`],
  ['id', isNew, `duplicate service id "${id}"`],
]);

/**
 * For a text, the entry is the value itself. The test for a string is still needed: the number 5
 * is shown as "5", which would be a valid topic.
 */
const topics = (isValid: (text: string) => boolean, words: (entry: string) => string) =>
  each('', (entry) => [['', (value) => isString(value) && isValid(entry), words(entry)]]);

/**
 * The dotted kinds are paths too: the lookup goes through bus to its lists, and the sentences name
 * "contributes.bus.publish". An absent bus leaves both lists undefined, which is allowed. A bus of
 * "x" would look just as empty, so its form comes first.
 */
const bus: Rule[] = [
  ['bus', optional(isPlainObject), 'contributes.bus must be an object'],
  ...list(
    'bus.publish',
    topics(isValidBusTopic, (it) => `contributes.bus.publish topic "${it}" is not a valid topic`),
  ),
  ...list(
    'bus.subscribe',
    topics(
      isValidBusTopicPattern,
      (it) => `contributes.bus.subscribe pattern "${it}" is not valid`,
    ),
  ),
];

/** The first fault of what a manifest contributes. Absent contributions are fine. */
export const validateContributions: Check = (contributes) => {
  // Runs ahead of the rules, so nothing about the value is certain yet: it may be absent, and
  // commands may be no list. A command without an id puts undefined into the set, but the rules
  // for commands come before those that use the set, and report it first.
  const entries = record(contributes)?.commands;
  const declared = new Set(
    (Array.isArray(entries) ? entries : []).map((command: unknown) => record(command)?.id),
  );
  // When contributes is absent, all paths below it lead to undefined, which each kind accepts.
  // With several faults, the order here decides which one is told.
  return firstFault(contributes, [
    ['', optional(isPlainObject), 'manifest.contributes must be an object'],
    ...list('commands', commands),
    ...list(
      'globalShortcuts',
      atMost('globalShortcuts', 'is limited to'),
      globalShortcuts(declared),
    ),
    ...list('settings', settings(declared)),
    ...list('skills', skills),
    ...list('agentExtensions', atMost('agentExtensions', 'allows at most'), agentExtensions),
    ...list('providers', atMost('providers', 'allows at most'), providers),
    ...list('themes', themes),
    ['scenicThemes', scenicThemes],
    ['windowAppearance', (appearance) => firstFault(appearance, windowAppearance)],
    ...list('views', views),
    ...list('sessionSources', sessionSources),
    ...list('mcpServers', mcpServers),
    ...list('services', services),
    ...bus,
  ]);
};
