/*
 * Checks the file tree, the file viewer, the list of changes and the width of the work panel in a
 * browser page. Several tests replace the invoke function of the page's bridge after the scene has
 * loaded, and so decide what a file or folder contains and when the answer arrives. Opening a
 * scene gives the next test a new document. Selectors that include the focus or an open state do
 * the waiting for most steps.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;

beforeAll(async () => {
  gallery = await openGallery();
});
afterAll(() => gallery.close());

const textOf = (selector: string) => gallery.page.$eval(selector, (found) => found.textContent);
/**
 * Finds a row by the text it shows, and waits for it, since rows appear once their folder has been
 * read.
 */
const pressRow = (label: string) =>
  gallery.page.locator(`.project-tree [role="treeitem"] ::-p-text(${label})`).click();

it('leads back from a file to its folder', async () => {
  const { page } = gallery;
  await gallery.open('file');
  await page.locator('.file-viewer-back').click();
  // An open folder is followed directly by its first child, so the sibling selector also shows
  // that its contents have been listed.
  const folder = '.project-tree [aria-level="1"][aria-expanded="true"]';
  await page.waitForSelector(`${folder} + [aria-level="2"]`);
  expect(await textOf(folder)).toBe('src');
});

it('takes the keyboard along into a file, and back to its row', async () => {
  const { page } = gallery;
  await gallery.open('file');
  await page.locator('.file-viewer-back').click();
  // A single row of the tree can be reached with Tab, and the arrow keys and End move on from
  // there. End leads to package.json, the last row.
  await page.focus('.project-tree [tabindex="0"]');
  await page.keyboard.press('End');
  // With the focus in the selector, the same wait covers both that the row is there and that it
  // has the keyboard.
  const row = '[role="treeitem"][title="package.json"]:focus';
  await page.waitForSelector(row);
  await page.keyboard.press('Enter');
  await page.waitForSelector('.file-viewer-back:focus');
  // The focus is on the back button now, so the same key leads back to the row it came from.
  await page.keyboard.press('Enter');
  await page.waitForSelector(row);
});

it('shows the file that a tab is called by when the panel opens again', async () => {
  const { page } = gallery;
  await gallery.open('file');
  const toggle = page.locator('[aria-label^="Toggle side panel"]');
  await page.waitForSelector('.file-viewer-back');
  await toggle.click();
  // The viewer has to be gone before the second press, or the last wait would be met by the old
  // one.
  await page.waitForFunction(`!document.querySelector('.file-viewer-back')`);
  await toggle.click();
  await page.waitForSelector('.file-viewer-back');
});

it('shows the file that was chosen last, whichever is read first', async () => {
  const { page } = gallery;
  await gallery.open('file');
  await page.locator('.file-viewer-back').click();
  // From here on any folder lists slow.txt and quick.txt. Reading slow.txt hangs until the test
  // calls readSlowOne, while quick.txt is answered at once.
  await page.evaluate(() => {
    const bridge = Reflect.get(globalThis, 'wexaDesktop');
    bridge.invoke = async (channel: string, { path }: { path: string }) => {
      if (channel.endsWith('fs/list')) {
        const entries = ['slow.txt', 'quick.txt'].map((name) => ({ name, kind: 'file', size: 1 }));
        return { ok: true, data: { entries } };
      }
      if (path.endsWith('slow.txt')) {
        await new Promise((read) => Reflect.set(globalThis, 'readSlowOne', read));
      }
      return { ok: true, data: { kind: 'text', content: `this is ${path}`, size: 1 } };
    };
  });
  // Opened anew, the folder is read anew.
  await pressRow('src');
  await pressRow('src');
  await pressRow('slow.txt');
  // The viewer is left while slow.txt is still being read, so its answer will arrive after that of
  // quick.txt.
  await page.locator('.file-viewer-back').click();
  await pressRow('quick.txt');
  await page.waitForSelector('.file-viewer-code ::-p-text(this is src/quick.txt)');
  // The late answer is let through now, and 100 ms are left for it to replace the text if it
  // wrongly could.
  await page.evaluate('readSlowOne(); new Promise((shown) => setTimeout(shown, 100))');
  expect(await textOf('.file-viewer-code .code-sheet-lines')).toBe('this is src/quick.txt');
});

