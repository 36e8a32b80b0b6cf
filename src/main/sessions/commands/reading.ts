/*
 * Lists and reads sessions from two sources: host-core for desktop sessions and the sidecar for
 * native ones, told apart by the id. Desktop windows are read after the outbox has been flushed,
 * and desktop sessions are enriched with the capabilities, while native answers are passed on as
 * they come. A list merges both sources and sorts them together.
 */
import type { SessionRecord, SessionWindow, SessionWindowRequest } from '#shared/chat';
import { CodedError } from '#shared/errors';
import { isNativeSession } from '#shared/sessions';
import { trimmed } from '#shared/values';
import { newestFirst } from '../order.ts';
import type { SessionAccess } from './access.ts';

/**
 * `Number.isInteger` is false for text, NaN and fractions, so "5" is no count and nothing is
 * converted.
 */
const isCount = (value: unknown, least: number) =>
  Number.isInteger(value) && Number(value) >= least;

/** The members that say which part of a transcript to read, as far as they make sense. */
function pageOf({
  messageAround,
  messageBefore,
  messageLimit,
  contentLimit,
}: Partial<SessionWindowRequest>): Partial<SessionWindowRequest> {
  // A member that fails its check is left out instead of refused. `messageBefore` may be 0, but a
  // limit of 0 is dropped, as limits start at 1.
  return {
    ...(trimmed(messageAround) && { messageAround }),
    ...(isCount(messageBefore, 0) && { messageBefore }),
    ...(isCount(messageLimit, 1) && { messageLimit }),
    ...(isCount(contentLimit, 1) && { contentLimit }),
  };
}

function idOf(value: unknown): string {
  const id = trimmed(value);
  if (!id) throw new Error('session id required');
  return id;
}

/** Reads sessions, those of the agent runtime's own history too. */
export function createSessionReading(
  { host, sidecar, capabilities, enriched, storeLastWords }: SessionAccess,
  getSidecar: () => Pick<ReturnType<SessionAccess['sidecar']>, 'call'> | null,
) {
  async function readDesktop(request: SessionWindowRequest) {
    // Messages still in the outbox would otherwise be absent from the window that host-core
    // returns.
    await storeLastWords();
    const [answer, context] = await Promise.all([
      host().call('session.get', request),
      capabilities(),
    ]);
    return enriched(answer, context);
  }

  return {
    async list({ ids }: { ids?: string[] } = {}): Promise<{ sessions: SessionRecord[] }> {
      // Started without waiting, so it runs alongside the desktop calls. A failure becomes
      // undefined at once, which leaves a list of desktop sessions alone. With `ids` given, the
      // native history is not asked.
      const native = ids
        ? undefined
        : getSidecar()
            ?.call('native.session.list')
            .catch(() => undefined);
      const [answer, context] = await Promise.all([
        host().call('session.list', ids && { ids }),
        capabilities(),
      ]);
      const desktop = answer.sessions.map(
        (session) => enriched({ session: { ...session, source: 'desktop' } }, context).session,
      );
      const sessions = [...desktop, ...((await native)?.sessions ?? [])];
      return { ...answer, sessions: sessions.sort(newestFirst) };
    },

    async get(given: SessionWindowRequest | string): Promise<{ session?: SessionWindow | null }> {
      const request = typeof given === 'string' ? { id: given } : given;
      const id = idOf(request?.id);
      if (isNativeSession(id)) return sidecar().call('native.session.get', request);
      return readDesktop({ id, ...pageOf(request) });
    },

    async open(sessionId: string): Promise<{ session?: SessionWindow | null }> {
      // One message is enough here, as the caller wants the session itself.
      const request = { id: idOf(sessionId), messageLimit: 1 };
      if (isNativeSession(request.id)) return sidecar().call('native.session.get', request);
      const answer = await readDesktop(request);
      // `get` hands on an answer without a session; `open` turns it into an error for desktop
      // sessions.
      if (!answer.session) throw new CodedError('NOT_FOUND', 'Session not found');
      return answer;
    },
  };
}
