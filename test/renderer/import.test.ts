import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  await gallery.page.evaluateOnNewDocument(MAIN_PROCESS);
});
afterAll(() => gallery.close());
beforeEach(() => gallery.open('import'));

/** Has ten thousand chats of other tools, and takes over any but one. */
const MAIN_PROCESS = `
  asked = [];
  const taken = new Set(['9']);
  answers = {
    '${IPC.invoke.sessionImportScan}': () => ({
      sessions: Array.from({ length: 10_000 }, (_, index) => ({
        source: index % 2 ? 'codex' : 'wexa',
        externalId: String(index),
        title: 'Chat ' + index,
        projectPath: index % 3 ? '/work/project-' + (index % 3) : null,
        updatedAt: '2026-03-30T12:00:00Z',
        messageCount: 2,
        ...(taken.has(String(index)) && { isKnown: true }),
      })),
    }),
    '${IPC.invoke.sessionImportRun}': (selections) => {
      asked.push(selections);
      for (const { externalId } of selections) if (externalId !== '2') taken.add(externalId);
      const failures = [{ name: 'Chat 2', error: 'The file is gone' }];
      return { imported: selections.length - 1, skipped: 0, failed: 1, failures };
    },
  };
  wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    invoke: async (channel, argument) =>
      answers[channel]
        ? { ok: true, data: answers[channel](argument) }
        : { ok: false, error: { message: 'not here' } },
  };
`;

const textOf = (selector: string) => gallery.page.$eval(selector, (element) => element.textContent);
const scan = async () => {
  await gallery.page.locator('.import-idle .btn').click();
  await gallery.page.waitForSelector('.import-row');
};

it('takes over what was chosen, says what failed, and marks what is there now', async () => {
  const { page } = gallery;
  await scan();
  await page.locator('[aria-label="Wexa"] .import-row:nth-child(1)').click();
  await page.locator('[aria-label="Wexa"] .import-row:nth-child(2)').click();
  await page.locator('.import-toolbar .btn-primary:enabled').click();
  await page.waitForSelector('.import-view .notice');
  expect(await textOf('.import-view .notice')).toContain('Chat 2: The file is gone');
  expect(await page.evaluate('asked')).toEqual([
    [
      { source: 'wexa', externalId: '0' },
      { source: 'wexa', externalId: '2' },
    ],
  ]);
  await page.waitForFunction(
    `document.querySelector('.import-row.is-known input:disabled') && !document.querySelector('.import-row :checked')`,
  );
});

it('lists the projects of the chats before the last of them is there', async () => {
  const { page } = gallery;
  await page.evaluate(`answers['${IPC.invoke.sessionImportRun}'] = () => new Promise(() => {})`);
  await scan();
  await page.locator('[aria-label="Wexa"] .import-row:nth-child(2)').click();
  await page.locator('.import-toolbar .btn-primary:enabled').click();
  await page.waitForFunction(`JSON.stringify(localStorage).includes('/work/project-2')`);
});

it('chooses whole groups without what is there already, and draws only what is in sight', async () => {
  const { page } = gallery;
  await scan();
  await page.locator('[aria-label="Select all sessions in Codex"]').click();
  await page.waitForFunction(`document.querySelector('.import-found').innerText.includes('4999')`);
  expect(await page.$$eval('.import-row', (rows) => rows.length)).toBeLessThan(200);
  await page.$eval('.settings-content', (pane) => pane.scrollTo(0, pane.scrollHeight));
  await page.waitForFunction(`document.body.innerText.includes('Chat 9999')`);
  expect(await page.$$eval('.import-row', (rows) => rows.length)).toBeLessThan(200);
});
