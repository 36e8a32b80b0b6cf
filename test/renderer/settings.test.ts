/*
 * Tests that a setting survives a failed save, and that a search for a setting ends at its row.
 * The failure comes from a wrapper laid around the page's own bridge, which a flag in the page
 * switches on and off.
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
 * Refuses just the writes of settings while `isDiskFull` is set, and passes the rest on to the
 * bridge it replaces. It has to run after the page has loaded, as it needs that bridge.
 */
const refuse = `{
  const { invoke } = wexaDesktop;
  wexaDesktop.invoke = async (channel, ...given) =>
    channel === ${JSON.stringify(IPC.invoke.settingsSet)} && window.isDiskFull
      ? { ok: false, error: { code: 'INTERNAL', message: 'The disk is full' } }
      : invoke(channel, ...given);
  window.isDiskFull = true;
}`;

it('keeps what was typed when it could not be saved, and saves it at the next try', async () => {
  await gallery.open('ai');
  const { page } = gallery;
  const field = 'input[aria-label="Large paste threshold"]';
  const typed = () => page.$eval(field, (input) => input.value);
  await page.waitForSelector(field);
  await page.evaluate(refuse);
  // Three clicks select the old value, so that the typing replaces it instead of adding to it.
  await page.click(field, { count: 3 });
  await page.keyboard.type('900');
  await page.keyboard.press('Enter');
  await page.waitForSelector('.settings-row-problem');
  expect(await typed()).toBe('900');
  await page.evaluate('window.isDiskFull = false');
  // Nothing is typed again: Enter alone has to save the 900 that was refused.
  await page.focus(field);
  await page.keyboard.press('Enter');
  await page.waitForSelector('.settings-row-problem', { hidden: true });
  expect(await typed()).toBe('900');
});

it.each([
  ['smooth', 'Smooth streaming'],
  // Only a choice of the row has these words, or its help.
  ['quit app', 'Close behavior'],
  ['typewriter', 'Smooth streaming'],
])('a search for "%s" leads to the row "%s"', async (words, title) => {
  await gallery.open('home');
  const { page } = gallery;
  await page.locator('[aria-label="Search"]').click();
  await page.locator('.global-search input').fill(words);
  // The last option is taken, so the wanted row has to be the last of the settings found.
  const hit = '.global-search [aria-label="Settings"] [role="option"]:last-child';
  await page.waitForSelector(hit);
  await page.locator(hit).click();
  const row = await page.waitForSelector('.settings-anchor-flash .settings-row-name');
  expect(await row?.evaluate(({ textContent }) => textContent)).toBe(title);
  // Leading to the row must not push the whole page up.
  expect(await page.$eval('.whole-page', ({ scrollTop }) => scrollTop)).toBe(0);
});
