/*
 * Checks how the application window treats the user's place in it: what lies on top after start,
 * and what becomes of scroll position, drafts and keyboard focus when pages, tabs and panes
 * change. Each test opens the gallery scene it needs in a page shared by all. Changes to the page
 * itself, such as its window size or an injected script, outlast a scene and are therefore undone
 * at the end. Most states are polled, since the page reacts some time after a key or click.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

it('takes presses as soon as it is there, also on a busy machine', async () => {
  // The injected clock says 0 until the workplace exists and 500 from then on. Once the gallery is
  // ready, the script waits 100 ms of real time and notes which element lies on top at one point.
  // A splash still in the way would be noted instead of the workplace.
  const { page } = gallery;
  // The page has been at work for half a second when it draws its first frame.
  const { identifier } = await page.evaluateOnNewDocument(`
    performance.now = () => (document.querySelector('.workplace') ? 500 : 0);
    new MutationObserver((_, watch) => {
      if (!document.querySelector('[data-gallery-ready]')) return;
      watch.disconnect();
      setTimeout(() => {
        onTop = document.elementFromPoint(600, 400).closest('.workplace, .startup-splash').className;
      }, 100);
    }).observe(document, { attributes: true, subtree: true });
  `);
  await gallery.open('long');
  // Later tests share this page and would otherwise load their scenes under the false clock.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  // The value is undefined until the timer in the page has fired, hence the polling.
  await expect.poll(() => page.evaluate('globalThis.onTop')).toBe('workplace');
});

it('finds the chat as it was left under the settings', async () => {
  const { page } = gallery;
  // The low window leaves the thread enough overflow to be scrolled to 100.
  await page.setViewport({ width: 1200, height: 500 });
  await gallery.open('long');
  await page.waitForSelector('.session-pane [data-scroll-owner]');
  await page.locator('.composer-input').fill('half a thought');
  // A wheel event made by a script does not scroll anything, so the position is set separately
  // after it. The thread is kept in a global of the page, where the state function finds it again.
  await page.evaluate(`
    thread = document.querySelector('.session-pane [data-scroll-owner]');
    thread.dispatchEvent(new WheelEvent('wheel', { deltaY: -300, bubbles: true }));
    thread.scrollTop = 100;
  `);
  // The first entry is false if the thread has been taken out of the document. The test thus asks
  // for the very same element, not for a new one scrolled to the same place.
  const state = () =>
    page.evaluate(`[
      thread.isConnected && Math.round(thread.scrollTop),
      document.querySelector('.composer-input').textContent,
      getComputedStyle(document.querySelector('.workplace')).visibility,
    ]`);
  await expect.poll(state).toEqual([100, 'half a thought', 'visible']);

  await page.locator('[aria-label^="Settings"]').click();
  await page.waitForSelector('.settings-pane h1');
  // Under the settings the workplace is merely invisible: its elements, scroll position and draft
  // are all still there.
  expect(await state()).toEqual([100, 'half a thought', 'hidden']);
  await page.keyboard.press('Escape');
  await page.waitForSelector('.settings-pane', { hidden: true });
  expect(await state()).toEqual([100, 'half a thought', 'visible']);
  // The window size belongs to the shared page and would carry over into the tests that follow.
  await page.setViewport({ width: 1200, height: 800 });
});

it('moves and closes the tabs of the work panel by keyboard', async () => {
  await gallery.open('plan');
  const { page } = gallery;
  // Lists the tabs from left to right and marks the one that has the focus with a star.
  const tabs = () =>
    page.evaluate(`[...document.querySelectorAll('[role="tab"]')].map(
      (tab) => tab.textContent + (tab === document.activeElement ? ' *' : ''),
    )`);
  await page.locator('.work-panel [aria-label="New"]').click();
  await expect.poll(tabs).toEqual(['tide-cache.md', 'New']);
  await page.focus('[role="tab"][aria-selected="true"]');
  // With Alt held down the arrow moves the tab itself: New goes from second place to first and
  // keeps the focus.
  await page.keyboard.down('Alt');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.up('Alt');
  await expect.poll(tabs).toEqual(['New *', 'tide-cache.md']);
  // Without Alt the arrow moves the focus alone. From the first tab it goes round to the last.
  await page.keyboard.press('ArrowLeft');
  await expect.poll(tabs).toEqual(['New', 'tide-cache.md *']);
  // Delete closes the focused tab and hands the focus to the one that remains, so the next Delete
  // needs no new focus.
  await page.keyboard.press('Delete');
  await expect.poll(tabs).toEqual(['New *']);
  await page.keyboard.press('Delete');
  await expect.poll(tabs).toEqual([]);
  // With no tab left, the focus has to land on a control rather than fall back to the body.
  expect(await page.evaluate('document.activeElement.ariaLabel')).toBe('New');
});

it('hands the keyboard on when the page or pane that has it goes', async () => {
  await gallery.open('plan');
  const { page } = gallery;
  // Names the focused element by its label, or by its class where it has none.
  const focused = () =>
    page.evaluate(`(({ ariaLabel, className }) => ariaLabel ?? className)(document.activeElement)`);
  // Waits for the element first, since many of the targets appear only after the key press before.
  const focus = async (selector: string) => (await page.waitForSelector(selector))?.focus();
  // The label is read from the page, so the later comparisons do not depend on its wording.
  const composer = await page.$eval('.composer-input', ({ ariaLabel }) => ariaLabel);
  await focus('.work-panel [role="tab"]');
  await page.keyboard.press('Delete');
  await expect.poll(focused).toBe('New');
  await focus('.work-panel-launcher button');
  await page.keyboard.press('Enter');
  // The launcher button goes away with the launcher. It is enough that the focus is somewhere
  // within the panel afterwards.
  await expect.poll(() => page.$('.work-panel :focus')).not.toBeNull();

  await focus('[aria-label^="Settings"]');
  await page.keyboard.press('Enter');
  await focus('[data-nav="back-to-app"]');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe(composer);
  // The button disappears together with the sidebar it collapses. In a conversation the composer
  // takes over the keyboard.
  await focus('[aria-label="Collapse sidebar"]');
  await page.keyboard.press('Enter');
  await expect.poll(focused).toBe(composer);

  await gallery.open('plugins');
  await focus('[aria-label="Collapse sidebar"]');
  await page.keyboard.press('Enter');
  // On the plugins page the focus goes to the button that brings the sidebar back.
  await expect.poll(focused).toBe('Expand sidebar');
});

it('keeps a scheduled task that is half written while another page is shown', async () => {
  await gallery.open('plugins');
  const { page } = gallery;
  const title = '.task-form-title';
  // Fails while there is no title field, so a caller has to wait for the form or poll.
  const titled = () => page.evaluate(`document.querySelector('${title}').value`);
  const go = (target: string) => page.locator(`[data-nav="${target}"]`).click();
  await go('scheduled');
  await page.locator('::-p-text(Create task)').click();
  await page.locator(title).fill('Water the plants');
  await go('plugins');
  // Waiting for a row of the other page makes sure that the form has really been left before going
  // back.
  await page.waitForSelector('.plugins-row');
  await go('scheduled');
  await page.waitForSelector(title);
  expect(await titled()).toBe('Water the plants');

  // Each form has its own draft, and forgets it when it is closed.
  await page.locator('.list-page-row [aria-label^="Edit"]').click();
  // The task being edited has a title of its own. Going back to the new task then brings its draft
  // out again.
  await expect.poll(titled).not.toBe('Water the plants');
  await page.locator('::-p-text(Create task)').click();
  await expect.poll(titled).toBe('Water the plants');
  // Cancel ends the draft, unlike changing the page or the form: the next new task starts with an
  // empty title.
  await page.locator('.task-form ::-p-text(Cancel)').click();
  await page.locator('::-p-text(Create task)').click();
  await expect.poll(titled).toBe('');
});

it('lets questions and queue scroll in a window too low for them', async () => {
  const { page } = gallery;
  await page.setViewport({ width: 616, height: 411 });
  await gallery.open('question');
  await page.waitForSelector('.asktool-card');
  // Focusing makes the browser scroll the field into view. The main pane must not be pushed up by
  // that, which its top at 0 shows.
  await page.focus('.composer-input');
  const top = (selector: string) =>
    page.$eval(selector, (element) => Math.round(element.getBoundingClientRect().top));
  expect(await top('.main-pane')).toBe(0);
  // Once the dock is scrolled to its beginning, the top of the card has to be within reach, at 44
  // pixels or lower.
  await page.$eval('.composer-dock', (dock) => dock.scrollTo(0, 0));
  expect(await top('.asktool-card')).toBeGreaterThanOrEqual(44);
  await page.setViewport({ width: 1200, height: 800 });
});
