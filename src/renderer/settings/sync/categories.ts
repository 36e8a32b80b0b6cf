/*
 * Keeps one table of the categories that can be shared and derives from it the list of their ids
 * and the full choice a form shows. The table is typed over every ConfigSyncCategory, so a
 * category added to that type does not compile until it has a row here. Memory and credentials
 * start out off, the others on.
 */
import type { ConfigSyncCategory } from '#shared/host';
import type { TextKey } from '#shared/texts';

export type SyncChoice = Record<ConfigSyncCategory, boolean>;

interface Category {
  labelKey: TextKey;
  /** Shared unless the user says otherwise. */
  isUsual: boolean;
}

/** The categories that can be shared, in the order of the list. */
export const SYNC_CATEGORY_ROWS: Readonly<Record<ConfigSyncCategory, Category>> = {
  application: { labelKey: 'settings.configSync.categoryApplication', isUsual: true },
  providers: { labelKey: 'settings.configSync.categoryProviders', isUsual: true },
  mcp: { labelKey: 'settings.configSync.categoryMcp', isUsual: true },
  skills: { labelKey: 'settings.configSync.categorySkills', isUsual: true },
  subagents: { labelKey: 'settings.configSync.categorySubagents', isUsual: true },
  instructions: { labelKey: 'settings.configSync.categoryInstructions', isUsual: true },
  projects: { labelKey: 'settings.configSync.categoryProjects', isUsual: true },
  plugins: { labelKey: 'settings.configSync.categoryPlugins', isUsual: true },
  automation: { labelKey: 'settings.configSync.categoryAutomation', isUsual: true },
  memory: { labelKey: 'settings.configSync.categoryMemory', isUsual: false },
  credentials: { labelKey: 'settings.configSync.categoryCredentials', isUsual: false },
};

/**
 * Object.keys returns these keys in the order they are written, so moving a row in the table also
 * moves it here. The cast is needed because Object.keys is typed as string[].
 */
export const CONFIG_SYNC_CATEGORIES = Object.keys(SYNC_CATEGORY_ROWS) as ConfigSyncCategory[];

/** The user's choice, with the usual one for what they have not decided. */
export const withDefaultCategories = (chosen: Partial<SyncChoice> = {}): SyncChoice =>
  Object.fromEntries(
    CONFIG_SYNC_CATEGORIES.map((id) => [id, chosen[id] ?? SYNC_CATEGORY_ROWS[id].isUsual]),
  ) as SyncChoice;
