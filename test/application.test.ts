/*
 * Works one whole application through its real page, by typing, pressing buttons and reading what
 * is shown, and now and then through internal calls. The tests share the application and run in
 * order, so some clear the composer or stop a turn for the next, and the test of rewriting needs
 * the message and the stop that the one before it leaves behind. Several reload the page to lose
 * its memory, then look for the text that was being written. The last test restarts the
 * application, after which its page and calls must be fetched anew.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page } from '#platform';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';
import { runPlanUiProbe } from '../src/probes/index.ts';

let whole: WholeApplication;
let page: Page;

beforeAll(async () => {
  whole = await startWholeApplication();
  page = whole.page;
});

afterAll(() => whole.end());

/** The field comes a little later than the window. */
const focusComposer = () =>
  vi.waitFor(() => page.evaluate(`document.querySelector('.composer-input').focus()`));

/**
 * The helpers get a function instead of the page itself, because `page` is assigned in `beforeAll`
 * and again after the restart.
 */
const { see, answer, press, prompt, type } = createWindowUser(() => page);

/** Presses a button as soon as it can be pressed. */
const click = (label: string) =>
  vi.waitFor(() =>
    page.evaluate(`{
        const buttons = [...document.querySelectorAll('button')];
        buttons.find((button) => !button.disabled && [button.ariaLabel, button.innerText].includes(${JSON.stringify(label)})).click();
      }`),
  );

async function losePage(): Promise<void> {
  // This global lives only as long as the current document. Once `typeof isLost` gives
  // `undefined`, the new document is there; without the mark, a check could still be answered by
  // the old one.
  await page.evaluate('isLost = false');
  page.reload();
  await vi.waitFor(async () => expect(await page.evaluate('typeof isLost')).toBe('undefined'));
}

it('tells its window where the service is', async () => {
  expect(await page.evaluate('globalThis.TESSARY_SERVICE_URL')).toBe(whole.service.url);
});

it('has what was written a second before the page was lost, and the caret where it was', async () => {
  // The browser inserts the text at the caret, as typing would, so these writes also show where
  // the caret is.
  const write = (text: string) =>
    page.evaluate(`document.execCommand('insertText', false, ${JSON.stringify(text)})`);
  await focusComposer();
  await write('half a thought');
  // The caret moves from the end to just before `thought`, so `clear ` must land there and give
  // `half a clear thought`. A caret put back at the end would give `half a thoughtclear `.
  await page.evaluate(`document.getSelection().modify('move', 'backward', 'word')`);
  await new Promise((over) => setTimeout(over, 1000));
  await losePage();
  await see('.composer-input', 'half a thought');
  await write('clear ');
  await see('.composer-input', 'half a clear thought');
  // The composer is emptied because the next test types into the same one.
  await page.evaluate(`document.execCommand('selectAll'), document.execCommand('delete')`);
});

it('sends and keeps what is written once the browser has closed its database, as on a full disk', async () => {
  const origin = await page.evaluate('location.origin');
  await page.debugger.attach();
  await page.debugger.send('Storage.clearDataForOrigin', { origin, storageTypes: 'indexeddb' });
  await prompt('say all is well');
  await see('.assistant-turn-fragment', 'all is well');
  await type('.composer-input', 'and on it goes');
  // The database is back after two seconds, and has the text when the disk has it.
  const drafts = {
    securityOrigin: origin,
    databaseName: 'wexa.desktop.drafts',
    objectStoreName: 'drafts',
    skipCount: 0,
    pageSize: 10,
  };
  // The reload below may only come when the text is in the database, so the stored entries are
  // read through the debugger until it shows up.
  await vi.waitFor(async () => {
    const stored = await page.debugger.send('IndexedDB.requestData', drafts);
    expect(JSON.stringify(stored)).toContain('and on it goes');
  });
  await page.debugger.detach();
  await losePage();
  await see('.composer-input', 'and on it goes');
  await page.evaluate(`document.execCommand('selectAll'), document.execCommand('delete')`);
  await click('New task');
});

