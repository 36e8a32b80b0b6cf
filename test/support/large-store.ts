import { type HostCore, message, startHostCore } from './host-core.ts';

const SESSIONS = 2000;
const MESSAGES_EACH = 45;

/** Words as common as in a language: a few nearly everywhere, most of them rare. */
const word = () => `w${Math.floor(20_000 ** Math.random())}`;
const text = () => Array.from({ length: 60 }, word).join(' ');

export const importSession = (host: HostCore, id: string, messageCount: number) =>
  host.call('session.import', {
    session: { id, title: text().slice(0, 40) },
    messages: Array.from({ length: messageCount }, (_, index) => message(`m${index}`, text())),
  });

/** Fills a data folder with 2,000 sessions, and one named "long" that has 10,000 messages alone. */
export async function fillLargeStore(dataDir: string): Promise<void> {
  const host = await startHostCore(dataDir);
  await importSession(host, 'long', 10_000);
  for (let index = 0; index < SESSIONS; index += 1) {
    await importSession(host, `s${index}`, MESSAGES_EACH);
  }
  // A search waits until all is in its index.
  await host.call('search.sessions', { query: 'w1' });
  await host.end();
}
