import type { Contributions } from '#main/contributions';
import { type Backends, type MainEvents, notAvailableYet } from '#main/core';
import type { SessionCollaboration } from '#main/turn-queue';
import type { ClipboardHistory } from '#main/workspace';
import type {
  ExtensionCommand,
  ExtensionDiagnostic,
  ExtensionLoadReport,
  ExtensionUiResponse,
} from '#shared/sidecar';
import type { JsonRecord } from '#shared/values';

export {
  type PluginDevServices,
  type PluginDevTool,
  registerPluginDevTools,
} from './packages/agent-tools.ts';
export { restorePlugins } from './restore.ts';

/** Runs the plugins, each in a process of its own, and enters what they add in `#main/contributions`. */
export interface PluginRuntime {
  resolveThemeAsset(pluginId: string, assetPath: string): Promise<Uint8Array | null>;
  loadFromPath(
    path: string,
    permissions: string[],
    options: { development: boolean },
  ): Promise<unknown>;
  /** Loads a plugin under development again whenever its files change. */
  watchDevPlugin(pluginId: string): void;
  /** Tells every plugin something, one way. */
  broadcastEvent(event: string, args: unknown[]): void;
  cancelSessionTools(sessionId: string, reason: string): void;
  /** What plugins want the user to read; reading empties the list. */
  drainToasts(): string[];
  disposeAll(): Promise<void>;
}

/** The windows and views that plugins show. */
export interface PluginSurfaces {
  broadcast(event: string, payload: unknown): void;
  closeAll(): Promise<void>;
}

export interface PluginServices {
  plugins: PluginRuntime;
  surfaces: PluginSurfaces;
  clipboardHistory: ClipboardHistory;
}

/** What plugins work with. The runtime is made last, so all of this is there. */
export interface PluginServicesOptions {
  backends: Backends;
  /** The runtime enters here what each plugin adds, and takes it out when the plugin ends. */
  contributions: Contributions;
  /** Lets plugins have sessions work together. */
  collaboration: SessionCollaboration;
  getCurrentWorkspacePath(): string | null;
  /** Plugins hear of these as the page does. */
  events: Pick<MainEvents, 'workspace' | 'appearance' | 'turns' | 'models'>;
}

/** Passes on to the processes of plugins, and to their pages, what happens in the main process. */
function tellPlugins(
  events: PluginServicesOptions['events'],
  { plugins, surfaces }: Pick<PluginServices, 'plugins' | 'surfaces'>,
): void {
  const tellAll = (event: string) => (payload: unknown) => {
    plugins.broadcastEvent(event, [payload]);
    surfaces.broadcast(event, payload);
  };
  events.workspace.event(tellAll('workspace:changed'));
  events.appearance.event(tellAll('appearance:changed'));
  events.turns.event(tellAll('session:turnEnded'));
  events.models.event((change) => plugins.broadcastEvent('session:modelChanged', [change]));
}

/**
 * Until plugins can be loaded, there are none, and loading one says so. What is pasted is not kept
 * either: nobody could read it.
 */
export function createPluginServices({ events }: PluginServicesOptions): PluginServices {
  const services: PluginServices = {
    plugins: {
      resolveThemeAsset: async () => null,
      loadFromPath: () => Promise.reject(notAvailableYet('Loading a plugin')),
      watchDevPlugin() {},
      broadcastEvent() {},
      cancelSessionTools() {},
      drainToasts: () => [],
      disposeAll: async () => {},
    },
    surfaces: { broadcast() {}, closeAll: async () => {} },
    clipboardHistory: { recordText() {}, recordFiles() {} },
  };
  tellPlugins(events, services);
  return services;
}

/** What the agent extensions of plugins publish in the sessions, and ask the user there. */
export interface AgentExtensionBridge {
  /** Takes the place of the session's former commands. */
  publishCommands(sessionId: string, commands: ExtensionCommand[]): void;
  /** The same for diagnostics; reports stay until there are new ones. */
  publishDiagnostics(
    sessionId: string,
    diagnostics: ExtensionDiagnostic[],
    reports: ExtensionLoadReport[],
  ): void;
  requestUi(request: JsonRecord): Promise<ExtensionUiResponse>;
  /** Answers what the session's extensions still ask as dismissed. */
  cancelPrompts(sessionId: string): void;
  /** Of all sessions, the first of each name. */
  allCommands(): ExtensionCommand[];
}

/** Until plugins can be loaded, no extension has anything to say. */
export function createAgentExtensions(): AgentExtensionBridge {
  return {
    publishCommands() {},
    publishDiagnostics() {},
    requestUi: () => Promise.reject(notAvailableYet('A question of an extension')),
    cancelPrompts() {},
    allCommands: () => [],
  };
}
