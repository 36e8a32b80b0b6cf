import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

it('a group of choices is one stop of the Tab key, and the arrows choose in it', async () => {
  await gallery.open('controls');
  const { page } = gallery;
  const chosen = () => page.$eval('[aria-label="Theme"] .active', ({ textContent }) => textContent);
  await page.focus('[aria-label="Theme"] [aria-checked="true"]');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('ArrowRight');
  await vi.waitFor(async () => expect(await chosen()).toBe('system'));
  await page.keyboard.press('Tab');
  expect(await page.$('[aria-label="Theme"] :focus')).toBeNull();
});

it('shows where the arrows lead in a question that they do not answer', async () => {
  await gallery.open('question');
  const { page } = gallery;
  await page.waitForSelector('.asktool-option');
  await page.focus('.asktool-option[tabindex="0"]');
  await page.keyboard.press('ArrowDown');
  const outline = await page.evaluate(`(({ ariaChecked }, { outlineStyle }) =>
    [ariaChecked, outlineStyle])(document.activeElement, getComputedStyle(document.activeElement))`);
  expect(outline).toEqual(['false', 'solid']);
});

it('a field is named by its label, and not by the help beside it', async () => {
  await gallery.open('controls');
  await gallery.page.locator('::-p-aria([name="Project name"][role="textbox"])').fill('tidepool');
  await gallery.page.locator('::-p-text(Project name)').click();
  expect(await gallery.page.$eval(':focus', (field) => field.value)).toBe('tidepool');
});

it('the name of a group presses nothing in it, and each field of a group is itself', async () => {
  await gallery.open('controls');
  const { page } = gallery;
  await page.locator('::-p-aria([name="Git repository"])').click();
  await page.locator('label::-p-text(Source)').click();
  expect(await page.$eval('[aria-label="Source"] .active', (item) => item.textContent)).toBe(
    'Git repository',
  );
  const ids = await page.$$eval('input', (inputs) => inputs.map(({ id }) => id).filter(Boolean));
  expect(new Set(ids).size).toBe(ids.length);
});

it('a password shows and hides at a press', async () => {
  await gallery.open('controls');
  const { page } = gallery;
  const type = () => page.$eval('.password-input input', (input) => input.type);
  expect(await type()).toBe('password');
  await page.locator('[aria-label="Show key"]').click();
  await page.waitForSelector('[aria-label="Hide key"][aria-pressed="true"]');
  expect(await type()).toBe('text');
});

it.each([
  ['light', 'no-preference', 'light'],
  ['dark', 'no-preference', 'dark'],
  ['light', 'reduce', 'light still'],
  ['dark', 'reduce', 'dark still'],
])('home shows one bird, in %s with motion %s', async (theme, value, picture) => {
  await gallery.page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value }]);
  await gallery.open('home', { theme });
  const shown = await gallery.page.$$eval('.home-mascot-logo img', (pictures) =>
    pictures.filter(({ offsetWidth }) => offsetWidth > 0).map(({ className }) => className),
  );
  await gallery.page.emulateMediaFeatures([]);
  expect(shown).toEqual([picture]);
});

describe('the handle between two panes', () => {
  beforeEach(() => gallery.open('turn'));
  const expectWidth = (width: number) =>
    vi.waitFor(async () =>
      expect(await gallery.page.$eval('.sidebar', (pane) => pane.offsetWidth)).toBe(width),
    );

  const drag = async (to: number) => {
    const { mouse } = gallery.page;
    await mouse.move(275, 300);
    await mouse.down();
    await mouse.move(to, 300, { steps: 3 });
  };

  it('resizes them within their bounds, and gives up at Escape', async () => {
    const { mouse, keyboard } = gallery.page;
    await drag(335);
    await mouse.up();
    await expectWidth(335);
    await mouse.move(335, 300);
    await mouse.down();
    await mouse.move(900, 300);
    await expectWidth(520);
    await keyboard.press('Escape');
    await expectWidth(335);
    await mouse.up();
    await expectWidth(335);
  });

  it('answers to the arrows', async () => {
    await gallery.page.focus('[role="separator"][aria-orientation="vertical"]');
    await gallery.page.keyboard.press('Home');
    await expectWidth(240);
    await gallery.page.keyboard.press('ArrowRight');
    await expectWidth(256);
  });
});
