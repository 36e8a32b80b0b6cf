/*
 * Drives the plugins page against a main process played inside the page, whose slow answers stay
 * pending until a test releases them, in whatever order it likes. Its `invoke` logs each request
 * in `asked`; a slow one also leaves its resolver in `waiting`, under the channel joined with the
 * JSON of the argument, and `answer` finds it by the same key. Each test opens a new document, so
 * both start empty. The tests then judge by the page's text or by what was asked.
 */
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
beforeAll(async () => {
  gallery = await openGallery();
  // `MAIN_PROCESS` is declared further down, which works because this hook runs after the whole
  // module has been evaluated.
  await gallery.page.evaluateOnNewDocument(MAIN_PROCESS);
});
afterAll(() => gallery.close());
beforeEach(() => gallery.open('plugins'));

/**
 * The script is plain text for the page and can't import, so the channel names are written into it
 * when the module loads. They have to be declared above it.
 */
const {
  marketSearch,
  marketGetDetail,
  marketCheckUpdates,
  pluginCreateFromTemplate,
  pluginLoadDevConfirm,
} = IPC.invoke;

/** A market whose answers come when the test says so: `answer(channel, argument)`. */
const MAIN_PROCESS = `
  asked = [];
  waiting = new Map();
  answer = (channel, argument) => waiting.get(channel + JSON.stringify(argument))();
  const offer = (id, name) => ({
    id, name, author: 'Ebb', description: '', latestVersion: '1.0.0', categories: [],
    permissionSummary: ['notify'], permissions: ['notify'], versions: [], installable: true,
  });
  const bell = offer('bell', 'Bell');
  const horn = offer('horn', 'Horn');
  const answers = {
    '${marketSearch}': ({ query }) => ({ plugins: query === 'horn' ? [horn] : [bell, horn] }),
    '${marketCheckUpdates}': () => ({ updates: [] }),
    '${marketGetDetail}': (id) => ({ plugin: id === 'bell' ? bell : horn }),
    '${pluginCreateFromTemplate}': () => ({
      canceled: false, id: 'new', name: 'New Bell', dir: '/plugins/new', files: [],
      review: {
        kind: 'load', path: '/plugins/new', id: 'new', name: 'New Bell', version: '0.1.0',
        permissions: ['notify', 'fs.write', 'net.fetch'], hosts: ['api.test'], addedPermissions: ['fs.write.scope=out/**'],
        fs: { write: { root: 'workspace', scope: ['out/**'], own: false } },
      },
    }),
    '${pluginLoadDevConfirm}': () => ({ plugin: { id: 'new', enabled: true } }),
  };
  const isSlow = (channel, argument) =>
    channel === '${marketGetDetail}' ||
    argument?.refreshRemote || ['bel', 'horn'].includes(argument?.query);
  wexaDesktop = {
    platform: 'linux',
    on: () => () => {},
    async invoke(channel, argument) {
      asked.push([channel, argument]);
      if (!answers[channel]) return { ok: false, error: { code: 'UNSUPPORTED', message: 'not here' } };
      if (isSlow(channel, argument)) {
        await new Promise((resolve) => waiting.set(channel + JSON.stringify(argument), resolve));
      }
      return { ok: true, data: answers[channel](argument) };
    },
  };
`;

const textOf = (selector: string) =>
  gallery.page.$eval(selector, (element) => element.textContent ?? '');
const press = (selector: string) => gallery.page.locator(selector).click();
/**
 * The argument of a detail request is the bare id, so the key ends in `"bell"` with its quotes. An
 * answer to something not yet asked throws, as `waiting` then holds no function for the key.
 */
const answerDetail = (id: string) => gallery.page.evaluate(`answer('${marketGetDetail}', '${id}')`);
/**
 * Gives the arguments of one channel's requests in the order in which they were made, so a test
 * can check both their number and their content.
 */
const askedFor = async (channel: string) => {
  const asked = (await gallery.page.evaluate('asked')) as [string, unknown][];
  return asked.filter(([name]) => name === channel).map(([, argument]) => argument);
};

it('shows the details that were asked for last, whatever is answered later', async () => {
  const { page } = gallery;
  await press('[aria-controls="plugins-panel-market"]');
  await press('[aria-label="View details for Bell"]');
  await page.keyboard.press('Escape');
  // Bell's sheet is closed while its request is still pending, which leaves an answer under way
  // that nobody wants any more.
  await page.waitForSelector('.market-sheet', { hidden: true });
  await press('[aria-label="View details for Horn"]');
  await answerDetail('horn');
  await page.waitForSelector('.market-sheet-lead');
  // The older request is answered last. If the page took answers as they come, Bell would now
  // replace Horn.
  await answerDetail('bell');
  expect(await textOf('.market-sheet h2')).toContain('Horn');
  // The heading alone could be right while the button still acts on Bell, so the install dialog
  // has to name Horn too.
  await press('.market-sheet-lead .btn');
  expect(await textOf('.plugin-dialog h2')).toBe('Install Horn?');
});

