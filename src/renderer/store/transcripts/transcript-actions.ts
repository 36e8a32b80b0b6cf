/*
 * Declares how the user moves between a session's latest messages, a chosen message and
 * neighbouring pages.
 */
import type { TranscriptFocus } from '../state.ts';

export interface TranscriptNavigationActions {
  returnToLatestTranscript(sessionId: string): void;
  navigateTranscript(request: Omit<TranscriptFocus, 'requestId'>): Promise<void>;
  loadTranscriptPage(sessionId: string, direction: 'before' | 'after'): Promise<void>;
}
