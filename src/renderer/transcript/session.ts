import { createContext, useContext } from 'react';
import {
  findSession,
  isKeptHere,
  isPendingProposal,
  isSessionRunning,
  useAppStore,
} from '#renderer/store';

/** The session whose transcript is drawn. */
export const TranscriptSession = createContext<string | undefined>(undefined);

/**
 * Whether messages of that session can be changed, and answers asked for anew; without one, of the
 * session on screen.
 */
export function useIsKeptHere(): boolean {
  const sessionId = useContext(TranscriptSession);
  return useAppStore((state) => isKeptHere(findSession(state, sessionId ?? state.activeSessionId)));
}

/** The other machine on which that session and its files lie; nothing for one of this machine. */
export function useOtherMachine(): string | undefined {
  const sessionId = useContext(TranscriptSession);
  return useAppStore((state) => findSession(state, sessionId)?.machine);
}

/** Whether the agent works in that session; without one, in the session on screen. */
export function useIsRunning(): boolean {
  const sessionId = useContext(TranscriptSession);
  return useAppStore((state) => isSessionRunning(state, sessionId));
}

/** Whether a plan of that session waits for the user: nothing that has led to it may change then. */
export function useAwaitsDecision(): boolean {
  const sessionId = useContext(TranscriptSession) ?? '';
  return useAppStore((state) => isPendingProposal(state.pendingPlans[sessionId]));
}
