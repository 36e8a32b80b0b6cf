import { createContext, useContext } from 'react';
import type { TranscriptFocus } from '#renderer/store';

/** The message that a search has led to in the transcript around; null when there is none. */
export const SearchTargetContext = createContext<TranscriptFocus | null>(null);

/** Names the search that has led to this very message. A row opens once for each. */
export function useRevealRequest(messageId: string): string | undefined {
  const target = useContext(SearchTargetContext);
  return target?.messageId === messageId ? String(target.requestId) : undefined;
}
