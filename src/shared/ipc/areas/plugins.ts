import type {
  InstalledPluginRecord,
  MarketMethods,
  PluginInstallation,
  PluginInstallProgress,
  PluginReview,
} from '#shared/host';
import type { PluginSettingView } from '#shared/plugins';
import type { ActivationScope } from '#shared/projects';
import type { ExtensionDiagnostic, ExtensionLoadReport, ExtensionUiRequest } from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';

/** The requests of the plugins' pages and lists. */
export interface PluginRequests {
  pluginList(): { plugins: PluginRecord[] };
  /** Of a plugin that runs, as is the next. */
  pluginSettingsGet(id: string): { settings: PluginSettingView[] };
  /** Takes all of the changes or none. */
  pluginSettingsSet(change: { id: string; settings: JsonRecord }): {
    settings: PluginSettingView[];
  };

  /**
   * Each of these asks the user for a folder or a package, and tells what the plugin in it wants.
   * Nothing runs or is installed before the user has accepted that.
   */
  pluginLoadDev(): Picked<{ review: PluginAccessReview }>;
  pluginInstallFromPath(): Picked<{ review: PluginAccessReview }>;
  pluginInstallFromPackage(): Picked<{ review: PluginAccessReview }>;
  /** Writes a new plugin into an empty folder first. */
  pluginCreateFromTemplate(request: { template: PluginTemplateName }): Picked<{
    id: string;
    name: string;
    dir: string;
    /** Below `dir`. */
    files: string[];
    review: PluginAccessReview;
  }>;
  /** Confirm the reviews of the kinds "load", "install" and "reload". */
  pluginLoadDevConfirm(accepted: AcceptedAccess): { plugin: InstalledPluginRecord };
  pluginInstallConfirm(accepted: AcceptedAccess): { result: PluginInstallation };
  pluginReloadConfirm(accepted: { id: string; grantedPermissions: string[] }): {
    plugin: InstalledPluginRecord;
  };
  /** With a review, nothing was loaded: the plugin wants more than the user has accepted. */
  pluginReload(id: string): { plugin: InstalledPluginRecord; review?: PluginAccessReview };

  /**
   * Fails when the plugin can't be started, as do the requests above. It stays in the list then, and
   * its row tells why.
   */
  pluginEnable(id: string): { plugin: InstalledPluginRecord };
  pluginDisable(id: string): { plugin: InstalledPluginRecord };
  pluginUninstall(id: string): { removed: boolean };
  pluginSetAutoUpdate(change: { id: string; enabled: boolean }): { plugin: InstalledPluginRecord };
  /** Counts at once: what the plugin adds comes and goes with the project. */
  pluginSetScope(change: { id: string; scope: ActivationScope }): { plugin: InstalledPluginRecord };
  /** Makes a plugin of an agent extension that the user picks. */
  pluginImportExtension(): Picked<{ id: string; dependencies: DependencyInstallResult }>;

  /** Shows the window of a plugin. */
  pluginOpenPanel(id: string): { ok: boolean };
  /** Of the plugins that are loaded, as are the services and the views. */
  pluginThemes(): PluginTheme[];
  pluginScenicThemesDestinations(): ScenicThemeDestination[];
  /** In whole pixels, from 0 to 20. */
  pluginScenicThemesSetBlur(change: { pluginId: string; themeId: string; blur: number }): {
    ok: boolean;
  };
  pluginServices(): PluginServiceState[];

  /** Only those that are active in the current project. */
  pluginViews(): PluginViewDescriptor[];
  /** Bounds and visibility follow, once the page knows them. */
  pluginViewOpen(request: {
    pluginId: string;
    viewId: string;
    sessionId?: string;
    tabId?: string;
    location?: string;
    /** The user asks for it once more: a plugin that has ended is started for that. */
    isAgain?: boolean;
  }): {
    ok: boolean;
    /** False where no page can be laid into the window: the view has one of its own then. */
    isEmbedded: boolean;
  };
  /** For the built-in browser, closes one tab's page, or without a tab all of the session. */
  pluginViewClose(request: {
    pluginId: string;
    viewId: string;
    sessionId?: string;
    tabId?: string;
  }): { ok: boolean };
  /** In pixels of the page. Holes are what lies over the view. */
  pluginViewSetBounds(place: Box & { holes?: Box[] }): { ok: boolean };
  pluginViewSetVisible(request: {
    pluginId: string;
    viewId: string;
    visible: boolean;
    sessionId?: string;
    /** Those of plugins' commands, which work while the view has the keyboard, too. */
    keys?: string[];
  }): { ok: boolean };
  /** Gives the view the keyboard; with the built-in browser, the web page if there is one. */
  pluginViewFocus(request: { pluginId: string; viewId: string }): { ok: boolean };
  /** Runs a command of an agent extension in a session. */
  extensionsCommandRun(request: { sessionId: string; name: string; args: string }): { ok: boolean };
  /** Answers a question; without a value, it is dismissed. False when it is gone already. */
  extensionsUiRespond(request: { promptId: string; value?: string | boolean }): { ok: boolean };

