/*
 * Gives a session a generated name while its title is still provisional and the user has not
 * chosen one. The trigger takes prompt and reply from the transcript that the runtime knows, asks
 * the api for a title, stores it there and then shows it in the store. Two maps by session guard
 * this, and both are registered with the runtime's sessionMaps, so a deleted session leaves them
 * too.
 */
import { api } from '#renderer/foundation';
import type { TranscriptMessage } from '#shared/chat';
import { withFileNames } from '#shared/composer';
import { isDefaultSessionTitle, type SessionMeta } from '#shared/sessions';
import { trimmed } from '#shared/values';
import { findSession, isKeptHere, withTitle } from '../rules/session-rows.ts';
import { SessionMap } from '../session-maps.ts';
import type { SessionRuntime } from '../session-runtime.ts';
import type { StoreAccess } from '../store-access.ts';
import { promptFallbackSessionTitle } from './titles.ts';

export interface AutoTitleRuntime {
  /** Sessions that the user has named. They keep their names. */
  manualSessionTitles: SessionMap<true>;
  /** Names a session after its first exchange, once. Never fails. */
  triggerAutoTitleSummarization(sessionId: string): Promise<void>;
}

export interface AutoTitleOptions {
  store: StoreAccess;
  runtime: SessionRuntime;
  /** The marks as they were stored. */
  initialSessionMeta: SessionMeta;
}

export function createAutoTitleRuntime({
  store,
  runtime,
  initialSessionMeta,
}: AutoTitleOptions): AutoTitleRuntime {
  const manualSessionTitles = new SessionMap<true>(runtime.sessionMaps);
  for (const [id, mark] of Object.entries(initialSessionMeta)) {
    // Names given by the user before this start are protected from the outset.
    if (mark?.manualTitle) manualSessionTitles.set(id, true);
  }
  const requested = new SessionMap<true>(runtime.sessionMaps);

  /** The prompt that a name is to be made of; nothing when the session has a name of its own. */
  const firstPrompt = (sessionId: string, messages: readonly TranscriptMessage[]) => {
    const session = findSession(store.get(), sessionId);
    const prompt = messages.find(({ role }) => role === 'user')?.content;
    if (!session || !isKeptHere(session) || !prompt) return undefined;
    // A title counts as provisional if it is a default one or equals the fallback made from this
    // same prompt, outer spaces aside.
    const isProvisional =
      isDefaultSessionTitle(session.title) ||
      session.title.trim() === promptFallbackSessionTitle(prompt, '').trim();
    return isProvisional ? prompt : undefined;
  };

  return {
    manualSessionTitles,
    async triggerAutoTitleSummarization(sessionId) {
      if (manualSessionTitles.has(sessionId) || requested.has(sessionId)) return;
      const messages = runtime.transcripts.known(sessionId) ?? [];
      const userPrompt = firstPrompt(sessionId, messages);
      if (!userPrompt) return;
      // Set before the first await, so a second call meanwhile stops at the top. It stays after a
      // failure, but a call that found no usable prompt never gets here and may be repeated.
      requested.set(sessionId, true);
      const reply = messages.find(({ role, content }) => role === 'assistant' && trimmed(content));
      try {
        const answer = await api.summarizeSessionTitle({
          sessionId,
          userPrompt: withFileNames(userPrompt),
          ...(reply && { assistantReply: reply.content }),
        });
        const title = trimmed(answer.title);
        // Asked again because the user may have named the session while the answer was on its way.
        if (!title || manualSessionTitles.has(sessionId)) return;
        // Renaming comes first: if it fails, the store still shows the old title.
        await api.renameSession(sessionId, title);
        store.set((state) => withTitle(state, sessionId, title));
      } catch {
        // The session keeps the name it has.
      }
    },
  };
}
