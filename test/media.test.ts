/*
 * Drives the complete application through its window and checks pictures and films in the chat, in
 * the session list and in the order log that the service writes. One application is started for
 * the whole run, and the tests depend on their order: they share a chat, and the last one branches
 * from it and still expects the film made before. Prompts go in through the window user,
 * permission cards are answered, and results are polled because they arrive while the test goes
 * on.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { SessionRecord } from '#shared/chat';
import { IPC } from '#shared/ipc';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

// Pictures and films that the agent has made in the whole application.

let whole: WholeApplication;

beforeAll(async () => {
  whole = await startWholeApplication();
});
afterAll(() => whole.end());

const read = <Value>(script: string) => whole.page.evaluate(script) as Promise<Value>;

const { see, press, answer, prompt } = createWindowUser(() => whole.page);

const allow = () => answer('.permission-card button', 'Allow once');

/**
 * Polls until all counts match at once. The selector stands on both sides of the comparison so
 * that a failure names the one that is off.
 */
const expectCounts = (counts: Record<string, number>) =>
  vi.waitFor(async () => {
    for (const [selector, count] of Object.entries(counts)) {
      const script = `document.querySelectorAll(${JSON.stringify(selector)}).length`;
      expect([selector, await read(script)]).toEqual([selector, count]);
    }
  });

/**
 * Reads the log anew at each call, one JSON object per line. It throws while the file does not
 * exist, which a polling caller simply retries.
 */
const orders = () =>
  readFileSync(join(whole.folder, 'service', 'orders.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line): { prompt: string } => JSON.parse(line));

it('makes several pictures in one call, shows them, and goes by them next', async () => {
  await prompt('draw a fox, an owl and a hare');
  await allow();
  await see('.thread', 'Here are all 3 pictures.');
  // Two are sent at a time, and either may arrive first.
  const prompts = orders().map((order) => order.prompt);
  // Sorted, because two orders are under way together: "an owl" may be logged before "a fox".
  expect(prompts.sort()).toEqual(['a fox', 'a hare', 'an owl']);
  await expectCounts({
    '.generated-image-card img': 1,
    '.generated-image-set .image-strip img': 3,
    '.generated-image-download': 1,
  });
  await prompt('change the picture to a winter night');
  await allow();
  await see('.thread', 'Here it is.');
  await expectCounts({ '.generated-image-card img': 2 });
  // Three pictures and one change make four orders, so the change must not order the earlier
  // pictures again.
  expect(orders()).toHaveLength(4);
});

it('shows what was paid for when the user had stopped it, before more is ordered', async () => {
  const shown = () => read<number>(`document.querySelectorAll('.generated-images img').length`);
  const before = await shown();
  await prompt('draw a heron, a gull, a tern, a plover, a curlew and a puffin');
  await allow();
  const isOrdered = (name: string) => orders().some((order) => order.prompt === name);
  // Polled every 5 ms, since the stop has to come while later names still wait. With two orders at
  // a time, "a puffin", the sixth name, belongs to the last pair.
  await vi.waitFor(() => expect(isOrdered('a heron')).toBe(true), { interval: 5 });
  await read(`document.querySelector('.stop-btn').click()`);
  await vi.waitFor(async () =>
    expect(await read(`!document.querySelector('.stop-btn')`)).toBe(true),
  );

  await prompt('draw a seal');
  await allow();
  await vi.waitFor(async () => expect(await shown()).toBeGreaterThan(before));
  // Checked as soon as a further picture is shown: what was already ordered appears before the new
  // prompt orders anything.
  expect([isOrdered('a puffin'), isOrdered('a seal')]).toEqual([false, false]);
});

it('has a film made, which plays in the chat', async () => {
  await prompt('film waves at the harbour');
  await allow();
  await see('.thread', 'Here is your film.');
  await vi.waitFor(async () => {
    const length = `document.querySelector('.generated-images video')?.duration`;
    // Precision 0 accepts a difference below half a second. Until the metadata is there the
    // duration is undefined or NaN, which fails and is polled again.
    expect(await read(length)).toBeCloseTo(4, 0);
  });
});

it('takes them along into a branch, also once the first chat is deleted', async () => {
  const sessions = async () => {
    const list = `wexaDesktop.invoke(${JSON.stringify(IPC.invoke.sessionList)}, {})`;
    const { data } = await read<{ data: { sessions: SessionRecord[] } }>(list);
    // Sessions without messages are left out, so an empty new chat does not disturb the counts of
    // one and two.
    return data.sessions.filter(({ messageCount = 0 }) => messageCount > 0);
  };
  const [first] = await sessions();
  await read(
    `[...document.querySelectorAll('[aria-label="Branch from this reply"]')].at(-1).click()`,
  );
  await vi.waitFor(async () => expect(await sessions()).toHaveLength(2));
  const channel = JSON.stringify(IPC.invoke.sessionDelete);
  await read(`wexaDesktop.invoke(${channel}, ${JSON.stringify(first?.id)})`);
  // Nothing is shown that the window still knows of the first one.
  await whole.restart();
  const [branch] = await sessions();
  await press(`[data-sidebar-session-row="${branch?.id}"] .thread-item-main`);
  await vi.waitFor(async () => {
    const film = `document.querySelector('.session-pane[data-visible="true"] video')?.duration`;
    expect(await read(film)).toBeCloseTo(4, 0);
  });
  // Counted relative to now, because the stopped prompt leaves a number of orders that depends on
  // timing.
  const before = orders().length;
  await prompt('change the picture to a summer day');
  await allow();
  await vi.waitFor(() => expect(orders()).toHaveLength(before + 1));
});
