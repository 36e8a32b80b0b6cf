/*
 * Sends prompts through the real window while back ends hang or the page is reloaded, and checks
 * that a prompt ends up in the right place and not in two. Freezing a program holds a request open
 * at a chosen moment; the test then acts, thaws it and lets expectPlaces look for the words among
 * what was said, queued or still written. The tests share one application, so each uses a word of
 * its own, and afterEach stops what runs and empties the field.
 */
import { setTimeout as pass } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { freeze, thaw } from '#test/frozen-programs';
import { createPromptPlaces } from '#test/prompt-places';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

let whole: WholeApplication;
let placesOf: ReturnType<typeof createPromptPlaces>;

beforeAll(async () => {
  whole = await startWholeApplication();
  placesOf = createPromptPlaces(whole);
});
afterAll(() => whole.end());

/**
 * Gets the page through a function, because whole is not set before beforeAll has run.
 */
const { see, press, answer, prompt, type, waitUntilGone } = createWindowUser(() => whole.page);
const js = (script: string) => whole.page.evaluate(script);

const ENTER = `document.querySelector('.composer-input').dispatchEvent(
  new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }))`;

/** Writes on behind what stands in the field, and presses Enter so many milliseconds later. */
async function enter(text: string, delay = 0): Promise<void> {
  await see('.composer-input');
  // Goes through the editing command of the browser, so the field sees input as if it were typed.
  await js(`document.querySelector('.composer-input').focus(),
    document.execCommand('insertText', false, ${JSON.stringify(text)})`);
  await pass(delay);
  await js(ENTER);
}

/** Has a program hang for a while, as on a machine that is overloaded. */
async function hang(name: 'host-core' | 'agent-sidecar', during: () => Promise<unknown>) {
  freeze(name);
  // Thaws the program even if a step fails; otherwise the tests after it would hang, too.
  try {
    await during();
  } finally {
    thaw(name);
  }
}

/** Has a back end hang from the moment on in which it is asked for this, and tells of that moment. */
function hangAt(name: 'host' | 'sidecar', method: string): Promise<void> {
  const client = whole.application.children[name];
  if (!client) throw new Error(`there is no ${name}`);
  // Bound before the spy is set, so it reaches the real method and not the spy itself.
  const call = client.call.bind(client) as (...request: unknown[]) => Promise<never>;
  return new Promise((hangs) => {
    const hanging = vi.spyOn(client, 'call').mockImplementation((...request: unknown[]) => {
      if (request[0] === method) {
        // Takes the spy off at the first match, so the program is frozen once. The request is
        // still passed on below, but to a program that already stands still. Whoever calls hangAt
        // has to thaw it.
        hanging.mockRestore();
        freeze(name === 'host' ? 'host-core' : 'agent-sidecar');
        hangs();
      }
      return call(...request);
    });
  });
}

/** Opens a task again after the page was lost. */
const openTask = (title: string) => press('[data-sidebar-session-row] button', title);

async function losePage(): Promise<void> {
  // Marks the old page with a global. Once that is undefined, the new page has taken over and a
  // script can no longer land in the old one.
  await js('isLost = false');
  whole.page.reload();
  await vi.waitFor(async () => expect(await js('typeof isLost')).toBe('undefined'));
}

/** Looks where prompts are in the end: for a moment, one may be on its way. */
const expectPlaces = (places: Record<string, string[]>) =>
  vi.waitFor(
    async () => {
      const found = Object.keys(places).map(async (words) => [words, await placesOf(words)]);
      expect(Object.fromEntries(await Promise.all(found))).toEqual(places);
    },
    { interval: 200 },
  );

const pressNewTask = () => press('[aria-label="New task"]');

/** Until a new task is on screen, the one before may be, and takes what is written. */
async function newTask(): Promise<void> {
  await pressNewTask();
  await see('.thread-item.active', 'New task');
  await waitUntilGone('.message-row');
}

/** A turn that runs until it is stopped. */
async function beginLongTurn(): Promise<void> {
  // The reply begins with 'This', so a caller that gets past the last line has a turn that is
  // really under way.
  await newTask();
  await prompt('be slow for 300 seconds');
  await see('.stop-btn');
  await see('.assistant-turn-fragment', 'This');
}

/** Presses until nothing runs any more. */
const stop = () =>
  vi.waitFor(async () => {
    // Clicks again in each round, as another prompt may start when the one before it is stopped.
    await js(`document.querySelector('.stop-btn')?.click()`);
    expect(await js(`!document.querySelector('.stop-btn')`)).toBe(true);
  });

afterEach(async () => {
  await stop();
  // Text left in the field would be put before what the next test writes.
  await type('.composer-input', '');
});

it.each([
  ['Enter is pressed twice', 'say ebb', '', { ebb: ['said'] }],
  ['a line more is written', 'say flood', '\nand neap', { flood: ['said'], neap: ['said'] }],
])('sends the first prompt once when %s before the sessions are listed', async (...row) => {
  // The first entry serves the title of the test. An empty second text makes the second call a
  // mere press of Enter; with '\nand neap', both words have to arrive, each once.
  const [, first, more, places] = row;
  await hang('agent-sidecar', async () => {
    await losePage();
    await enter(first);
    await enter(more, 100);
    // Leaves the page time to act on both presses while the sidecar still hangs.
    await pass(1500);
  });
  await see('main .message-row.user', first);
  await expectPlaces(places);
});

