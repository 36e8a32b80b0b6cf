import { api } from '#renderer/foundation';
import { expandFileTokens } from '#shared/composer';
import { draftSessionId, type HasArrived } from './drafts.ts';

/** Clocks are read a little before and after the prompt is on its way. */
const TOLERANCE_MS = 1000;
const RECENT_MESSAGES = 100;

/** Looks for a prompt in the transcript and the queue of its session, or of those made since. */
export const hasArrived: HasArrived = async (key, { text, fileReferences }, sentAt) => {
  const sent = expandFileTokens(text, fileReferences);
  const isSince = ({ createdAt }: { createdAt: string }) =>
    Date.parse(createdAt) >= sentAt - TOLERANCE_MS;
  // A command that changes the mode stays behind.
  const isIt = (content: string) =>
    content === sent || (sent.startsWith('/') && sent.replace(/^\S+\s*/, '') === content);

  const isIn = async (sessionId: string) => {
    const [{ session }, { entries }] = await Promise.all([
      api.getSession(sessionId, { messageLimit: RECENT_MESSAGES }),
      api.listQueuedPrompts(sessionId),
    ]);
    const prompts = (session?.messages ?? []).filter(({ role }) => role === 'user');
    return (
      prompts.some((one) => isSince(one) && (isIt(one.content) || one.command === sent)) ||
      entries.some((one) => isSince(one) && isIt(one.content))
    );
  };

  const sessionId = draftSessionId(key);
  if (sessionId) return isIn(sessionId);
  const { sessions } = await api.listSessions();
  const found = await Promise.all(sessions.filter(isSince).map(({ id }) => isIn(id)));
  return found.includes(true);
};
