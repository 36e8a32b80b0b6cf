import { translator } from '#renderer/foundation';
import { withFileNames } from '#shared/composer';
import { shownTitle } from '#shared/notices';

const PROVISIONAL_TITLE_LENGTH = 48;

export function untitledTaskTitle(): string {
  return translator.t('chat.untitledTask');
}

/**
 * A session's name after its first prompt, until it gets a better one: as many of the prompt's
 * words as fit.
 */
export function promptFallbackSessionTitle(prompt: string, fallback: string): string {
  const line = [...withFileNames(prompt).trim().replace(/\s+/g, ' ')];
  const start = line.slice(0, PROVISIONAL_TITLE_LENGTH).join('');
  if (line.length <= PROVISIONAL_TITLE_LENGTH) return start || fallback;
  const words = start.slice(0, start.lastIndexOf(' '));
  return start.includes(' ') ? `${words}…` : start;
}

/** A title as it is shown: an unnamed session is called so in the language of today. */
export const displayTitle = (title?: string): string => shownTitle({ text: translator.t }, title);