it('sends a prompt to the new task on screen, which was still being made', async () => {
  await hang('agent-sidecar', async () => {
    await losePage();
    await pressNewTask();
    await enter('say undertow');
  });
  await see('main .message-row.user', 'say undertow');
  await expectPlaces({ undertow: ['said'] });
});

it('has a prompt in its chat alone when the page is lost before that is stored', async () => {
  await newTask();
  await prompt('say spring');
  await see('.assistant-turn-fragment', 'spring');
  // Not awaited, since the freeze is set off by the prompt that is sent next.
  hangAt('host', 'session.beginTurn');
  await enter('say tide');
  await see('main', 'say tide');
  await losePage();
  await pass(1500);
  thaw('host-core');
  await expectPlaces({ tide: ['said'] });
});

it('has what was said into a turn there alone when the page is lost meanwhile', async () => {
  await beginLongTurn();
  hangAt('sidecar', 'agent.steer');
  await js(`document.querySelector('.composer-input').focus(),
    document.execCommand('insertText', false, 'mind the swell')`);
  // Turns the event into Alt+Enter, which puts the text into the running turn instead of the
  // queue.
  await js(ENTER.replace('bubbles', 'altKey: true, bubbles'));
  await see('main', 'mind the swell');
  await losePage();
  await pass(1500);
  thaw('agent-sidecar');
  // After the reload, the task has to be opened before its messages can be looked at.
  await openTask('be slow');
  await expectPlaces({ swell: ['said'] });
});

it('has a queued prompt in one place that begins as somebody edits it', async () => {
  await newTask();
  await prompt('run true');
  await see('.permission-card');
  await prompt('say breaker');
  await see('.queued-prompts', 'say breaker');
  // Set before the answer, as it is the answer that lets the turn end.
  const isEnding = hangAt('host', 'session.endTurn');
  await answer('.permission-card button', 'Allow once');
  await isEnding;
  // The turn is ending and the queued prompt is about to begin, and just then it is taken out for
  // editing.
  await js(`document.querySelector('.queued-prompts [aria-label=Edit]').click()`);
  await pass(500);
  thaw('host-core');
  await pass(1000);
  // Whichever came first, it stands in one place.
  await vi.waitFor(async () =>
    expect([['said'], ['written']]).toContainEqual(await placesOf('breaker')),
  );
});

it('gives a stopped prompt back, also when the next one is sent meanwhile', async () => {
  await newTask();
  await prompt('say calm');
  await see('.assistant-turn-fragment', 'calm');
  await hang('agent-sidecar', async () => {
    await enter('say gale');
    await press('.stop-btn');
    await pass(1000);
    await enter('say breeze');
    await pass(1500);
  });
  // The stopped prompt is back in the field and was not sent along with breeze.
  await expectPlaces({ gale: ['written'], breeze: ['said'] });
});

it('stops the next prompt with the same button, and sends nothing that it has given back', async () => {
  await newTask();
  // Fails often enough that the turn is still trying when the stop comes, so squall has not been
  // said.
  await prompt('fail 99 times with 429, then say squall');
  await prompt('be slow for 300 seconds');
  await press('.stop-btn');
  await see('.composer-input', 'squall');
  await see('.assistant-turn-fragment', 'This');
  await see('.stop-btn');
  // This stop is for the slow prompt, which moved up from the queue. Squall, given back by the
  // first stop, must stay in the field.
  await stop();
  await expectPlaces({ squall: ['written'] });
});

it('queues by its button what a stop has given back, once somebody turns to that', async () => {
  await newTask();
  await prompt('fail 99 times with 429, then say drizzle');
  await prompt('be slow for 300 seconds');
  await press('.stop-btn');
  await see('.assistant-turn-fragment', 'This');
  // Pressing the field is what turns to the returned text; the button then queues it behind the
  // slow turn.
  await press('.composer-input', 'drizzle');
  await press('.send-btn');
  await expectPlaces({ drizzle: ['queued'] });
});

it('tells the second of two equal prompts from the first when the page is lost', async () => {
  await beginLongTurn();
  await prompt('say surf');
  await see('.queued-prompts', 'say surf');
  await hang('host-core', async () => {
    await enter('say surf');
    await losePage();
    await pass(500);
  });
  // Whether it has come to the queue before the page was lost or not, it stands in one place.
  await vi.waitFor(async () =>
    expect([
      ['queued', 'queued'],
      ['queued', 'written'],
    ]).toContainEqual(await placesOf('surf')),
  );
  // The stop in afterEach presses a button on screen, so the task that still runs has to be the
  // one shown.
  await openTask('be slow');
});

it('takes over what an earlier version was sending when it ended', async () => {
  await newTask();
  // Writes a draft under a key that begins with 'sending:' and ends with the chat, or with
  // '__home__' if none is active. It resolves when the transaction is complete, so the draft is
  // stored before the page is reloaded.
  await js(`new Promise((resolve) => {
    indexedDB.open('wexa.desktop.drafts').onsuccess = ({ target: { result } }) => {
      const writing = result.transaction('drafts', 'readwrite');
      const draft = { text: 'say driftwood', fileReferences: [] };
      const chat = document.querySelector('.thread-item.active')?.dataset.sidebarSessionRow;
      writing.objectStore('drafts').put(draft, 'sending:1767225600000:' + (chat ?? '__home__'));
      writing.oncomplete = () => (result.close(), resolve());
    };
  })`);
  await losePage();
  await see('.composer-input', 'say driftwood');
  // The prompt goes back to the field and is not sent again, as nobody can tell here whether it
  // had arrived.
  await expectPlaces({ driftwood: ['written'] });
});
