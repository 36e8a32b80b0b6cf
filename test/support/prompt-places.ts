/*
 * Finds where a prompt's words currently stand, by reading the sessions' messages and queues
 * through the application and the drafts from the page's IndexedDB. The sessions are read before
 * the drafts, so the answer is not a picture of one single instant.
 */
import type { WholeApplication } from '#test/whole-application';

/** All drafts as they lie on disk, by their keys. Runs in the page. */
const DRAFTS = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('wexa.desktop.drafts');
  opening.onerror = () => reject(opening.error);
  opening.onsuccess = () => {
    const database = opening.result;
    const drafts = database.transaction('drafts').objectStore('drafts');
    const [keys, values] = [drafts.getAllKeys(), drafts.getAll()];
    values.onsuccess = () => {
      database.close();
      resolve(keys.result.map((key, at) => [key, values.result[at].text]));
    };
  };
})`;

/** Answers every place in which a prompt stands by now: "said", "queued", "written" or "on its way". */
export function createPromptPlaces(whole: WholeApplication) {
  return async (words: string): Promise<string[]> => {
    const { invokeInternal } = whole.application;
    const { sessions } = await invokeInternal('sessionList');
    const kept = await Promise.all(
      sessions.map(async ({ id }) => {
        const [{ session }, { entries }] = await Promise.all([
          invokeInternal('sessionGet', { id }),
          invokeInternal('agentQueueList', { sessionId: id }),
        ]);
        // A session that cannot be found counts as one without messages; only the user's own
        // messages matter here.
        const said = session?.messages.filter(({ role }) => role === 'user') ?? [];
        return [
          ...said.map(({ content }) => ['said', content] as const),
          ...entries.map(({ content }) => ['queued', content] as const),
        ];
      }),
    );
    const drafts = (await whole.page.evaluate(DRAFTS)) as [string, string][];
    const written = drafts.map(
      ([key, text]) => [key.startsWith('sent:') ? 'on its way' : 'written', text] as const,
    );
    // Matching goes line by line, so a place appears once per matching line: a draft "fix it\nfix
    // it" searched for "fix" gives "written" twice. An empty result means that the words stand
    // nowhere.
    return [...kept.flat(), ...written].flatMap(([place, text]) =>
      text.split('\n').flatMap((line) => (line.includes(words) ? place : [])),
    );
  };
}
