/*
 * Describes the built-in pages of the settings as one table, which feeds the navigation, the page
 * headings and the search. The table is plain data: an entry names its texts by key, and what
 * draws the page is looked up elsewhere by the entry's id. The types run the other way round from
 * usual, since the union of ids is taken from the table and then serves as the default in the
 * interface that describes an entry. For the search, the nested `rows` are flattened into pairs of
 * a text and the row that holds it.
 */
import { KEYBOARD_SHORTCUTS } from '#shared/keys';
import type { TextKey } from '#shared/texts';
import { SYNC_CATEGORY_ROWS } from './sync/categories.ts';

/** The groups of the navigation in their order, with their headings. */
export const SETTINGS_GROUP_LABEL_KEYS = {
  preferences: 'settings.groupPreferences',
  agent: 'settings.groupAgent',
  workspace: 'settings.groupWorkspace',
  system: 'settings.groupSystem',
} as const satisfies Record<string, TextKey>;

/**
 * One page of the settings. `Id` is a parameter because the table is checked with plain strings
 * first and only then yields `SectionId`; checking it against the default would make the type
 * depend on itself. In `rows`, an empty list means that the row is found by its title alone. The
 * titles are string keys that do not look like numbers, so `Object.keys` gives them in the order
 * they are written, and the search texts come out in that order too. A title can stand only once
 * in a section, while a text behind it may be repeated under other rows.
 */
export interface SettingsSection<Id extends string = SectionId> {
  /** The name of the tab in the store. */
  id: Id;
  /** The section's name in the navigation and among search results. */
  labelKey: TextKey;
  /** The heading of its page. */
  titleKey: TextKey;
  /**
   * One of the four keys of the headings above, so a new group needs its heading there before an
   * entry can name it. A group is not a section, though they may share a word: 'agent' is both a
   * group and the id of one page inside it.
   */
  group: keyof typeof SETTINGS_GROUP_LABEL_KEYS;
  /**
   * The rows and cards of its page by their titles, for the search. Behind each stand other texts that
   * it is found by: its choices, its help, and what it opens.
   */
  rows: Partial<Record<TextKey, readonly TextKey[]>>;
  /** Shows in developer mode only. */
  developerOnly?: boolean;
  /**
   * The text of a warning badge beside the page's heading; without it there is no badge. It is
   * separate from `developerOnly`: sync and remote hosts set both, but the type lets a section
   * have either one alone, so changing one does not change the other.
   */
  experimentalBadgeKey?: TextKey;
}

/**
 * `as const` keeps the ids as literals for `SectionId`, and `satisfies` checks the entries without
 * widening them. A row should list what people may look for but not see in its title:
 * 'settings.linkOpenTarget' names its two choices, so the text of either leads to that row. The
 * shortcut rows and the sync categories are built from their own tables when the module loads, so
 * a new shortcut or category becomes searchable without an edit here. The id 'general' must stay,
 * because the settings page goes there when a chosen plugin page disappears.
 */