  marketRefresh(request?: { force?: boolean }): AnswerOf<'market.refresh'>;
  marketSearch(request?: { query?: string; category?: string }): AnswerOf<'market.search'>;
  marketGetDetail(id: string): AnswerOf<'market.getDetail'>;
  /** Told of by `pluginInstallProgress` meanwhile. */
  marketInstall(request: Parameters<MarketMethods['market.install']>[0]): {
    result: PluginInstallation;
  };
  marketCancelInstall(request: { id: string }): AnswerOf<'market.cancelInstall'>;
  marketCheckUpdates(request?: { refreshRemote?: boolean }): AnswerOf<'market.checkUpdates'>;
  /** Without `onlyAuto: false`, updates only the plugins that are to update themselves. */
  marketApplyUpdates(request?: { onlyAuto?: boolean }): AnswerOf<'market.applyUpdates'>;
}

type AnswerOf<Method extends keyof MarketMethods> = ReturnType<MarketMethods[Method]>;

/** The answer to a choice that the user may leave. */
type Picked<Answer> = { canceled: true } | ({ canceled: false } & Answer);

/** The packages that an imported extension needs. It is there without them, too. */
export interface DependencyInstallResult {
  state: 'installed' | 'skipped' | 'failed';
  error?: string;
}

/** A question that an agent extension asks the user. */
export interface ExtensionUiPrompt {
  promptId: string;
  sessionId: string;
  extensionId: string;
  extensionLabel: string;
  request: Extract<ExtensionUiRequest, { kind: 'confirm' | 'select' | 'input' }>;
  /** Set when the question was answered or withdrawn: nobody waits for it any more. */
  cancelled?: true;
}

/** A short text below a session; an empty one takes away what stood there. */
export interface ExtensionStatusEvent {
  sessionId: string;
  extensionId: string;
  key: string;
  text: string;
}

export interface PluginPushes {
  extensionsUiPrompt: ExtensionUiPrompt;
  extensionsStatus: ExtensionStatusEvent;
  /** `reason` names what has happened: "hostRestart", "locale", "scaffold" … */
  pluginChanged: { reason: string; pluginId?: string };
  /** As host-core tells it, while it installs or updates one. */
  pluginInstallProgress: PluginInstallProgress;
  /** A view's page has died or hangs, or the user has closed its window. */
  pluginViewLost: { pluginId: string; viewId: string; reason: 'crashed' | 'hangs' | 'closed' };
}

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PluginRecord extends Omit<InstalledPluginRecord, 'settings'> {
  /** With their values while the plugin runs. */
  settings?: PluginSettingView[];
  /** How its code inside the agent is doing, when it brings any. */
  agentExtension?: ExtensionPluginStatus;
}

export interface ExtensionPluginStatus
  extends Pick<ExtensionLoadReport, 'toolNames' | 'commandNames' | 'agentNames'> {
  /** "enabled" until a session has loaded it. */
  state: 'enabled' | ExtensionLoadReport['state'];
  diagnostics: ExtensionDiagnostic[];
}

export type PluginTemplateName = 'panel-basic' | 'agent-tool-basic' | 'skill-pack' | 'full-demo';

/**
 * The access that a plugin wants, for the user to judge before it runs, or runs with more than
 * before.
 */
export interface PluginAccessReview extends PluginReview {
  kind: 'load' | 'install' | 'reload';
  /** The folder or the package. */
  path: string;
}

export interface AcceptedAccess {
  /** As the review has named it. */
  path: string;
  grantedPermissions: string[];
}

/** How one of a plugin's resident services is. */
export interface PluginServiceState {
  pluginId: string;
  serviceId: string;
  label: string;
  /** "stopped" is told once, and not kept. */
  state: 'starting' | 'running' | 'failed' | 'stopped';
  /** How often the plugin was started again after a crash. */
  restarts: number;
  message?: string;
  /** In milliseconds. */
  updatedAt: number;
}

export interface PluginTheme {
  /** "plugin:<plugin>:<theme>". */
  id: string;
  pluginId: string;
  label: string;
  base: 'light' | 'dark';
  css: string;
  /** One rule with the values that the user or the plugin chose. */
  variablesCss?: string;
  /** "#rrggbb" or "#rrggbbaa", for the window behind the page. */
  windowBackground?: { light?: string; dark?: string };
}

/** Themes of one plugin that the settings show as pictures. */
export interface ScenicThemeDestination {
  pluginId: string;
  destinationId: string;
  /** "<plugin>/<destination>". */
  ref: string;
  label: string;
  description: string;
  pluginName: string;
  icon: 'palette';
  keywords: string[];
  themes: {
    /** As `PluginTheme` has it. */
    themeId: string;
    label: string;
    description: string;
    previewUrl: string;
    /** In whole pixels, from 0 to 20. */
    blur: number;
    blurDefault: number;
  }[];
}

export interface PluginViewDescriptor {
  pluginId: string;
  viewId: string;
  /** "<plugin>/<view>". */
  ref: string;
  title: string;
  pluginName: string;
  icon?: string;
  order: number;
}