it('edits a file of an open folder at the word of a person who allows it', async () => {
  const project = join(whole.folder, 'project');
  await mkdir(project);
  // The system's folder dialog is not part of the page and cannot be pressed from there, so its
  // answer is given here.
  vi.spyOn(whole.shell.dialogs, 'open').mockResolvedValue({ paths: [project] });
  await click('Open project');
  await click('Add folder');
  await vi.waitFor(() => expect(whole.shell.dialogs.open).toHaveBeenCalled());
  await click('Create project');
  await see('.home h1', 'What can we build in project?');
  await prompt('write hello.txt with Hello');
  await see('.permission-card', 'Allow Write to run?');
  await answer('.permission-card button', 'Allow once');
  await see('.thread', 'hello.txt is written.');
  // The thread only tells that the file was written; this reads it from the disk.
  expect(await readFile(join(project, 'hello.txt'), 'utf8')).toContain('Hello');
});

it('takes prompts as fast as they are written, in their order, and keeps the end in view', async () => {
  const words = ['one', 'two', 'three', 'four'];
  // Each round waits for its prompt to be handed over, not for the reply, so prompts can pile up
  // behind a running turn.
  for (const word of words) await prompt(`say ${word}`);
  // The thread may hold older replies, so only as many as there are words are taken from its end.
  const lastReplies = `[...document.querySelectorAll('.assistant-turn-fragment')]
    .map(({ innerText }) => innerText).slice(-${words.length})`;
  await vi.waitFor(async () => expect(await page.evaluate(lastReplies)).toEqual(words));
  // This is how far the thread is from its end: a height of 2000, scrolled by 1400 in a view of
  // 600, leaves 0. `scrollTop` can be a fraction while the two heights are rounded, hence the
  // limit of 2 instead of an exact 0.
  const rest = `(({ scrollHeight, scrollTop, clientHeight }) =>
    scrollHeight - scrollTop - clientHeight)(document.querySelector('.thread-scroll'))`;
  await vi.waitFor(async () => expect(await page.evaluate(rest)).toBeLessThan(2));
});

it('lists all that was changed in a long session for review', async () => {
  const { session } = await whole.application.invokeInternal('sessionCreate', {});
  // Makes the finished tool message of one edit. The index gives it an id, a snapshot and a path
  // of its own, so index 0 becomes `edit-0` with `edit-0.ts`, the card looked for at the end.
  const edit = (_: unknown, index: number) => {
    const id = `edit-${index}`;
    const review = { messageId: id, path: `${id}.ts`, operation: 'edit', status: 'modified' };
    const counts = { version: 1, state: 'active', additions: 1, deletions: 0, hunks: [] };
    return {
      id,
      role: 'tool' as const,
      status: 'complete' as const,
      content: '',
      createdAt: new Date().toISOString(),
      toolName: 'Edit',
      toolStatus: 'success' as const,
      toolResult: {
        details: { root: 'workspace', review: { snapshotId: id, ...review, ...counts } },
      },
    };
  };
  const messages = Array.from({ length: 350 }, edit);
  // The messages are put straight into the session, which spares the test 350 turns of the agent.
  await whole.application.invokeInternal('sessionReplaceMessages', {
    sessionId: session.id,
    messages,
  });
  whole.application.events.sessions.emit({ reason: 'probe', selectSessionId: session.id });
  // Each session has a work panel of its own.
  const pane = `!!document.querySelector('[data-session-pane="${session.id}"]')`;
  await vi.waitFor(async () => expect(await page.evaluate(pane)).toBe(true));
  // The press throws while the button is missing and is tried again. The first one that works ends
  // the wait, so the panel is not toggled back.
  await vi.waitFor(() => page.evaluate(`document.querySelector('.work-panel-toggle').click()`));
  await click('Review');
  await see('.review-tab-summary', '350 recorded changes');
  await see('.review-change-card', 'edit-0.ts');
});

it('shows code in its colours once the grammar has come', async () => {
  await prompt('say Here:\n```js\nconst quay = 1;\n```');
  const keyword = `document.querySelector('.code-block .code-keyword')?.innerText`;
  // Until the highlighted word exists, the expression gives `undefined` and the wait goes on.
  await vi.waitFor(async () => expect(await page.evaluate(keyword)).toBe('const'));
});

it('has a prompt that was being sent when the page was lost', async () => {
  await prompt('say lighthouse');
  // The page is lost without waiting for a reply, so the prompt may be back in the composer or
  // already in the thread; the selector below takes either.
  await losePage();
  // It may have arrived all the same.
  await see('.composer-input, .thread', 'say lighthouse');
});

