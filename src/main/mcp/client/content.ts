import { cutText, recordsOf } from '#shared/values';

/** As long as a result may be. All that the agent learns of a failure is this. */
const MAX_TEXT = 100_000;

/** The texts of a server's content, for the agent whose call has failed. */
export function describeMcpContent(content: unknown): string {
  if (typeof content === 'string') return cutText(content, MAX_TEXT);
  const texts = recordsOf(content).map(({ text }) => (typeof text === 'string' ? text : ''));
  return cutText(texts.filter(Boolean).join('\n'), MAX_TEXT);
}
