/*
 * Creates, forks, renames, deletes, moves and configures sessions through calls to host-core; a
 * fork of a native session goes to the sidecar instead. Commands that return an enriched answer
 * read the capabilities first, so a failure there stops them before host-core has changed
 * anything. Deletion has two halves: `remove` deletes the session in host-core, and `forget` then
 * clears what the outbox, the project notes and the agent still hold of it. `move` runs while the
 * session is held idle, as it also replaces what the agent knows of the project.
 */
import type { SessionWindow } from '#shared/chat';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import type { SessionConfiguration } from '#shared/host';
import type { RequestArgs } from '#shared/ipc';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';
import { desktopSession, type SessionAccess, type SessionCommandOptions } from './access.ts';

const MAX_FORK_TITLE_LENGTH = 200;
const MAX_MESSAGE_ID_LENGTH = 256;

/** Host-core knows of turns that this process has not begun. */
const refusedAs = (refusal: string) => (error: unknown) => {
  // This handler throws in both cases, so `.catch(refusedAs(...))` never turns a failure into an
  // answer. Errors with other codes pass through unchanged.
  throw stableCode(error) === 'CONFLICT' ? new CodedError('AGENT_BUSY', refusal) : error;
};

/** Makes, changes and deletes whole sessions. */
export function createSessionChanges(options: SessionCommandOptions, access: SessionAccess) {
  const { backends, coordination, sessionProjects, persistenceOutbox, events } = options;
  const { host, sidecar, capabilities, enriched, forgetInAgent, storeLastWords } = access;

  const log = (message: string, sessionId: string, data?: object) =>
    options.logger.app('session', 'info', message, { sessionId, ...(data && { data }) });

  async function forkNative(id: string, title?: string, throughMessageId?: string) {
    if (throughMessageId && throughMessageId.length > MAX_MESSAGE_ID_LENGTH) {
      throw new CodedError('INVALID_ARGUMENT', 'throughMessageId is too long');
    }
    // A long title is shortened, but a long message id was refused above, because a shortened id
    // would no longer name the same message. Runs of white space in the title become one space
    // before it is cut to 200 characters.
    const answer = await sidecar().call('native.session.fork', {
      id,
      ...(title && { title: title.replace(/\s+/g, ' ').slice(0, MAX_FORK_TITLE_LENGTH) }),
      ...(throughMessageId && { throughMessageId }),
    });
    log('native session forked', answer.session.id, { sourceSessionId: id });
    return answer;
  }

  return {
    async create(request: RequestArgs<'sessionCreate'>[0] = {}) {
      const context = await capabilities();
      const answer = await host().call('session.create', request);
      log('session created', answer.session.id);
      return enriched(answer, context);
    },

    async fork(
      request: RequestArgs<'sessionFork'>[0],
    ): Promise<{ session?: SessionWindow | null }> {
      const title = trimmed(request.title);
      const throughMessageId = trimmed(request.throughMessageId);
      const native = trimmed(request.sessionId);
      // Native ids have to branch off here, since `desktopSession` below throws for them.
      if (native && isNativeSession(native)) return forkNative(native, title, throughMessageId);

      const sessionId = desktopSession(request.sessionId, 'fork');
      const refusal = 'Cannot fork a running session';
      // Up to a message, the past of a running session can be copied like any other.
      if (!throughMessageId && coordination.activeTurns.has(sessionId)) {
        throw new CodedError('AGENT_BUSY', refusal);
      }
      const context = await capabilities();
      // The copy is made from what host-core has stored, so messages still waiting in the outbox
      // must reach it first or the fork would lack them.
      await storeLastWords();
      const answer = await host()
        .call('session.fork', { sessionId, title, throughMessageId })
        .catch(refusedAs(refusal));
      log('session forked', answer.session.id, { sourceSessionId: sessionId });
      return enriched(answer, context);
    },

    async rename(sessionId: string, title: string) {
      return host().call('session.rename', { id: desktopSession(sessionId, 'rename'), title });
    },

    async remove(given: string) {
      const sessionId = trimmed(given) ?? '';
      if (isNativeSession(sessionId)) {
        const message = 'Native Wexa sessions cannot be deleted from Wexa-Desktop';
        throw new CodedError('INVALID_ARGUMENT', message);
      }
      const answer = await host().call('session.delete', { id: sessionId });
      log('session deleted', sessionId);
      return answer;
    },

    /** Lets go of a session that host-core has no more, whoever has deleted it. */
    async forget(sessionId: string): Promise<void> {
      sessionProjects.forget(sessionId);
      // Host-core refuses the messages of a session that is gone, should this fail.
      await persistenceOutbox.dropSession(sessionId).catch((error) => {
        const message = 'messages of a deleted session stay in the outbox';
        options.logger.app('persistence', 'warn', message, { sessionId, data: messageOf(error) });
      });
      // Reached even when the outbox could not drop its messages, as that failure is only logged.
      await forgetInAgent(sessionId);
    },

    async move(request: RequestArgs<'sessionMoveProject'>[0]) {
      const sessionId = desktopSession(request.sessionId, 'project move');
      const projectPath = trimmed(request.projectPath);
      if (!projectPath) throw new CodedError('INVALID_ARGUMENT', 'projectPath required');
      const refusal = 'Cannot move a running session';
      return coordination.changeIdleSession(sessionId, refusal, async () => {
        const context = await capabilities();
        const answer = await host()
          .call('session.moveProject', { sessionId, projectPath })
          .catch(refusedAs(refusal));
        // From here on the path that host-core answered with counts, not the requested one, so
        // that the notes and the agent agree with what is stored.
        const moved = trimmed(answer.session.projectPath);
        sessionProjects.note(sessionId, moved);
        await forgetInAgent(sessionId);
        // Has to follow `forgetInAgent`, which clears the instruction root of the session and
        // would wipe the new one. Without a running sidecar there is nothing to set.
        backends.getSidecar()?.setProjectInstructionRoot(sessionId, moved);
        log('session project moved', sessionId, { projectPath: moved });
        return enriched(answer, context);
      });
    },

    async configure(id: string, configuration: SessionConfiguration = {}) {
      const sessionId = desktopSession(id, 'configuration');
      const context = await capabilities();
      // `id` stands after the spread so that the checked session id wins over one inside
      // `configuration`.
      const answer = enriched(
        await host().call('session.configure', { ...configuration, id: sessionId }),
        context,
      );
      const { providerId, modelId, thinkingLevel } = answer.session;
      // What counts is that a member was given, not that its value differs: null counts as given,
      // undefined does not.
      const isOfModel = (['providerId', 'modelId', 'thinkingLevel'] as const).some(
        (member) => configuration[member] !== undefined,
      );
      if (isOfModel) {
        // Built from the stored session, so a request that sets only `thinkingLevel` still
        // announces the full key. Provider "a" with model "b/c" gives "a/b/c"; if either is
        // missing, the key is null.
        const modelKey = providerId && modelId ? `${providerId}/${modelId}` : null;
        events.models.emit({ sessionId, modelKey, thinkingLevel });
      }
      return answer;
    },
  };
}
