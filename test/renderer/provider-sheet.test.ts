/*
 * Drives the form for a new provider against a main process played in the page, which logs the
 * requests it can answer and refuses the first write of the settings. Typing a key makes the form
 * list models; saving stores the provider and then writes the settings. `openSheet` loads a new
 * document, so the log and the count of writes start from nothing in each test.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  await gallery.page.evaluateOnNewDocument(MAIN_PROCESS);
});
afterAll(() => gallery.close());

/**
 * Starts from a freshly loaded page and goes the user's way to the form, through the settings and
 * their models.
 */
async function openSheet() {
  const { page } = gallery;
  await gallery.open('long');
  await page.locator('[aria-label^="Settings"]').click();
  await page.locator('::-p-text(Models)').click();
  await page.locator('button::-p-text(Add provider)').click();
}
const typeKey = (key: string) =>
  gallery.page.locator('.provider-setup input[type="password"]').fill(key);

const { settingsGet, settingsSet, providersListModels, providersCreate, providersUpdate } =
  IPC.invoke;

/** Stores providers; the settings can't be written the first time. */
const MAIN_PROCESS = `
  asked = [];
  const provider = { id: 'made', name: 'Tessary', enabled: true, models: [], hasSecret: true };
  const answers = {
    '${settingsGet}': () => ({}),
    '${settingsSet}': (change) => {
      if (asked.filter(([name]) => name === '${settingsSet}').length === 1) throw 'The disk is full';
      return change;
    },
    '${providersListModels}': ({ apiKey }) =>
      apiKey === 'sk-slow'
        ? new Promise((resolve) => { answerSlowly = () => resolve({ models: [], source: 'remote' }); })
        : { models: [{ modelId: 'sol' }], source: 'remote' },
    '${providersCreate}': () => ({ provider }),
    '${providersUpdate}': () => ({ provider }),
  };
  wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    async invoke(channel, argument) {
      if (!answers[channel]) return { ok: false, error: { message: 'not here' } };
      asked.push([channel, argument]);
      try {
        return { ok: true, data: await answers[channel](argument) };
      } catch (message) {
        return { ok: false, error: { message } };
      }
    },
  };
`;

it('makes a provider once, also when the settings after it fail, and tells its key to nobody else', async () => {
  const { page } = gallery;
  await openSheet();
  await typeKey('sk-harbour');
  await page.waitForSelector('::-p-text(1 model found)');
  const save = page.locator('button::-p-text(Save provider)');
  await save.click();
  // A request is logged before it is answered, so the first write finds itself as the only one in
  // `asked` and fails. The provider has been stored by then.
  await page.waitForSelector('[role="alert"]::-p-text(The disk is full)');
  // The second write counts two and passes.
  await save.click();
  await page.waitForSelector('.provider-setup', { hidden: true });

  const asked = (await page.evaluate('asked')) as [string, Record<string, unknown>][];
  const stored = asked.filter(([name]) => name === providersCreate || name === providersUpdate);
  // The second save updates the provider that the first one made. Two creates would leave it there
  // twice.
  expect(stored.map(([name]) => name)).toEqual([providersCreate, providersUpdate]);
  expect(stored[0]?.[1].models).toContainEqual(expect.objectContaining({ id: 'sol' }));
  // Storing a provider and listing its models need the key. Whatever else was asked, such as the
  // writes of the settings, must not carry it.
  const others = asked.filter((call) => !stored.includes(call) && call[0] !== providersListModels);
  expect(JSON.stringify(others)).not.toContain('sk-harbour');
  expect(await page.evaluate('document.documentElement.outerHTML')).not.toContain('sk-harbour');
  // Takes the last write, since the first was refused.
  const written = asked.findLast(([name]) => name === settingsSet);
  expect(written?.[1]).toMatchObject({ defaultProviderId: 'made', defaultModelId: 'sol' });
});

it('hears no late answer to a key that has been replaced', async () => {
  const { page } = gallery;
  await openSheet();
  await typeKey('sk-slow');
  // `answerSlowly` exists only once the request with the slow key has arrived, so the key is not
  // replaced too early.
  await page.waitForFunction('typeof answerSlowly === "function"');
  await typeKey('sk-quick');
  await page.waitForSelector('::-p-text(1 model found)');
  // The late answer has no models. If it were heard, the count of one model would not stand after
  // the 100 ms.
  await page.evaluate('answerSlowly(); new Promise((resolve) => setTimeout(resolve, 100))');
  expect(await page.$('::-p-text(1 model found)')).not.toBeNull();
});
