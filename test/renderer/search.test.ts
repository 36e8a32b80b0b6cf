/*
 * Tests the global search in two respects: where the keyboard's focus goes when the search
 * replaces an open menu, and which result is active while more are loaded. The paging test swaps
 * the bridge of the loaded page for one that finds `found-0` to `found-29` at once and keeps
 * `found-30` to `found-59` back until `answer` is called.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

/**
 * Each session is a minute older than the one before, also across the two halves: `found-30` gets
 * minute -30 of 1 January, which `Date` turns into 23:30 of the day before. Sorted by date, they
 * keep the order of their numbers.
 */
const PAGE = 30;

/** Finds sixty sessions, half of them at a time; the second half when \`answer\` is called. */
const MAIN_PROCESS = `
  const pageFrom = (offset) => ({
    hits: Array.from({ length: ${PAGE} }, (_, index) => {
      const id = 'found-' + (offset + index);
      const updatedAt = new Date(2026, 0, 1, 0, -offset - index).toISOString();
      return { session: { id, title: id, createdAt: updatedAt, updatedAt }, matches: [] };
    }),
    nextOffset: offset === 0 ? ${PAGE} : null,
  });
  wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    async invoke(channel, { offset } = {}) {
      if (channel !== '${IPC.invoke.sessionSearch}') return { ok: false, error: { message: 'no' } };
      if (offset > 0) await new Promise((resolve) => (answer = resolve));
      return { ok: true, data: pageFrom(offset) };
    },
  };
`;

it.each([
  ['.project-underline', '.popup'],
  ['[aria-label="Open actions for harbor-times"]', '.sidebar-floating-menu'],
])('takes the place of the open menu of %s, and gives the focus back', async (trigger, menu) => {
  const { page } = gallery;
  await gallery.open('home');
  await page.locator(trigger).click();
  // The focus has to be inside the menu first, or there would be nothing to give back.
  await page.waitForSelector(`${menu} :focus`);
  // A shortcut opens the search without a press outside the menu.
  await page.evaluate(`document.querySelector('[aria-label^="Search"]').click()`);
  await page.waitForSelector('.global-search input:focus');
  await page.waitForSelector(menu, { hidden: true });
  await page.keyboard.press('Escape');
  // The menu's item is gone, so the focus goes to what had opened the menu.
  await page.waitForSelector(`${trigger}:focus`);
});

it('goes on with the first of the results that it was asked to load', async () => {
  const { page } = gallery;
  await gallery.open('long');
  await page.evaluate(MAIN_PROCESS);
  const active = () => page.$eval('.global-search .is-active', ({ textContent }) => textContent);
  await page.locator('[aria-label^="Search"]').click();
  await page.locator('.global-search input').fill('found');
  await page.waitForFunction(
    `document.querySelector('.global-search').innerText.includes('found-29')`,
  );
  // "New task" stands before the sessions, "Load more results" behind them.
  for (let press = 0; press <= PAGE; press += 1) await page.keyboard.press('ArrowDown');
  // With "New task" as place 0, the sessions take 1 to 30, and the 31 presses end on place 31.
  expect(await active()).toBe('Load more results');
  await page.keyboard.press('Enter');
  // `answer` is set when the request for the second half begins to wait.
  await page.waitForFunction('globalThis.answer !== undefined');
  // Another Enter while the answer is out must not move the active place.
  await page.keyboard.press('Enter');
  expect(await active()).toBe('Load more results');
  await page.evaluate('answer()');
  await expect.poll(active).toContain('found-30');
});
