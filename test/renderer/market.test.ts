import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

it('shows what quick sources have, and then what slow ones add', async () => {
  await gallery.open('market');
  await gallery.page.waitForSelector('.market-pager-info');
  const count = () =>
    gallery.page.$eval('.market-pager-info', ({ textContent }) => textContent?.split('·')[1]);
  await vi.waitFor(async () => expect(await count()).toBe(' 63 skills'));
  await vi.waitFor(async () => expect(await count()).toBe(' 153 skills'));
});