it('shows a file and its folder as they are when the user comes back', async () => {
  const { page } = gallery;
  await gallery.open('file');
  // Swaps the answers of the bridge first and then sends the window a focus event, so that a
  // reading caused by the event gets the new ones. The name is passed as an argument because the
  // function runs in the page and cannot see variables of the test.
  const comeBackTo = (name: string) =>
    page.evaluate((given) => {
      Reflect.get(globalThis, 'wexaDesktop').invoke = async (channel: string) => ({
        ok: true,
        data: channel.endsWith('fs/list')
          ? { entries: [{ name: given, kind: 'file', size: 1 }] }
          : { kind: 'text', content: `by ${given}`, size: 1 },
      });
      Reflect.get(globalThis, 'dispatchEvent')(new Event('focus'));
    }, name);
  // The file is still open here, so the name shows in its content. After going back, the next name
  // shows as an entry of the folder.
  await comeBackTo('editor');
  await page.waitForSelector('.file-viewer-code ::-p-text(by editor)');
  await page.locator('.file-viewer-back').click();
  await comeBackTo('new.txt');
  await page.waitForSelector('.project-tree ::-p-text(new.txt)');
});

it('also lists what others have changed since the last commit', async () => {
  const { page } = gallery;
  await gallery.open('review');
  await page.evaluate(() => {
    const file = { path: 'notes.md', status: 'untracked', additions: 1, deletions: 0, hunks: [] };
    // Requests other than the one for the diff are refused, so the new entry can come from that
    // answer alone.
    Reflect.get(globalThis, 'wexaDesktop').invoke = async (channel: string) =>
      channel.endsWith('workspace/diff')
        ? { ok: true, data: { repo: true, clean: false, files: [file] } }
        : { ok: false, error: { code: 'UNSUPPORTED', message: channel } };
    // Somebody comes back from another program.
    Reflect.get(globalThis, 'dispatchEvent')(new Event('focus'));
  });
  await page.waitForSelector('[data-status="untracked"]');
  const summaries = await page.$$eval('.review-tab-summary', (found) =>
    found.map(({ textContent }) => textContent),
  );
  // The first summary belongs to the scene, the second to notes.md with 1 line added and 0
  // removed. Text content joins neighbouring elements without blanks, and the minus is the
  // typographic sign, not a hyphen.
  expect(summaries).toEqual(['2 recorded changes+2−2', '1 file changed+1−0since the last commit']);
});

it('goes back to its usual width after a drag that was given up', async () => {
  const { page } = gallery;
  await gallery.open('file');
  const handle = page.locator('.work-panel > .resize-handle');
  const widthOf = () => page.$eval('.work-panel', (panel) => panel.getBoundingClientRect().width);
  // Leaves the mouse button down, so the caller decides whether the drag is finished or given up.
  // The place of the handle is measured anew each time, because it moves with the width of the
  // panel.
  const drag = async (by: number) => {
    const { x, y } = await handle.map((at) => at.getBoundingClientRect().toJSON()).wait();
    await page.mouse.move(x + 2, y + 200);
    await page.mouse.down();
    await page.mouse.move(x + 2 + by, y + 200, { steps: 3 });
    // Without this wait, Escape could come before the panel knows that it is being dragged.
    await page.waitForSelector('.work-panel[data-resizing]');
  };
  await page.waitForSelector('.work-panel');
  const before = await widthOf();
  await drag(-50);
  await page.mouse.up();
  // The handle is on the left edge: 50 pixels to the left make the panel 50 wider.
  await expect.poll(widthOf).toBe(before + 50);
  await drag(30);
  // Escape goes back to the width before this drag, not to the one the panel was opened with.
  // Releasing the button afterwards must not change it again.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  await expect.poll(widthOf).toBe(before + 50);
  // A double click on the handle sets the width to 360, whatever was dragged before.
  await handle.click({ count: 2 });
  await expect.poll(widthOf).toBe(360);
});