it('says that it looks for updates until the market has answered', async () => {
  const { page } = gallery;
  await press('.plugins-menu-wrap button');
  await press('[data-action="checkUpdates"]');
  await page.waitForFunction(
    `document.querySelector('.plugins-under-way').textContent === 'Checking for updates…'`,
  );
  // `isSlow` holds a check back only when it has `refreshRemote`. The argument must give the same
  // JSON as the page's request, or no resolver is found.
  await page.evaluate(`answer('${marketCheckUpdates}', { refreshRemote: true })`);
  await page.waitForFunction(`document.querySelector('.plugins-under-way').textContent === ''`);
});

it('narrows the list with each letter, and asks the market once one rests', async () => {
  const { page } = gallery;
  await press('[aria-controls="plugins-panel-market"]');
  // Bell has to be listed first, or its absence further down would also be true of a list that has
  // not loaded yet.
  await page.waitForSelector('[aria-label="View details for Bell"]');
  await page.focus('.plugins-page .search-field input');
  // All in the page itself: on a busy machine, each letter from here would rest for a while.
  await page.evaluate(
    `for (const letter of 'horn') document.execCommand('insertText', false, letter)`,
  );
  // The market's answer to "horn" is held back and never released here, so Bell can have gone only
  // because the page narrowed the list it already had.
  expect(await page.$('[aria-label="View details for Bell"]')).toBeNull();
  await page.waitForFunction(`asked.some(([, request]) => request?.query === 'horn')`);
  // One request for the empty query and one for the whole word: "h", "ho" and "hor" were never
  // sent.
  expect(await askedFor(marketSearch)).toEqual([
    { query: '', category: '' },
    { query: 'horn', category: '' },
  ]);
});

it('lists what was searched last, whatever is answered later', async () => {
  const { page } = gallery;
  // Returns once the request is parked in `waiting`, so the first query has really been sent
  // before the second is typed. The key spells out the JSON, so `query` has to come before
  // `category`, as in the page's request.
  const searchFor = async (query: string) => {
    await page.locator('.plugins-page .search-field input').fill(query);
    await page.waitForFunction(`waiting.has('${marketSearch}{"query":"${query}","category":""}')`);
  };
  const answerSearch = (query: string) =>
    page.evaluate(`answer('${marketSearch}', { query: '${query}', category: '' })`);
  const names = () =>
    page.$$eval('.market-entry-name', (found) => found.map(({ textContent }) => textContent));
  await press('[aria-controls="plugins-panel-market"]');
  await searchFor('bel');
  await searchFor('horn');
  await answerSearch('horn');
  // The list is no longer busy once the latest query is answered, even though "bel" is still open.
  await page.waitForSelector('.market:not([aria-busy])');
  await answerSearch('bel');
  // The fake answers "bel" with both Bell and Horn, so a late answer that was let in could bring
  // Bell back. The pause gives it time to.
  await new Promise((passed) => setTimeout(passed, 100));
  expect(await names()).toEqual(['Horn']);
});

it('loads a new plugin only after its review, with what the review has named', async () => {
  const { page } = gallery;
  await press('.plugins-page header .plugins-menu-wrap button');
  await press('[data-action="newFromTemplate"]');
  await press('.plugin-dialog .btn-primary');
  // The buttons take no press in their first moment: it may be the second of a double click.
  await page.waitForFunction(
    `(() => {
      const dialog = document.querySelector('.plugin-dialog');
      const isReview = dialog?.textContent.includes('Load New Bell?');
      if (isReview) dialog.querySelector('.btn-primary').click();
      return isReview;
    })()`,
    { polling: 'mutation' },
  );
  // The early press was ignored: nothing has been loaded yet.
  expect(await askedFor(pluginLoadDevConfirm)).toEqual([]);
  const [write, network] = await page.$$eval('.permission-group li', (found) =>
    found.map(({ textContent }) => textContent),
  );
  expect(write).toMatch(/Edit files.*New.*out\/\*\*/);
  expect(network).toMatch(/network.*api\.test/);
  // Outlasts the moment in which the buttons take no press, so the next one counts.
  await new Promise((passed) => setTimeout(passed, 600));
  await press('.plugin-dialog .btn-primary');
  await page.waitForSelector('.plugin-dialog', { hidden: true });
  // The path and the three permissions are those of the review, and a single request shows that
  // the early press was not kept for later.
  expect(await askedFor(pluginLoadDevConfirm)).toEqual([
    { path: '/plugins/new', grantedPermissions: ['notify', 'fs.write', 'net.fetch'] },
  ]);
});
