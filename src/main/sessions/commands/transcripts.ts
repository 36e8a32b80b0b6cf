/*
 * Replaces the messages of a desktop session and saves, lists and activates revisions of them in
 * host-core. Whatever alters the current transcript goes through `changeTranscript`, which needs
 * an idle session, makes the agent forget it and flushes the outbox before the change runs. The
 * methods are not async, so a refused id throws at the call itself.
 */
import type { RequestArgs } from '#shared/ipc';
import { withAllMessages } from '../long-transcripts.ts';
import { desktopSession, type SessionAccess } from './access.ts';

/** Changes what is said in a session, and shows other versions of it. */
export function createTranscriptCommands({ host, changeTranscript }: SessionAccess) {
  return {
    replace({ sessionId: given, messages }: RequestArgs<'sessionReplaceMessages'>[0]) {
      const sessionId = desktopSession(given, 'transcript replacement');
      // The inner callback can run twice: once with all messages, and again with the last part and
      // a `delivery` id if host-core found the first request too large.
      return changeTranscript(sessionId, () =>
        withAllMessages(host(), messages, (given) =>
          host().call('session.replaceMessages', { sessionId, ...given }),
        ),
      );
    },

    saveRevision(request: RequestArgs<'sessionSaveRevision'>[0]) {
      const { rootUserId, messages } = request;
      const sessionId = desktopSession(request.sessionId, 'revision save');
      const makeActive = request.makeActive === true;
      const save = () =>
        host().call('session.saveRevision', { sessionId, rootUserId, messages, makeActive });
      // A revision that does not become active leaves the current transcript alone, so it can be
      // saved while a turn runs and the agent keeps its session.
      return makeActive ? changeTranscript(sessionId, save) : save();
    },

    listRevisions({ sessionId: given, rootUserId }: RequestArgs<'sessionListRevisions'>[0]) {
      const sessionId = desktopSession(given, 'revision listing');
      return host().call('session.listRevisions', { sessionId, rootUserId });
    },

    activateRevision(request: RequestArgs<'sessionActivateRevision'>[0]) {
      const { rootUserId, revisionIndex, deletesCurrent } = request;
      const sessionId = desktopSession(request.sessionId, 'revision activation');
      return changeTranscript(sessionId, () =>
        host().call('session.activateRevision', {
          sessionId,
          rootUserId,
          revisionIndex,
          ...(deletesCurrent === true && { deletesCurrent }),
        }),
      );
    },
  };
}
