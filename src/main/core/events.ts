import { Emitter, type ShellWindow } from '#platform';
import type { AgentEventEnvelope, SessionThinkingLevel } from '#shared/chat';
import type { ConfigSyncArrival, NotificationRecord, PlanChange, TurnStatus } from '#shared/host';
import type { BrowserState, HostStatus, PushContract } from '#shared/ipc';

/** Something that an agent did. */
export interface AgentNews {
  envelope: AgentEventEnvelope;
  /** The turn that it belongs to, also where the envelope names none. */
  turnId?: string;
  /**
   * The owner of the agent. Only the turns of "desktop" are recorded here: a "native" session is
   * kept by the agent itself, and a "remote" one by another machine.
   */
  origin: 'desktop' | 'native' | 'remote';
}

/** A session was made, changed or deleted. */
export type SessionsNews = PushContract['sessionsChanged'] & {
  /** Somebody asked for it and gets an answer that says so: the page hears of it no other way. */
  isAnswered?: true;
};

/** Something came into the inbox, or was read or cleared there. */
export interface InboxNews {
  /** The new notification, if one has come. */
  notification?: NotificationRecord;
}

/** A turn of the desktop has ended, and host-core has been told. */
export interface TurnEnded {
  sessionId: string;
  turnId: string;
  reason: TurnStatus;
}

/** The model of a session was chosen anew. */
export interface ModelChange {
  sessionId: string;
  /** "provider/model"; null while the session has none of its own. */
  modelKey: string | null;
  thinkingLevel?: SessionThinkingLevel;
}

/** The folder that the window works in, with the others of its project. */
export interface OpenWorkspace {
  path: string;
  name: string;
  projectId?: string;
  /** In the project's order; absent for a folder of its own. */
  roots?: { path: string; name: string; primary: boolean }[];
}

/** How the application looks. */
export interface Appearance {
  /** As the user chose it. */
  theme: string;
  /** "system" when the user's theme belongs to a plugin that is not loaded. */
  base: 'light' | 'dark' | 'system';
  /** The colours of the application's own themes. */
  palette: string;
  locale: string;
  pluginTheme: { id: string; base: 'light' | 'dark'; css: string } | null;
}

/**
 * The events of the main process. A change is announced here once it is done, by the area that made
 * it. Listeners are called in the order in which they came, before `emit` returns; none can hold a
 * change up, or keep the others from hearing of it.
 */
export interface MainEvents {
  readonly agent: Emitter<AgentNews>;
  /** A plan or goal was submitted, answered, begun, ended or withdrawn. */
  readonly plans: Emitter<PlanChange>;
  readonly sessions: Emitter<SessionsNews>;
  readonly notifications: Emitter<InboxNews>;
  /** Host-core or the agent sidecar went, came back, or could not be started. */
  readonly backends: Emitter<HostStatus>;
  /** Messages can't be written to the disk, or can be again. */
  readonly storage: Emitter<PushContract['storageStatus']>;
  /** Plugins were loaded, changed or removed. */
  readonly plugins: Emitter<PushContract['pluginChanged']>;
  /** Changes of other devices are in force in host-core. */
  readonly arrivals: Emitter<ConfigSyncArrival>;
  readonly turns: Emitter<TurnEnded>;
  readonly models: Emitter<ModelChange>;
  /** The user has put sessions or projects away, or taken them back. */
  readonly archive: Emitter;
  /** The window works in another folder, or its project has others; null without a folder. */
  readonly workspace: Emitter<OpenWorkspace | null>;
  readonly appearance: Emitter<Appearance>;
  /** The page that the built-in browser has on screen. */
  readonly browser: Emitter<BrowserState>;
  /** The main window was opened, and its page is about to load; null once the window is gone. */
  readonly mainWindow: Emitter<ShellWindow | null>;
}

export function createMainEvents(): MainEvents {
  return {
    agent: new Emitter(),
    plans: new Emitter(),
    sessions: new Emitter(),
    notifications: new Emitter(),
    backends: new Emitter(),
    storage: new Emitter(),
    plugins: new Emitter(),
    arrivals: new Emitter(),
    turns: new Emitter(),
    models: new Emitter(),
    archive: new Emitter(),
    workspace: new Emitter(),
    appearance: new Emitter(),
    browser: new Emitter(),
    mainWindow: new Emitter(),
  };
}
