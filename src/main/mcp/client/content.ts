import { cutText, recordsOf } from '#shared/values';

const MAX_TEXT = 500;

/** The texts of a server's content, for a message about a failure. */
export function describeMcpContent(content: unknown): string {
  if (typeof content === 'string') return content;
  const texts = recordsOf(content).map(({ text }) => (typeof text === 'string' ? text : ''));
  return cutText(texts.filter(Boolean).join('\n'), MAX_TEXT);
}
