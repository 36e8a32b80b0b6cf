import { createContext, useContext } from 'react';
import { isSessionRunning, useAppStore } from '#renderer/store';

/** The session whose transcript is drawn. */
export const TranscriptSession = createContext<string | undefined>(undefined);

/** Whether the agent works in that session; without one, in the session on screen. */
export function useIsRunning(): boolean {
  const sessionId = useContext(TranscriptSession);
  return useAppStore((state) => isSessionRunning(state, sessionId));
}
