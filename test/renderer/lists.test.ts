import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());
beforeEach(() => gallery.open('lists'));

const press = async (...keys: Parameters<GalleryBrowser['page']['keyboard']['press']>[0][]) => {
  for (const key of keys) await gallery.page.keyboard.press(key);
};
const focused = () => gallery.page.evaluate('document.activeElement.textContent');

const ROWS = '.rows .list-row';
/** The first word of each row. */
const rows = () =>
  gallery.page.$$eval(ROWS, (elements) =>
    elements.map(({ textContent }) => textContent.split(' ')[0]).join(' '),
  );
const FIRST = 'Times Move Cache Import Print Ask';

/** The place of a row: its middle, or nearer to its upper edge. */
async function placeOf(row: number, from = 0.5) {
  const box = await (await gallery.page.$$(ROWS))[row]?.boundingBox();
  if (!box) throw new Error(`no row ${row}`);
  return [box.x + 40, box.y + box.height * from] as const;
}

it('drags all selected rows to the line between two others, unless Escape ends that', async () => {
  const { mouse, keyboard } = gallery.page;
  await keyboard.down('Control');
  for (const row of [2, 4]) await mouse.click(...(await placeOf(row)));
  await keyboard.up('Control');
  const dragUp = async () => {
    await mouse.move(...(await placeOf(4)));
    await mouse.down();
    await mouse.move(...(await placeOf(1, 0.2)), { steps: 3 });
    await gallery.page.waitForSelector('[data-reordering]');
  };
  await dragUp();
  await press('Escape');
  await mouse.up();
  expect(await rows()).toBe(FIRST);
  await dragUp();
  await mouse.up();
  await vi.waitFor(async () => expect(await rows()).toBe('Times Cache Print Move Import Ask'));
});

it('moves a row with the arrow keys, and leaves the focus on it', async () => {
  await gallery.page.focus(ROWS);
  await press('ArrowUp', 'ArrowDown', 'ArrowDown');
  expect(await rows()).toBe('Move Cache Times Import Print Ask');
  expect(await focused()).toMatch(/^Times/);
});

it('deletes at the second press, of which a double click is only the first', async () => {
  const { mouse } = gallery.page;
  await mouse.click(...(await placeOf(1)), { button: 'right' });
  const item = await gallery.page.waitForSelector('.context-menu.is-open .danger');
  await item?.click({ count: 2 });
  expect(await item?.evaluate(({ textContent }) => textContent)).toBe('Delete?');
  expect(await rows()).toBe(FIRST);
  // One that waits for its second press for too long wants both again.
  await vi.waitFor(async () => {
    if ((await rows()) === FIRST) await item?.click();
    expect(await rows()).toBe('Times Cache Import Print Ask');
  });
});

it('picks one of thousands while the focus stays in the field', async () => {
  await gallery.page.focus('.search-field input');
  const lit = () =>
    gallery.page.$eval('.pick-list-row.is-active', (row) => {
      const list = row.closest('.scrolls')?.getBoundingClientRect();
      const { top, bottom } = row.getBoundingClientRect();
      const isInView = list && top >= list.top - 1 && bottom <= list.bottom + 1;
      return `${row.textContent} ${isInView ? 'in view' : 'out of view'}`;
    });
  for (let page = 0; page < 30; page += 1) await press('PageDown');
  await press('ArrowUp');
  await vi.waitFor(async () => expect(await lit()).toMatch(/ 300 in view$/));
  await gallery.page.keyboard.type('tide');
  await vi.waitFor(async () => expect(await lit()).toBe('Cache the tide tables 3 in view'));
  await press('ArrowDown', 'Enter');
  await vi.waitFor(async () =>
    expect(await gallery.page.$eval('.narrow output', (output) => output.textContent)).toBe(
      'Cache the tide tables 9',
    ),
  );
});

it.each([
  ['closes a folder, then leaves it', ['ArrowLeft', 'ArrowLeft', 'ArrowLeft'], 'src'],
  ['passes what is only said', ['ArrowDown', 'ArrowDown', 'ArrowRight', 'ArrowDown'], 'quay-0.ts'],
  ['goes to the end of thousands, and to a letter', ['End', 'ArrowUp', 'r'], 'README.md'],
] as const)('the tree %s', async (_, keys, name) => {
  await gallery.page.focus('.tree [tabindex="0"]');
  await press(...keys);
  await vi.waitFor(async () => expect(await focused()).toBe(name));
});

it('gives the focus back when a sheet has gone', async () => {
  await gallery.open('settings');
  await gallery.page.locator('#sheet-trigger').click();
  const value = () => gallery.page.evaluate('document.activeElement.value');
  await vi.waitFor(async () => expect(await value()).toBe('Logbook'));
  await press('Escape');
  await gallery.page.waitForSelector('.side-sheet', { hidden: true });
  expect(await focused()).toBe('Edit MCP server');
});