const SECTIONS = [
  {
    id: 'general',
    labelKey: 'settings.nav.general',
    titleKey: 'settings.general',
    group: 'preferences',
    rows: {
      'settings.appearance': [],
      'settings.theme': [],
      'settings.palette': ['settings.paletteDesc'],
      'settings.language': ['settings.languageAuto'],
      'settings.font': [],
      'settings.fontSize': [],
      'settings.closeBehaviorTitle': ['settings.closeBehaviorTray', 'settings.closeBehaviorQuit'],
      'settings.power': [],
      'settings.keepAwakeWhileRunning': ['settings.keepAwakeWhileRunningDesc'],
      'settings.network': [],
      'settings.proxy': [
        'settings.proxySystem',
        'settings.proxyDirect',
        'settings.proxyCustom',
        'settings.proxyUrl',
        'settings.proxyBypass',
      ],
      'settings.networkRelaxedMode': [
        'settings.networkRelaxedModeDesc',
        'settings.networkRelaxedModeStrictDesc',
      ],
      'settings.preventScreenSleep': ['settings.preventScreenSleepDesc'],
    },
  },
  {
    id: 'ai',
    labelKey: 'settings.nav.ai',
    titleKey: 'settings.ai',
    group: 'preferences',
    rows: {
      'settings.permissions': [],
      'settings.permissionMode': [
        'settings.permissionModeAsk',
        'settings.permissionModeAcceptEdits',
        'settings.permissionModeAuto',
      ],
      'settings.defaultsTitle': [],
      'settings.mode': [],
      'settings.commandShell': [],
      'settings.linkOpenTarget': [
        'settings.linkOpenTargetWorkpanel',
        'settings.linkOpenTargetExternal',
      ],
      'settings.enterToSend': [],
      'settings.infiniteProviderRetry': ['settings.infiniteProviderRetryDesc'],
      'settings.smoothStreaming': ['settings.smoothStreamingDesc'],
      'settings.thinkingDisplayMode': [
        'settings.thinkingDisplayDetailed',
        'settings.thinkingDisplayCompact',
      ],
      'settings.contextUsageDisplay': [
        'settings.contextUsageDisplayRemaining',
        'settings.contextUsageDisplayUsed',
      ],
      'settings.promptEnhancementTitle': [
        'settings.promptEnhancementDesc',
        'settings.promptEnhancementModelTitle',
      ],
      'settings.promptEnhancementCustomTemplate': [
        'settings.promptEnhancementEdit',
        'settings.promptEnhancementUserTemplate',
      ],
      'settings.promptEnhancementModel': ['settings.promptEnhancementModelFollow'],
      'settings.promptEnhancementThinking': [],
      'settings.largePasteThreshold': [],
    },
  },
  {
    id: 'voice',
    labelKey: 'settings.nav.voice',
    titleKey: 'settings.voice',
    group: 'preferences',
    rows: {
      'settings.voiceMicrophone': [],
      'asr.modelConfig': [],
      'asr.model': [],
      'asr.platform': ['asr.description'],
    },
  },
  {
    id: 'shortcuts',
    labelKey: 'settings.nav.shortcuts',
    titleKey: 'settings.shortcuts',
    group: 'preferences',
    rows: {
      'settings.keyboard': [],
      ...Object.fromEntries(
        KEYBOARD_SHORTCUTS.map(({ id }) => [`settings.shortcutAction.${id}`, []]),
      ),
    },
  },
  {
    id: 'instructions',
    labelKey: 'settings.nav.instructions',
    titleKey: 'settings.instructions',
    group: 'agent',
    rows: {
      'settings.instructionsGlobal': ['settings.instructionsPath'],
    },
  },
  {
    id: 'agent',
    labelKey: 'settings.nav.models',
    titleKey: 'settings.configuration',
    group: 'agent',
    rows: {
      'settings.providers': [
        'settings.models',
        'settings.apiKey',
        'settings.baseUrl',
        'settings.apiStyle',
      ],
      'settings.defaultModel': [],
      'settings.imageModel': [],
      'settings.platformVideoModel': [],
      'settings.platformAccountTitle': [
        'settings.platformUsageProvider',
        'settings.platformTokenUsage',
      ],
    },
  },
  {
    id: 'skills',
    labelKey: 'settings.nav.skills',
    titleKey: 'settings.skills',
    group: 'agent',
    rows: {
      'settings.skillsGlobalPath': [
        'settings.capabilityFilterGlobal',
        'settings.globalScopeDescription',
        'settings.importSkill',
        'extensions.skills.add',
        'extensions.skills.edit',
        'extensions.skills.remove',
        'extensions.skills.reveal',
      ],
      'settings.skillsProjectPath': [
        'settings.capabilityFilterProject',
        'settings.projectScopeDescription',
      ],
    },
  },
  {
    id: 'mcp',
    labelKey: 'settings.nav.mcp',
    titleKey: 'settings.mcp',
    group: 'agent',
    rows: {
      'settings.mcpGlobalPath': [
        'settings.capabilityFilterGlobal',
        'settings.globalScopeDescription',
        'settings.addMcp',
        'settings.editMcp',
        'settings.transport',
        'extensions.mcp.test',
        'extensions.mcp.remove',
      ],
      'settings.mcpProjectPath': [
        'settings.capabilityFilterProject',
        'settings.projectScopeDescription',
      ],
    },
  },
  {
    id: 'subagents',
    labelKey: 'settings.nav.subagents',
    titleKey: 'settings.subagents',
    group: 'agent',
    rows: {
      'extensions.subagents.sourceBuiltin': [
        'extensions.subagents.copy',
        'extensions.subagents.presetExplorerName',
        'extensions.subagents.presetReviewerName',
        'extensions.subagents.presetTestRunnerName',
        'extensions.subagents.presetFixerName',
        'extensions.subagents.presetUiDesignerName',
      ],
      'settings.subagentsGlobalPath': [
        'settings.subagentsOnlyGlobal',
        'settings.globalScopeDescription',
        'extensions.subagents.add',
        'extensions.subagents.edit',
        'extensions.subagents.remove',
        'extensions.subagents.reveal',
        'extensions.subagents.tools',
      ],
    },
  },
  {
    id: 'import',
    labelKey: 'settings.nav.import',
    titleKey: 'settings.import',
    group: 'workspace',
    rows: {
      'settings.importTitle': [
        'settings.importModelsTitle',
        'settings.importSourceClaudeCode',
        'settings.importSourceOpenCode',
        'settings.importSourceCodex',
        'settings.importSourceWexa',
        'settings.importSourceCcSwitch',
      ],
    },
  },
  {
    id: 'projects',
    labelKey: 'settings.nav.projects',
    titleKey: 'settings.projectArchive',
    group: 'workspace',
    rows: {
      'project.title': [],
      'project.searchPlaceholder': [],
      'project.archive': [],
      'project.restore': [],
      'project.delete': [],
    },
  },
  {
    id: 'sync',
    labelKey: 'settings.nav.sync',
    titleKey: 'settings.configSync.title',
    group: 'system',
    rows: {
      'settings.configSync.connectionTitle': ['settings.configSync.backupPassword'],
      'settings.configSync.endpoint': [],
      'settings.configSync.remoteMode': [
        'settings.configSync.remoteModeStrict',
        'settings.configSync.remoteModeAppendOnly',
      ],
      'settings.configSync.username': [],
      'settings.configSync.appPassword': [],
      'settings.configSync.directory': [],
      'settings.configSync.deviceLabel': [],
      'settings.configSync.syncNow': ['settings.configSync.test', 'settings.configSync.save'],
      'settings.configSync.statusTitle': ['settings.configSync.statusLabel'],
      'settings.configSync.pauseTitle': [],
      'settings.configSync.changePasswordTitle': [],
      'settings.configSync.categoriesTitle': Object.values(SYNC_CATEGORY_ROWS).map(
        ({ labelKey }) => labelKey,
      ),
      'settings.configSync.approvalsTitle': [],
      'settings.configSync.mappingsTitle': [],
      'settings.configSync.historyTitle': ['settings.configSync.restore'],
      'settings.configSync.disconnectTitle': [],
    },
    developerOnly: true,
    experimentalBadgeKey: 'settings.configSync.experimental',
  },
  {
    id: 'remoteHosts',
    labelKey: 'settings.nav.remoteHosts',
    titleKey: 'settings.remoteHosts.title',
    group: 'system',
    rows: {
      'settings.remoteHosts.title': [],
      'settings.remoteHosts.addTitle': [],
      'settings.remoteHosts.addSsh': [],
      'settings.remoteHosts.addPair': [],
      'settings.remoteHosts.pair': [],
      'settings.remoteHosts.fieldUrl': [],
      'settings.remoteHosts.fieldPairingToken': [],
      'settings.remoteHosts.sshHost': [],
      'settings.remoteHosts.sshAuthMode': [],
      'settings.remoteHosts.sshPassword': [],
      'settings.remoteHosts.statusOnline': [],
      'settings.remoteHosts.statusOffline': [],
      'settings.remoteHosts.experimental': [],
    },
    developerOnly: true,
    experimentalBadgeKey: 'settings.remoteHosts.experimental',
  },
  {
    id: 'about',
    labelKey: 'settings.nav.info',
    titleKey: 'settings.about',
    group: 'system',
    rows: {
      'settings.application': [],
      'settings.logs': [],
      'settings.feedback': [],
      'updates.title': [],
      'updates.preferenceTitle': [],
      'settings.developer': [],
      'settings.developerMode': [],
      'settings.devTools': [],
    },
  },
] as const satisfies readonly SettingsSection<string>[];

/**
 * The union of the ids in the table, from 'general' to 'about'; it grows and shrinks with the
 * entries. The settings page uses such an id to look up what to draw and compares it with the tab
 * in the store, so renaming one affects both places. Ids need not match the visible names: 'agent'
 * is labelled by 'settings.nav.models', and 'projects' has the heading 'settings.projectArchive'.
 */
export type SectionId = (typeof SECTIONS)[number]['id'];
/**
 * The same array under a wider type, not a copy. In the literal types a field such as
 * `developerOnly` exists on some entries only; here it can be read on each and is undefined where
 * it was left out. `settingTextsOf` takes entries of this type and pairs each title with itself
 * first, then with the texts behind it. The voice section has four rows and one further text, so
 * it yields five pairs, the last being 'asr.description' with the row 'asr.platform'.
 */
export const SETTINGS_SECTIONS: readonly SettingsSection[] = SECTIONS;

/** The texts that a section is found by, each with the row or card that holds it. */
export const settingTextsOf = ({ rows }: SettingsSection): { text: TextKey; row: TextKey }[] =>
  (Object.keys(rows) as TextKey[]).flatMap((row) =>
    [row, ...(rows[row] ?? [])].map((text) => ({ text, row })),
  );
