/*
 * Binds the session requests of the page to the commands that answer them, and settles who hears
 * of the outcome. One access object is built first and handed to readers and commands alike, so
 * they reach host-core the same way. Changes are announced on `events.sessions` once they are
 * done. The same channel brings word of deletions back in, and that is where a deleted session is
 * forgotten.
 */
import { askAgain, type IpcRegistrar } from '#main/core';
import { readSessionCollaboration } from '#main/turn-queue';
import { CodedError } from '#shared/errors';
import type { SessionsReason } from '#shared/ipc';
import { trimmed } from '#shared/values';
import {
  createSessionAccess,
  desktopSession,
  type SessionCommandOptions,
} from './commands/access.ts';
import { createSessionChanges } from './commands/changes.ts';
import { createSessionReading } from './commands/reading.ts';
import { createScratchCommands } from './commands/scratch.ts';
import { createTranscriptCommands } from './commands/transcripts.ts';
import { searchSessionsAcrossSources } from './search.ts';

export interface SessionIpcOptions extends SessionCommandOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  /** Tells the page what cannot be read of a session yet: what its agent is just doing. */
  tellRunningTurn(sessionId: string): void;
}

const MAX_SESSION_ID_LENGTH = 256;

/** Registers the requests about sessions. */
export function registerSessionIpc(options: SessionIpcOptions): void {
  const { registrar, events, backends } = options;
  const access = createSessionAccess(options);
  const { host } = access;
  const reading = createSessionReading(access, backends.getSidecar);
  const changes = createSessionChanges(options, access);
  const transcripts = createTranscriptCommands(access);
  const scratch = createScratchCommands(options, access);

  /** Tells everybody of a change but whoever has asked for it. */
  const announced =
    <Request extends unknown[], Answer>(
      reason: SessionsReason,
      change: (...request: Request) => Promise<Answer>,
    ) =>
    async (...request: Request): Promise<Answer> => {
      // The event waits for the change, so one that throws is announced to nobody and its error
      // goes to the page that asked.
      const answer = await change(...request);
      events.sessions.emit({ reason, isAnswered: true });
      return answer;
    };

  registrar.handle('sessionList', reading.list);
  registrar.handle('sessionGet', async (request) => {
    const answer = await askAgain(backends, () => reading.get(request));
    // Compared with `undefined` and not by truth, because a `messageBefore` of 0 names an earlier
    // part too. A running turn belongs to the end of a transcript, so it is told just for a read
    // without either position.
    const isLatest = request.messageBefore === undefined && request.messageAround === undefined;
    if (isLatest && answer.session) options.tellRunningTurn(answer.session.id);
    return answer;
  });
  registrar.handle('sessionOpen', (sessionId) => askAgain(backends, () => reading.open(sessionId)));
  registrar.handle('sessionSearch', (request) =>
    searchSessionsAcrossSources(host(), backends.getSidecar(), request),
  );
  registrar.handle('sessionSearchContext', (request) => host().call('search.context', request));
  registrar.handle('sessionCollaboration', ({ sessionId: given }) => {
    const sessionId = trimmed(given) ?? '';
    // Checked after trimming, so blanks count as empty. 256 characters pass, 257 do not.
    if (!sessionId || sessionId.length > MAX_SESSION_ID_LENGTH) {
      throw new CodedError(
        'INVALID_ARGUMENT',
        `sessionId must be a non-empty string of at most ${MAX_SESSION_ID_LENGTH} characters`,
      );
    }
    // Throws for ids of the agent runtime's own history, before host-core is asked about them.
    desktopSession(sessionId, 'collaboration');
    return readSessionCollaboration(host(), backends.getSidecar(), sessionId);
  });

  registrar.handle('sessionCreate', announced('create', changes.create));
  registrar.handle('sessionFork', announced('fork', changes.fork));
  registrar.handle('sessionRename', announced('rename', changes.rename));
  registrar.handle('sessionDelete', changes.remove);
  // Hears of each deletion that is emitted here, whoever asked for it. `forget` is not awaited, so
  // the cleaning up does not hold up the one who emits.
  events.sessions.event((change) => {
    if (change.reason === 'delete') void changes.forget(change.sessionId);
  });
  registrar.handle('sessionMoveProject', async (request) => {
    const answer = await changes.move(request);
    // Names the session that moved, which `announced` cannot do, as it does not look into the
    // request.
    events.sessions.emit({ reason: 'move', sessionId: request.sessionId, isAnswered: true });
    return answer;
  });
  registrar.handle('sessionConfigure', announced('configure', changes.configure));

  registrar.handle('sessionReplaceMessages', transcripts.replace);
  registrar.handle('sessionSaveRevision', transcripts.saveRevision);
  registrar.handle('sessionListRevisions', transcripts.listRevisions);
  registrar.handle('sessionActivateRevision', transcripts.activateRevision);

  registrar.handle('sessionGetScratchPath', scratch.getPath);
  registrar.handle('sessionOpenScratchPath', scratch.open);
}