/** Keeps the drafts' database busy for as long as the page lives. Runs in the page. */
const SLOW_DISK = `indexedDB.open('wexa.desktop.drafts').onsuccess = ({ target }) => {
  const drafts = target.result.transaction('drafts', 'readwrite').objectStore('drafts');
  const goOn = () => (drafts.count().onsuccess = goOn);
  goOn();
}`;

it('has a prompt that was taken back from the queue when the page was lost', async () => {
  // The slow reply keeps the turn running, so the next prompt has to wait in the queue.
  await type('.composer-input', 'be slow for 300 seconds');
  await click('Send');
  await see('.stop-btn');
  await prompt('say breakwater');
  await see('.queued-prompts', 'say breakwater');
  // A read-write transaction stays open while it is given new requests, and other transactions on
  // that store must wait for it. A draft written after this one starts cannot get into the store
  // before the page is lost.
  await page.evaluate(SLOW_DISK);
  // Buttons that have just come into view ignore presses.
  await vi.waitFor(async () => {
    await page.evaluate(`document.querySelector('.queued-prompts [aria-label=Edit]')?.click()`);
    expect(await page.evaluate(`document.querySelector('.queued-prompts')`)).toBeNull();
  });
  await losePage();
  await see('.composer-input', 'say breakwater');
  // Clears the composer and stops the slow turn, which the next test relies on.
  await type('.composer-input', '');
  await press('.stop-btn');
});

it('has a message that was being rewritten when the page was lost', async () => {
  // Right after a stop, messages still change, and a press comes to nothing.
  const editor = `document.querySelector('.message-editor')`;
  const start = `document.querySelector('[aria-label="Edit and resend"]')`;
  await vi.waitFor(async () => {
    // The button is pressed only while no editor is open, so a repeated try leaves an open editor
    // alone.
    await page.evaluate(`if (!${editor}) ${start}?.click()`);
    expect(await page.evaluate(`Boolean(${editor})`)).toBe(true);
  });
  await type('.message-editor textarea', 'say harbour');
  await losePage();
  // What is typed into a field is in its `value` and not in the text of the page, so it is read
  // directly.
  const written = `document.querySelector('.message-editor textarea')?.value`;
  await vi.waitFor(async () => expect(await page.evaluate(written)).toBe('say harbour'));
});

it('has an answer that was being written when the page was lost', async () => {
  await type('.composer-input', 'ask me which colour');
  await press('.send-btn');
  await answer('.asktool-custom-option');
  await type('.asktool-custom-input', 'slate');
  await losePage();
  const written = `document.querySelector('.asktool-custom-input')?.value`;
  await vi.waitFor(async () => expect(await page.evaluate(written)).toBe('slate'));
});

it('hands the approval of a plan from its window to host-core', async () => {
  const { children, invokeInternal, events } = whole.application;
  if (!children.host) throw new Error('host-core is away');
  const lines: string[] = [];
  await runPlanUiProbe({
    folder: join(whole.folder, 'planned'),
    page,
    host: children.host,
    createSession: (request) => invokeInternal('sessionCreate', request),
    show: (selectSessionId, projectPath) =>
      events.sessions.emit({ reason: 'probe', selectSessionId, projectPath }),
    print: (line) => lines.push(line),
  });
  // Comparing the whole list means that a second line fails the test just as a different status
  // would.
  expect(lines).toEqual(['PLAN_UI_PROBE {"ok":true,"status":"approved"}']);
});

it('tells after a restart of the system which work was cut off', async () => {
  const { invokeInternal, quitNow } = whole.application;
  const { session } = await invokeInternal('sessionCreate', { permissionMode: 'auto' });
  await invokeInternal('agentPrompt', { sessionId: session.id, content: 'run sleep 300' });
  // Quitting waits until the session has a message; before that, there might be no work to cut
  // off.
  await vi.waitFor(async () => {
    const { session: now } = await invokeInternal('sessionGet', { id: session.id });
    expect(now?.messages.length).toBeGreaterThan(0);
  });
  quitNow();
  await whole.restart();
  // The restart brings a new page, and `page` would otherwise still be the old one.
  page = whole.page;
  await vi.waitFor(async () => {
    // `invokeInternal` from above belongs to the application that has quit, so the call is taken
    // from `whole` again.
    const { notifications } = await whole.application.invokeInternal('notificationList');
    expect(notifications).toContainEqual(
      expect.objectContaining({ sessionId: session.id, errorCode: 'TURN_INTERRUPTED' }),
    );
  });
});
