import type { SessionCoordination } from '#main/agent';
import type { Backends, MainEvents, SessionProjects } from '#main/core';
import type { Logger } from '#main/log';
import type { PersistenceOutbox } from '#main/outbox';
import type { ProviderCatalogRuntime } from '#main/providers';
import type { SystemShell } from '#platform';
import type { SessionRecord } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';

export interface SessionCommandOptions {
  events: Pick<MainEvents, 'sessions' | 'models'>;
  backends: Backends;
  coordination: Pick<SessionCoordination, 'activeTurns' | 'changeIdleSession'>;
  providers: Pick<ProviderCatalogRuntime, 'sessionCapabilityContext' | 'enrichSession'>;
  sessionProjects: Pick<SessionProjects, 'note' | 'forget'>;
  persistenceOutbox: Pick<PersistenceOutbox, 'dropSession' | 'flush' | 'size'>;
  system: Pick<SystemShell, 'openPath'>;
  dataDir: string;
  logger: Pick<Logger, 'app'>;
}

type Capabilities = Awaited<ReturnType<ProviderCatalogRuntime['sessionCapabilityContext']>>;

/** The id of a desktop session. The agent runtime's own take no part in the named action. */
export function desktopSession(sessionId: unknown, action: string): string {
  const id = trimmed(sessionId);
  if (!id) throw new CodedError('INVALID_ARGUMENT', 'sessionId required');
  if (isNativeSession(id)) {
    throw new CodedError('INVALID_ARGUMENT', `Native Wexa session ${action} is not supported`);
  }
  return id;
}

/** The collaborators that all commands of sessions share. */
export interface SessionAccess extends Pick<Backends, 'host' | 'sidecar'> {
  /** Read it before a change: without it the page could not be told of what was changed. */
  capabilities(): Promise<Capabilities>;
  /** The answer with what the model of its session can do. */
  enriched<Answer extends { session?: SessionRecord | null }>(
    answer: Answer,
    capabilities: Capabilities,
  ): Answer;
  /** The agent begins the session's next turn with what is stored by then. */
  forgetInAgent(sessionId: string): Promise<void>;
  /** Brings host-core what was said last, which a full disk may have held up. */
  storeLastWords(): Promise<void>;
  /** Changes what is said in a session, while nothing runs there. */
  changeTranscript<Result>(sessionId: string, change: () => Promise<Result>): Promise<Result>;
}

export function createSessionAccess(options: SessionCommandOptions): SessionAccess {
  const { backends, coordination, providers, persistenceOutbox } = options;

  async function forgetInAgent(sessionId: string): Promise<void> {
    const sidecar = backends.getSidecar();
    sidecar?.clearProjectInstructionRoot(sessionId);
    sidecar?.clearVendorAuthBindings(sessionId);
    await sidecar?.call('agent.disposeSession', { sessionId }).catch(() => {});
  }

  async function storeLastWords(): Promise<void> {
    if (persistenceOutbox.size() > 0) await persistenceOutbox.flush(backends.getHost);
  }

  return {
    host: backends.host,
    sidecar: backends.sidecar,

    capabilities: providers.sessionCapabilityContext,

    enriched<Answer extends { session?: SessionRecord | null }>(
      answer: Answer,
      { providers: rows, defaults }: Capabilities,
    ): Answer {
      const { session } = answer;
      return session
        ? { ...answer, session: providers.enrichSession(session, rows, defaults) }
        : answer;
    },

    forgetInAgent,
    storeLastWords,

    changeTranscript<Result>(sessionId: string, change: () => Promise<Result>): Promise<Result> {
      const refusal = 'Cannot change the messages of a running session';
      return coordination.changeIdleSession(sessionId, refusal, async () => {
        await forgetInAgent(sessionId);
        // Stored after the change, they would stand in a transcript that they are no part of.
        await storeLastWords();
        return change();
      });
    },
  };
}
