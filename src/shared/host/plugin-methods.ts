import type { PluginFsPolicy, PluginManifest, PluginSettingContribution } from '#shared/plugins';
import type { ActivationScope } from '#shared/projects';

/** The source of a plugin's files. */
export type PluginSource =
  /** The market. Only these are updated. */
  | 'market'
  /** A package or a folder that the user picked; its files were copied. */
  | 'local'
  /** A folder that its author is working on. It is used where it lies. */
  | 'dev'
  /** The plugin comes with the application. */
  | 'bundled';

/** A kind of contribution, as the list of plugins names it. */
export type PluginCapability =
  | 'panel'
  | 'views'
  | 'commands'
  | 'tools'
  | 'agentExtension'
  | 'skills'
  | 'themes'
  | 'mcp'
  | 'services'
  | 'bus';

/** An update that waits for the user, or for the next automatic run. */
export interface PluginUpdate {
  version: string;
  /**
   * The access that an update wants beyond the user's grant. Such an update is never installed by
   * itself. A permission that the plugin has stands here when the update wants more of it, such as
   * files in another folder.
   */
  permissionDiff?: string[];
}

/** A plugin as host-core keeps it; its code runs in the desktop. */
export interface InstalledPluginRecord {
  id: string;
  enabled: boolean;
  /** Absent while its files are missing. */
  path?: string;
  /** The permissions that the user has granted, of those that the manifest asks for now. */
  permissions?: string[];
  source?: PluginSource;
  /** The projects in which the plugin is active; everywhere when absent. */
  scope?: ActivationScope;
  name?: string;
  version?: string;
  description?: string;
  author?: string;
  /** "error" while its files or its manifest are no good; `errorMessage` tells why. */
  status?: 'ok' | 'error';
  errorMessage?: string;
  /** The plugin can be switched off, not removed. */
  bundled?: boolean;
  autoUpdate?: boolean;
  updateAvailable?: PluginUpdate;
  capabilities?: PluginCapability[];
  fs?: PluginFsPolicy;
  ui?: PluginManifest['ui'];
  /** The declared settings. The desktop knows their values. */
  settings?: PluginSettingContribution[];
}

export interface PluginInstallation {
  plugin: InstalledPluginRecord;
  /** The version that was replaced. */
  previousVersion?: string;
}

/** The result of a "plugins.execute" notification. */
export interface PluginExecutionResult {
  executionId: string;
  ok: boolean;
  /** The tool's own result, or `{ error }` with the reason of a failure. */
  content: unknown;
  errorCode?: string;
}

interface InstallFrom {
  path: string;
  /** Whether it is to run; as before when absent, and on for a new one. */
  enable?: boolean;
  /** The accepted permissions; all that the manifest asks for when absent. */
  grantedPermissions?: string[];
}

/** The content of a package or a folder, for the user to judge before it is installed. */
export interface PluginReview {
  id: string;
  name: string;
  version: string;
  /** All that it asks for. */
  permissions: string[];
  /** The files that it may use by these. */
  fs: PluginFsPolicy;
  /** The hosts that it may reach by these. */
  hosts: string[];
  /** The permissions beyond those of the installed version, whose number is `installedVersion`. */
  addedPermissions: string[];
  installedVersion?: string;
}

/**
 * The list of installed plugins. Methods that change it answer the plugin as it is then, and fail
 * with "PLUGIN_NOT_FOUND" for one that is not in the list.
 */
export interface PluginMethods {
  'plugins.list': () => { plugins: InstalledPluginRecord[] };
  /**
   * Registers the folder of a plugin under development, and answers what it may do: the accepted
   * permissions, which later starts go by. Without them, a plugin that was accepted before keeps
   * what it had, and a new one gets what it asks for.
   */
  'plugins.loadDev': (params: { path: string; grantedPermissions?: string[] }) => {
    plugin: InstalledPluginRecord;
  };
  /** Reads a folder or a package, and changes nothing. */
  'plugins.review': (params: { path: string }) => { review: PluginReview };
  /** Copies the folder. */
  'plugins.installFromPath': (params: InstallFrom) => { result: PluginInstallation };
  'plugins.installFromPackage': (params: InstallFrom) => { result: PluginInstallation };
  'plugins.enable': (params: { id: string }) => { plugin: InstalledPluginRecord };
  'plugins.disable': (params: { id: string }) => { plugin: InstalledPluginRecord };
  /** Takes its files away, but not what it has stored, nor the folder of one under development. */
  'plugins.uninstall': (params: { id: string }) => { removed: boolean };
  'plugins.setAutoUpdate': (params: { id: string; enabled: boolean }) => {
    plugin: InstalledPluginRecord;
  };
  'plugins.setScope': (params: { id: string; scope: ActivationScope }) => {
    plugin: InstalledPluginRecord;
  };
  /** The language of names and descriptions in the list. */
  'plugins.setLocale': (params: { locale: string }) => { ok: boolean };
  'plugins.resolveExecution': (params: PluginExecutionResult) => { ok: boolean };
}
