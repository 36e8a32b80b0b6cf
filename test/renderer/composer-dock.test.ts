/*
 * Tests the dock by itself, with the real store and shortcuts but a faked bridge. `PAGE` is the
 * source of a small program that is bundled once and put into a freshly opened page before each
 * test, so the queue, the questions and the recorded calls start anew each time. Some answers of
 * its bridge are promises that a test settles through functions on `window`, such as `store` and
 * `listCommands`, which lets it act while a call is under way. The tests press and type from
 * outside, then read either the elements or the arrays in which the bridge keeps what it was
 * given.
 */
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

/**
 * The dock of a session that has two questions, and two prompts in its queue. Changes of its model
 * are stored when the test says so.
 */
const PAGE = `
import { createRoot } from 'react-dom/client';
import { installShortcuts } from '#renderer/commands';
import { useAppStore } from '#renderer/store';
import { IPC } from '#shared/ipc';
import { ComposerDock } from './index.ts';

installShortcuts();

const sent = [];
const queue = ['first', 'second'].map((content) => ({
  id: content, sessionId: 's', content, createdAt: '', priority: undefined,
}));
const provider = {
  id: 'p', name: 'Provider', enabled: true, hasSecret: true,
  models: [{ id: 'large', thinkingLevels: ['low', 'high'] }, { id: 'small', thinkingLevels: [] }],
};
const session = {
  id: 's', mode: 'agent', permissionMode: 'ask',
  providerId: 'p', modelId: 'large', thinkingLevel: 'low',
};
window.configured = [];
const answers = {
  [IPC.invoke.sessionConfigure]: (id, change) =>
    new Promise((resolve) => {
      window.configured.push(change);
      window.store = () => resolve({ ok: true, data: { session: { ...session, ...change } } });
    }),
  // The first answer gets lost on its way.
  [IPC.invoke.askToolResolve](answer) {
    sent.push(answer.answers);
    return sent.length > 1 ? { ok: true, data: {} } : { ok: false, error: { code: 'X', message: 'Lost' } };
  },
  [IPC.invoke.agentQueueRemove]({ turnId }) {
    queue.splice(queue.findIndex((entry) => entry.id === turnId), 1);
    return { ok: true, data: {} };
  },
  [IPC.invoke.composerCommands]: () =>
    new Promise((resolve) => {
      const commands = [{ name: 'plan-mode', kind: 'builtin', title: 'Plan', id: 'builtin.mode.plan' }];
      window.listCommands = () => resolve({ ok: true, data: { commands } });
    }),
  [IPC.invoke.agentQueueList]: () => ({ ok: true, data: { entries: queue } }),
  // The agent takes its time to begin.
  [IPC.invoke.plansResolve]: () => new Promise(() => {}),
  [IPC.invoke.agentSteer]: () => ({ ok: true, data: { accepted: true } }),
  [IPC.invoke.agentPrompt]: () => ({ ok: true, data: { turnId: 't' } }),
};
window.asked = [];
window.wexaDesktop = {
  platform: 'linux',
  on: () => () => {},
  async invoke(channel, ...given) {
    window.asked.push(channel);
    const answer = answers[channel]?.(...given);
    return answer ?? { ok: false, error: { code: 'UNSUPPORTED', message: channel } };
  },
};
const ask = { question: 'Which way?', options: ['Left', 'Right'] };
useAppStore.setState({
  activeSessionId: 's',
  sessions: [session, { ...session, id: 'other' }],
  providers: [provider],
  pendingAsks: { s: [{ requestId: 'a', sessionId: 's', toolCallId: 'c', questions: [ask, ask] }] },
  queuedPrompts: {
    s: queue.map((entry) => ({ ...entry, draft: { text: entry.content, fileReferences: [] } })),
  },
});
window.sentAnswers = sent;
window.submitPlan = () => {
  const s = { id: 'plan', sessionId: 's', status: 'pending', kind: 'plan', plan: 'Look.', title: 'Tides' };
  useAppStore.setState({ pendingPlans: { s }, planCheckpoints: { s } });
};
window.begin = () => {
  const s = { isRunning: true, pendingToolConfirmations: 0, currentTurnId: 't' };
  useAppStore.setState({ runningSessions: { s: true }, agentStatuses: { s } });
};
window.askAgain = () => {
  const request = { requestId: 'b', sessionId: 's', toolCallId: 'd', questions: [ask] };
  useAppStore.setState({ pendingAsks: { s: [request] } });
};
window.showSession = (id) => useAppStore.setState({ activeSessionId: id });
const root = document.createElement('main');
document.body.replaceChildren(root);
createRoot(root).render(<ComposerDock />);
`;

let gallery: GalleryBrowser;
let script = '';

