import { api } from '#renderer/foundation';
import { expandFileTokens } from '#shared/composer';
import { draftSessionId, type HasArrived } from './drafts.ts';

/** How much earlier than its sending a prompt may claim to be stored. */
const TOLERANCE_MS = 1000;
const RECENT_MESSAGES = 100;

/** Looks for a prompt in the transcript and the queue of its session, or of those made since. */
export const hasArrived: HasArrived = async (key, { text, fileReferences }, sentAt) => {
  const sent = expandFileTokens(text, fileReferences);
  const isSince = ({ createdAt }: { createdAt: string }) =>
    Date.parse(createdAt) >= sentAt - TOLERANCE_MS;
  // A command that changes the mode is not part of the prompt that is sent.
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
