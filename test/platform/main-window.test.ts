/*
 * Bundles the bridge script, loads it into pages of the in-memory shell and checks what a page can
 * do with `wexaDesktop`. The bundle has to be written before `open` creates a window, because the
 * window is given just the path of it. From there the tests act through evaluated script on the
 * page's side, and through `shell.requests` and `page.send` on the other.
 */
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createMemoryShell, type MemoryPage } from '#platform/memory';
import { IPC } from '#shared/ipc';
import { pageFolder } from '#test/pages';

const files = pageFolder({ 'index.html': '<!doctype html><title>One</title>' });
const script = files.path('main-window.js');
const shell = createMemoryShell();

beforeAll(() =>
  build({ entryPoints: ['src/bridge/main-window.ts'], outfile: script, bundle: true }),
);
afterAll(files.remove);

async function open(...args: string[]): Promise<MemoryPage> {
  const { page } = shell.windows.create({
    title: 'Window',
    size: { width: 400, height: 300 },
    page: { bridge: { path: script }, arguments: args },
  });
  await page.loadFile(files.path('index.html'));
  return page;
}

// No argument gives undefined, an empty value is kept as an empty string, and of two values the
// first wins: de-DE, not fr.
it.each([
  { args: [], locale: undefined },
  { args: ['--other', '--wexa-desktop-locale='], locale: '' },
  { args: ['--wexa-desktop-locale=de-DE', '--wexa-desktop-locale=fr'], locale: 'de-DE' },
])('knows the locale of $args', async ({ args, locale }) => {
  const page = await open(...args);
  expect(await page.evaluate('wexaDesktop.locale')).toBe(locale);
  expect(await page.evaluate('wexaDesktop.platform')).toBe(process.platform);
});

// The rows are pieces of script, hence the inner quotes: the last two are the value undefined and
// the number 7. The first two miss a real channel by capitals and by a trailing blank.
it.each([`'wexa-desktop/app/HEALTH'`, `'${IPC.invoke.appHealth} '`, 'undefined', '7'])(
  'lets nothing through on the channel %s',
  async (channel) => {
    const page = await open();
    // The quotes belong to the script text, so they are taken off to get the name as the message
    // shows it.
    const refusal = `IPC channel not allowed: ${channel.replaceAll("'", '')}`;
    expect(await page.evaluate(`wexaDesktop.invoke(${channel}).catch((e) => e.message)`)).toBe(
      refusal,
    );
    await expect(page.evaluate(`wexaDesktop.on(${channel}, () => {})`)).rejects.toThrow(refusal);
  },
);

it('hands answers on as they come, and fails only where nobody answers', async () => {
  const page = await open();
  const answer = { ok: false, error: { code: 'NOT_FOUND', message: 'gone' } };
  const stop = shell.requests.handle(IPC.invoke.appHealth, () => answer);
  // An answer with `ok: false` is still an answer: the promise resolves with it and the page has
  // to look inside.
  expect(await page.evaluate(`wexaDesktop.invoke(wexaDesktop.channels.invoke.appHealth)`)).toEqual(
    answer,
  );
  stop();
  await expect(page.evaluate(`wexaDesktop.invoke('${IPC.event.toast}')`)).rejects.toThrow();
});

it('ends one subscription of a listener at a time', async () => {
  const page = await open();
  // These names are left undeclared so that they become globals which later evaluations can reach.
  // The final 0 keeps the functions in `ends` from being the result.
  await page.evaluate(`heard = 0; listener = () => { heard += 1; };
    ends = [1, 2].map(() => wexaDesktop.on('${IPC.event.toast}', listener)); 0`);
  const push = async () => {
    page.send(IPC.event.toast, { message: 'x' });
    // The timeout lets the pushed message reach the listeners before `heard` is read.
    return page.evaluate('new Promise((done) => setTimeout(() => done(heard)))');
  };
  expect(await push()).toBe(2);
  // Ending the first subscription twice must leave the second alone. The next push then adds one,
  // from 2 to 3; had both ended, it would stay 2.
  await page.evaluate('ends[0](); ends[0]()');
  expect(await push()).toBe(3);
});

it('knows no path for what is no file of the user', async () => {
  const page = await open();
  expect(await page.evaluate('wexaDesktop.getDroppedFilePath({})')).toBeNull();
  expect(await page.evaluate(`wexaDesktop.getDroppedFilePath({ path: '/a' })`)).toBe('/a');
});