beforeAll(async () => {
  gallery = await openGallery();
  // Source given by `stdin` has no place of its own, so `resolveDir` decides what './index.ts' in
  // `PAGE` means. Nothing is written to disk, yet `outdir` gives the outputs names, by which the
  // script is picked out below. `process` does not exist in a browser, hence the `define`.
  const { outputFiles } = await build({
    stdin: {
      contents: PAGE,
      loader: 'tsx',
      resolveDir: fileURLToPath(new URL('../../src/renderer/composer', import.meta.url)),
    },
    outdir: 'page',
    write: false,
    bundle: true,
    format: 'iife',
    jsx: 'automatic',
    loader: { '.svg': 'text', '.woff2': 'empty' },
    define: { 'process.env.NODE_ENV': '"development"' },
  });
  script = outputFiles.find(({ path }) => path.endsWith('.js'))?.text ?? '';
  // Without this, a content policy of the page could block the script that is added inline. It
  // counts from the next navigation on, so it is set before any page opens.
  await gallery.page.setBypassCSP(true);
});
afterAll(() => gallery.close());

beforeEach(async () => {
  await gallery.open('controls');
  // Storage belongs to the origin of the page, so this comes after `open`. It comes before the
  // script, or the dock could start with something the test before has left.
  await gallery.page.evaluate('sessionStorage.clear()');
  await gallery.page.addScriptTag({ content: script });
  await gallery.page.waitForSelector('.asktool-card');
  await guardIsOpen();
});

/** A card takes no press in its first moment. */
const guardIsOpen = () => new Promise((open) => setTimeout(open, 550));

const textOf = (selector: string) =>
  gallery.page.$$eval(selector, (elements) => elements.map(({ textContent }) => textContent));

it('keeps what was answered when the answer gets lost, and sends it again', async () => {
  const { page } = gallery;
  const sent = () => page.evaluate('window.sentAnswers');
  await page.click('.asktool-option');
  await page.click('.asktool-card .btn-primary');
  await guardIsOpen();
  await page.click('.asktool-custom-option');
  await page.keyboard.type('Straight on');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.asktool-custom-input:not(:disabled)');
  // The bridge records the answers before it reports the first call as lost, so there is one entry
  // although the sending failed. It holds one list for each question.
  expect(await sent()).toEqual([[['Left'], ['Straight on']]]);
  // Nothing is chosen or typed again, so the second entry can equal the first only if the card has
  // kept both answers.
  await page.click('.asktool-card .btn-primary');
  await page.waitForSelector('.asktool-card', { hidden: true });
  expect(await sent()).toEqual([
    [['Left'], ['Straight on']],
    [['Left'], ['Straight on']],
  ]);
});

it('takes a double click for one press', async () => {
  const { page } = gallery;
  await page.click('.asktool-card .btn-primary', { count: 2, delay: 20 });
  // The first press has gone on from question 1. Had the second counted too, it would have left
  // question 2 as well.
  expect(await textOf('.asktool-indicators > span')).toEqual(['Question 2 of 2']);
  // Both presses in the page itself: on a busy machine, two from here are no double click.
  await page.evaluate(`(async () => {
    const press = () => document.querySelector('.queued-prompts > li:first-child > button').click();
    press();
    await new Promise(requestAnimationFrame);
    press();
  })()`);
  await guardIsOpen();
  // The button is looked up anew for each press, so once 'first' is gone, the second press lands
  // on the one of 'second'. That entry must survive it.
  expect(await textOf('.queued-prompt-text')).toEqual(['second']);
});

it('takes what is written or pasted after a press beside the field', async () => {
  const { page } = gallery;
  const press = () => page.click('.queued-prompts .queued-prompt-actions button');
  await press();
  // The shortcut alone has to bring the focus to the field. The text expected further down
  // contains nothing from this paste.
  await page.keyboard.down('Control');
  await page.keyboard.press('v');
  await page.keyboard.up('Control');
  await page.waitForSelector('.composer-input:focus');
  await press();
  await page.keyboard.type('go on');
  expect(await textOf('.composer-input')).toEqual(['go on']);
  // Who has come to a button by keys stays there.
  await page.keyboard.press('Tab');
  await page.keyboard.type('x');
  expect(await textOf('.composer-input')).toEqual(['go on']);
});

it('tells the agent that asks what is written, and before that what was chosen', async () => {
  const { page } = gallery;
  await page.evaluate('window.begin()');
  await page.click('.asktool-option');
  // Where no option begins like this, the words go to the field.
  await page.keyboard.type('Back home');
  await guardIsOpen();
  await page.keyboard.press('Enter');
  const sent = () => page.evaluate('window.sentAnswers');
  // The null stands for the second question, which was left open when Enter was pressed.
  await expect.poll(sent).toEqual([[['Left'], null]]);
  // The first answer was lost, so the agent is still asking. The words must wait until the choice
  // has arrived.
  expect(await page.evaluate('window.asked')).not.toContain(IPC.invoke.agentSteer);
  // Enter is pressed until the words have gone out, as a single press might come too early. The
  // count of answers below makes sure that the repeated presses sent the choice only once more.
  await vi.waitFor(async () => {
    await page.keyboard.press('Enter');
    expect(await page.evaluate('window.asked')).toContain(IPC.invoke.agentSteer);
  });
  expect(await sent()).toEqual([
    [['Left'], null],
    [['Left'], null],
  ]);
  // The words went straight to the running turn, so the queue has no third entry.
  expect(await textOf('.queued-prompt-text')).toEqual(['first', 'second']);
});

