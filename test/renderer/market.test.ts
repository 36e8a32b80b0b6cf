/*
 * Opens the markets for skills, MCP servers and plugins in one shared gallery page and checks what
 * they show while and after their sources answer. Two of the tests care about states that pass
 * quickly, so they install an observer that records changes from the start of the document and
 * read its notes afterwards.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

/** Notes whether a market has said that it has nothing. */
const WATCH_FOR_NOTHING = `
  saidNothing = false;
  new MutationObserver(() => {
    saidNothing ||= Boolean(document.querySelector('.market .empty-state'));
  }).observe(document, { subtree: true, childList: true });
`;

/** Notes each number of entries that the market has told. */
const WATCH = `
  counts = [];
  new MutationObserver(() => {
    const count = document.querySelector('.market-pager-info')?.textContent.match(/\\d+(?= skills)/)?.[0];
    if (count && !counts.includes(count)) counts.push(count);
  }).observe(document, { subtree: true, childList: true, characterData: true });
`;

it('shows what quick sources have, and then what slow ones add', async () => {
  // The observer must be registered before `open`, since it runs only in documents created later.
  await gallery.page.evaluateOnNewDocument(WATCH);
  await gallery.open('market');
  // The list keeps each number once and in order of appearance: 63 entries from the quick sources,
  // then 153 when the slow ones have added 90. Showing nothing until everything had arrived would
  // give `153` alone.
  await vi.waitFor(async () =>
    expect(await gallery.page.evaluate('counts')).toEqual(['63', '153']),
  );
});

it('shows the description that the agent would read, not that of the list', async () => {
  await gallery.open('skills');
  await gallery.page.locator('.capability-toolbar .btn:not(.btn-primary)').click();
  await gallery.page.locator('.market-entry button').click();
  await gallery.page.locator('.market-sheet ::-p-text(word processors)').wait();
});

it('offers the next part of the servers', async () => {
  await gallery.open('mcp');
  await gallery.page.locator('.capability-toolbar .btn:not(.btn-primary)').click();
  await gallery.page.locator('.btn::-p-text(Load more)').wait();
});

it('never says that there is nothing just before it shows what there is', async () => {
  await gallery.page.evaluateOnNewDocument(WATCH_FOR_NOTHING);
  await gallery.open('plugins');
  await gallery.page.locator('[aria-controls="plugins-panel-market"]').click();
  await gallery.page.locator('.market-entry').wait();
  // The note stays true once set, so even an empty state that vanished before the first entry came
  // would be found here.
  expect(await gallery.page.evaluate('saidNothing')).toBe(false);
});
