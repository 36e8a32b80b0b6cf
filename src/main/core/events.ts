import { Emitter } from '#platform';
import type { AgentEventEnvelope } from '#shared/chat';
import type { NotificationRecord, PlanChange } from '#shared/host';
import type { HostStatus, PushContract } from '#shared/ipc';

/** Something that an agent did. */
export interface AgentNews {
  envelope: AgentEventEnvelope;
  /** The turn that it belongs to, also where the envelope names none. */
  turnId?: string;
  /**
   * Whose agent it was. Only the turns of "desktop" are recorded here: a "native" session is kept
   * by the agent itself, and a "remote" one by another machine.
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
  /** What has come. */
  notification?: NotificationRecord;
}

/**
 * What happens in the main process, for everybody who follows it. Whoever brings a change about
 * announces it here, once it is done. Listeners are called in the order in which they came, before
 * `emit` returns; none can hold a change up, or keep the others from hearing of it.
 */
export interface MainEvents {
  readonly agent: Emitter<AgentNews>;
  /** A plan or goal was submitted, answered, begun, ended or withdrawn. */
  readonly plans: Emitter<PlanChange>;
  readonly sessions: Emitter<SessionsNews>;
  readonly notifications: Emitter<InboxNews>;
  /** Host-core or the agent sidecar went, came back, or could not be started. */
  readonly backends: Emitter<HostStatus>;
  /** What was said can't be written to the disk, or can again. */
  readonly storage: Emitter<PushContract['storageStatus']>;
  /** Plugins were loaded, changed or removed. */
  readonly plugins: Emitter<PushContract['pluginChanged']>;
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
  };
}
