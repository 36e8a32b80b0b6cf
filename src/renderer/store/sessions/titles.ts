import { translator } from '#renderer/foundation';
import { shownTitle } from '#shared/notices';

const PROVISIONAL_TITLE_LENGTH = 48;

export function untitledTaskTitle(): string {
  return translator.t('chat.untitledTask');
}

/**
 * What a session is called after its first prompt, until it gets a better title: the words that
 * have room.
 */
export function promptFallbackSessionTitle(prompt: string, fallback: string): string {
  const line = [...prompt.trim().replace(/\s+/g, ' ')];
  const start = line.slice(0, PROVISIONAL_TITLE_LENGTH).join('');
  if (line.length <= PROVISIONAL_TITLE_LENGTH) return start || fallback;
  const words = start.slice(0, start.lastIndexOf(' '));
  return start.includes(' ') ? `${words}…` : start;
}

/** A title as it is shown: what nobody has named yet is called so in the language of today. */
export const displayTitle = (title?: string): string => shownTitle({ text: translator.t }, title);
