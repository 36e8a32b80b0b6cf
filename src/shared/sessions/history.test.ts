/*
 * Reads sessions through a made-up host and checks the joined transcript, the requests for its
 * pages and the errors for pages that do not fit together. Each answer of that host passes through
 * `change`, which returns it as it is until a test replaces it. With 120 messages, a whole reading
 * takes three pages.
 */
import { expect, it, vi } from 'vitest';
import type { SessionWindow } from '#shared/chat';
import { readFullSessionHistory } from './index.ts';

/** A session of numbered messages on a host that answers at most 50 at once. */
function createHost(count: number) {
  const change = vi.fn((page: object): object | null => page);
  const getSession = vi.fn(
    async (id: string, options: { messageLimit?: number; messageBefore?: number }) => {
      const { messageLimit = 0, messageBefore: messageEnd = count } = options;
      // For 120 messages and a limit of 100, the first page starts at 120 - 50 = 70.
      const messageStart = Math.max(0, messageEnd - Math.min(messageLimit, 50));
      const messages = Array.from({ length: messageEnd - messageStart }, (_, index) => ({
        id: String(messageStart + index),
      }));
      const page = {
        id,
        updatedAt: 'now',
        messageCount: count,
        messages,
        messageStart,
        messageEnd,
      };
      const session = change({ ...page, hasMoreBefore: messageStart > 0, compaction: { id: 'c' } });
      return { session: session as unknown as SessionWindow | null };
    },
  );
  return { getSession, change };
}

it('reads every message once, oldest first', async () => {
  const { getSession } = createHost(120);
  const history = await readFullSessionHistory('s', getSession);
  expect(history?.messages.map(({ id }) => id)).toEqual(
    Array.from({ length: 120 }, (_, index) => String(index)),
  );
  expect(history?.compaction).toEqual({ id: 'c' });
  // The first page brings 50 instead of 100, so the later requests ask for 50, each ending where
  // the page before began.
  expect(getSession.mock.calls.map(([, options]) => options)).toEqual([
    { messageLimit: 100 },
    { messageLimit: 50, messageBefore: 70 },
    { messageLimit: 50, messageBefore: 20 },
  ]);
});

it.each([
  ['Session disappeared while reading history', () => null],
  ['Session changed while reading history; retry the operation', () => ({ updatedAt: 'later' })],
  ['Session changed while reading history; retry the operation', () => ({ id: 'other' })],
  ['Session history page is not contiguous', () => ({ messageEnd: 69 })],
  ['Session history cursor did not advance', () => ({ messageStart: 70 })],
  ['Session history cursor did not advance', () => ({ messageStart: 0 })],
])('%s', async (message, differs) => {
  const { getSession, change } = createHost(120);
  // The first page is taken unchanged from a second host, so the difference shows up in the next
  // one, which must end at 70.
  change.mockReturnValueOnce(
    (await createHost(120).getSession('s', { messageLimit: 100 })).session,
  );
  // A null from `differs` becomes the answer itself. Other values are laid over the page from 20
  // to 70, which says that more comes before it, so a start of 0 contradicts it.
  change.mockImplementation((page) => differs() && { ...page, ...differs() });
  await expect(readFullSessionHistory('s', getSession)).rejects.toThrow(message);
});

it('answers nothing for an unknown session', async () => {
  expect(await readFullSessionHistory('s', async () => ({ session: null }))).toBeUndefined();
});