it('queues what is sent in the moment in which a question comes up', async () => {
  const { page } = gallery;
  await page.evaluate('window.begin()');
  await page.click('.composer-input');
  await page.keyboard.type('Back home');
  // Both happen in one script, so the press falls on a button that was drawn before the new
  // question was. The handler cannot rely on what was drawn and has to look at the present state.
  await page.evaluate(`window.askAgain(), document.querySelector('.send-btn').click()`);
  // The bridge has no answer for this channel and refuses it, but it records every call first,
  // which is enough here.
  await expect.poll(() => page.evaluate('window.asked')).toContain(IPC.invoke.agentQueuePush);
  expect(await page.evaluate('window.asked')).not.toContain(IPC.invoke.agentSteer);
  expect(await textOf('.asktool-card h2')).toEqual(['Which way?']);
});

it('takes another model once the level of the first is stored', async () => {
  const { page } = gallery;
  const configured = () => page.evaluate('window.configured');
  await page.click('.model-chip');
  await page.locator('.model-menu input[type="range"]').wait();
  await page.focus('.model-menu input[type="range"]');
  // The model has the levels 'low' and 'high' and the session starts at 'low', so one step to the
  // right gives 'high'.
  await page.keyboard.press('ArrowRight');
  const level = { mode: 'agent', providerId: 'p', modelId: 'large', thinkingLevel: 'high' };
  expect(await configured()).toEqual([level]);

  await page.click('.composer-menu-entry');
  await page.locator('.model-menu input[type="search"]').fill('sma');
  await page.keyboard.press('Enter');
  // Time in which a second change could wrongly go out while the first is still unanswered.
  await guardIsOpen();
  expect(await configured()).toEqual([level]);
  // `store` belongs to the latest call. The second call replaces it, so the test must see that
  // call recorded before it calls `store` again, or it would settle the first one twice.
  await page.evaluate('window.store()');
  await vi.waitFor(async () =>
    expect(await configured()).toEqual([
      level,
      { mode: 'agent', providerId: 'p', modelId: 'small', thinkingLevel: 'off' },
    ]),
  );
  // The model 'small' has no thinking levels, so its change carries 'off', and the chip then shows
  // the name alone.
  await page.evaluate('window.store()');
  await vi.waitFor(async () => expect(await textOf('.model-chip')).toEqual(['small']));
});

it('changes no session that was opened while the commands were looked up', async () => {
  const { page } = gallery;
  await page.focus('.composer-input');
  await page.keyboard.type('/plan-mode');
  await page.keyboard.press('Enter');
  // The mark shows that the command is waiting for the list, which the bridge holds back until
  // `listCommands` is called.
  await page.waitForSelector('[data-send-pending]');
  // One script does both, so the other session is already open when the list arrives. The command
  // must not change the mode of that one.
  await page.evaluate("window.showSession('other'); window.listCommands()");
  await guardIsOpen();
  expect(await page.evaluate('window.configured')).toEqual([]);
  await page.evaluate("window.showSession('s')");
  // The command was not carried out, so its text has to be back in the session in which it was
  // written.
  await vi.waitFor(async () => expect(await textOf('.composer-input')).toEqual(['/plan-mode']));
});

it('sends a prompt with a double click, and does not stop its answer', async () => {
  const { page } = gallery;
  // This session has no questions and no queue, so what is sent starts a turn of its own.
  await page.evaluate("window.showSession('other')");
  await page.focus('.composer-input');
  await page.keyboard.type('the tides');
  // After the first press a stop button can take the place of this one, under a pointer that has
  // not moved. The second press must not set it off.
  await page.locator('.send-btn:enabled').click({ count: 2, delay: 60 });
  await page.waitForSelector('.stop-btn');
  await guardIsOpen();
  const asked = (await page.evaluate('window.asked')) as string[];
  // The filter also lets through channels for aborting, so a stop would show up as a further
  // entry.
  expect(asked.filter((channel) => /prompt|abort/.test(channel))).toEqual([IPC.invoke.agentPrompt]);
});

it('leaves the keyboard to the next prompt while a plan that was approved by key begins', async () => {
  const { page } = gallery;
  await page.evaluate('window.submitPlan()');
  await page.waitForSelector('.plan-approval-bar');
  // The bar may not take a press at first, so focus and Enter are tried again until the button is
  // disabled. As the bridge never answers the approval, it is still under way during the steps
  // below.
  await vi.waitFor(async () => {
    await page.focus('.plan-approval-approve-main:not(:disabled)');
    await page.keyboard.press('Enter');
    expect(await page.$('.plan-approval-approve-main:disabled')).not.toBeNull();
  });
  // A disabled button can no longer take keys, so the focus has to move on to the field without a
  // press.
  await page.waitForFunction(`document.activeElement.matches('.composer-input')`);
  await page.keyboard.type('and then');
  expect(await textOf('.composer-input')).toEqual(['and then']);
});
