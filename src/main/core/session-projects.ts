import { trimmed } from '#shared/values';
import type { Backends } from './backends.ts';

/** The one place that says which project a session works in. */
export interface SessionProjects {
  /**
   * The folder that a session works in. A session that has neither run nor moved since the start is
   * looked up in host-core. Nothing when it has no folder, or can't be read; never fails.
   */
  of(sessionId: string): Promise<string | undefined>;
  /** Called by whatever takes a session to a project, or out of all of them. */
  note(sessionId: string, projectPath: string | undefined): void;
  forget(sessionId: string): void;
}

export function createSessionProjects({ getHost }: Pick<Backends, 'getHost'>): SessionProjects {
  const known = new Map<string, string | undefined>();
  return {
    async of(sessionId) {
      if (known.has(sessionId)) return known.get(sessionId);
      const answer = await getHost()
        ?.call('session.get', { id: sessionId, messageLimit: 1 })
        .catch(() => undefined);
      return trimmed(answer?.session?.projectPath);
    },
    note: (sessionId, projectPath) => void known.set(sessionId, projectPath),
    forget: (sessionId) => void known.delete(sessionId),
  };
}
