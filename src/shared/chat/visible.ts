import type { TranscriptMessage } from './records.ts';

/** Whether a message shows anything yet. */
export function hasVisibleContent({ role, content, thinking, error }: TranscriptMessage): boolean {
  if (role === 'tool' || content?.trim()) return true;
  return role === 'assistant' && Boolean(thinking?.trim() || error);
}
