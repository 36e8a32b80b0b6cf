/*
 * Drives the phone dialog in a gallery page whose bridge is a script inside that page. The tests
 * steer it through globals: `window.link` is the state that a status request reports,
 * `window.calls` lists what was asked, and `window.slowly` can hold a status answer back. The
 * script runs anew in each document, so `gallery.open` before each test puts the link back to
 * `disconnected`.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { eventually } from '#test/eventually';
import { answerRequests, type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

/** A main process whose phone link is what `window.link` says. Runs in the page. */
const bridge = `{
  window.link = { phase: 'disconnected', busy: false, approvalRequired: false };
  window.calls = [];
  const projects = [{ path: '/harbor-times', name: 'harbor-times' }];
  const answers = {
    async status() {
      const status = { ...window.link };
      await window.slowly;
      return { status, projects };
    },
    pair: (projectPath) => Object.assign(window.link, { phase: 'pairing', projectPath }),
    disconnect: () => Object.assign(window.link, { phase: 'disconnected' }),
    cancelPairing() {
      throw new Error('it hangs');
    },
  };
  ${answerRequests('phone')}
}`;

beforeAll(async () => {
  gallery = await openGallery();
  // Takes effect from the next document on, so it has to be registered before the first
  // `gallery.open`.
  await gallery.page.evaluateOnNewDocument(bridge);
});
afterAll(() => gallery.close());
beforeEach(async () => {
  await gallery.open('turn');
  await gallery.page.locator('[data-nav="phone"]').click();
  await gallery.page.locator('#phone-dialog select').wait();
});

const dialog = async () =>
  String(await gallery.page.evaluate(`document.querySelector('#phone-dialog')?.innerText ?? ''`));
const expectDialog = (text: string) =>
  eventually(async () => expect(await dialog()).toContain(text));

it('keeps to what was pressed last, and the keyboard to its place', async () => {
  const { page } = gallery;
  /** The dialog goes by this clock; on a busy machine, two presses may be far apart. */
  const setClock = (ms: number) => page.evaluate(`performance.now = () => ${ms}; 0`);
  await page.select('#phone-dialog select', '/harbor-times');
  // A question about the state is on its way, and answered late.
  await page.evaluate('window.slowly = new Promise((go) => { window.go = go; }); calls.length = 0');
  // A status answer copies the link before it waits for `slowly`, so this one will report
  // `disconnected` however late it arrives.
  await page.waitForFunction('calls.length > 0');
  await page.focus('.phone-actions .btn');
  // With the clock standing still, both Enter presses fall on the same millisecond.
  await setClock(1e6);
  await page.keyboard.press('Enter');
  // A second press that belongs to the first ends nothing.
  await page.keyboard.press('Enter');
  await expectDialog('Scan with WeChat');
  await page.evaluate('window.go()');
  // An ignored answer leaves no trace to wait for, so the stale one gets 100 ms to do its harm.
  await new Promise((passed) => setTimeout(passed, 100));
  expect(await dialog()).toContain('Scan with WeChat');
  // A million milliseconds after the first press, Enter counts as a press of its own and
  // disconnects.
  await setClock(2e6);
  await page.keyboard.press('Enter');
  await expectDialog('Not connected');
  expect(await page.evaluate(`window.calls.filter((name) => name !== 'status')`)).toEqual([
    'pair',
    'disconnect',
  ]);
});

it('closes also when the pairing can not be given up, and says so', async () => {
  await gallery.page.keyboard.press('Escape');
  // The helper gives an empty string once the dialog has left the page.
  await eventually(async () => expect(await dialog()).toBe(''));
  // The bridge throws this text from `cancelPairing`, and it is sought in the whole body because
  // the dialog is gone by then.
  await eventually(async () =>
    expect(await gallery.page.evaluate('document.body.innerText')).toContain('it hangs'),
  );
});

it('leads to the account that it lacks', async () => {
  await gallery.page.evaluate(`Object.assign(window.link, { phase: 'error', error: 'account' })`);
  // Nothing was pressed, so the new phase can reach the dialog only by a later status request.
  await expectDialog('Sign in and activate a subscription');
  await gallery.page.locator('.phone-status .btn').click();
  await eventually(async () =>
    expect(await gallery.page.evaluate(`document.querySelectorAll('dialog[open]').length`)).toBe(2),
  );
});
