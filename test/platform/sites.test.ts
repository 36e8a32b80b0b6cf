/*
 * Loads the pages of a restricted site into a real browser and checks what they can reach. A local
 * server plays the outside world and records what arrives in `came` and `connections`. `script`
 * turns `WAYS_OUT` into code for one place, whose name ends the addresses, so an arrival tells
 * where it came from. `open` makes a view with the limits given by `site` and loads its first
 * page. The two records are not reset, so the check that nothing arrived has to come before a page
 * that may reach the server.
 */
import { renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page, PageSite } from '#platform';
import { createShell } from '#platform/chromium';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';

/** Tries every way out that a browser has, each with its name in the address. */
const WAYS_OUT = `
  const at = (name) => 'http://127.0.0.1:PORT/' + name;
  const quietly = (work) => { try { Promise.resolve(work()).catch(() => {}); } catch {} };
  const page = globalThis.document;
  quietly(() => fetch(at('fetch' + place), { mode: 'no-cors' }));
  quietly(() => new WebSocket(at('socket' + place).replace('http', 'ws')));
  quietly(() => new EventSource(at('events' + place)));
  quietly(() => importScripts(at('import' + place)));
  if (page) {
    quietly(() => navigator.sendBeacon(at('beacon' + place), 'x'));
    quietly(() => { new Image().src = at('image' + place); });
    quietly(() => { page.head.append(Object.assign(page.createElement('script'), { src: at('script' + place) })); });
    quietly(() => { page.body.append(Object.assign(page.createElement('iframe'), { src: at('frame' + place) })); });
    quietly(() => {
      const link = { rel: 'prefetch', href: at('prefetch' + place) };
      page.head.append(Object.assign(page.createElement('link'), link));
    });
    quietly(() => {
      const link = { rel: 'preconnect', href: at('') };
      page.head.append(Object.assign(page.createElement('link'), link));
    });
    quietly(() => {
      const form = Object.assign(page.createElement('form'), { action: at('form' + place) });
      page.body.append(form);
      form.submit();
    });
  }`;

/**
 * Filled in once the server listens. `script` reads it when called, so it must not be called
 * before that.
 */
const port = { current: 0 };
/**
 * `plugin` is the folder of the site, `elsewhere` lies beside it and is reached by a link, and
 * `app` serves pages that belong to no site.
 */
const files = pageFolder({
  'plugin/pages/index.html':
    '<!doctype html><title>Plugin</title><body><script src="../shared.js"></script>',
  'plugin/pages/two.html': '<!doctype html><title>Two</title>',
  'plugin/pages/wrong.html': `<script>1 +</script>
    <script>setTimeout(() => Promise.reject('late')); nowhere()</script>`,
  'plugin/shared.js': `ownFile = true; addEventListener('message', () => {});`,
  'elsewhere/secret.txt': 'secret',
  'app/index.html': '<!doctype html><title>One</title>',
});
const came: string[] = [];
const server = createServer(({ url = '' }, response) => {
  came.push(url.slice(1));
  // Lets pages of other origins read the answers, so that rules between origins are not what makes
  // a request fail.
  response.setHeader('access-control-allow-origin', '*');
  response.end('');
});
// Node reports a WebSocket handshake here and not to the request handler, so it needs a record of
// its own.
server.on('upgrade', ({ url = '' }, socket) => {
  came.push(url.slice(1));
  socket.destroy();
});
/**
 * A preconnect opens a connection without sending a request. It would not show in `came`, so
 * connections are counted too.
 */
let connections = 0;
server.on('connection', () => {
  connections += 1;
});
const shell = createShell({ applicationPath: files.path(''), headless: true, endProcess() {} });
shell.application.setFolder('userData', files.path('data'));
// Otherwise the browser itself keeps pages from this machine, and all below would hold in any case.
const checks = 'LocalNetworkAccessChecks,LocalNetworkAccessChecksWebSockets,BackForwardCache';
shell.application.appendSwitch('disable-features', checks);

beforeAll(async () => {
  // Port 0 lets the system pick a free one.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  port.current = (server.address() as AddressInfo).port;
  // Written here and not with the other files, because the script contains the port.
  writeFileSync(files.path('plugin/out.js'), script('shared'));
  symlinkSync(files.path('elsewhere'), files.path('plugin/link'));
  await shell.application.whenReady();
});
afterAll(async () => {
  await shell.dispose();
  server.close();
  files.remove();
});

/**
 * The narrowest site there is: no hosts, no schemes, no microphone. A test widens just what it is
 * about.
 */
const site = (more: Partial<PageSite> = {}): PageSite => ({
  name: 'notes',
  folder: files.path('plugin'),
  hosts: [],
  schemes: [],
  mayListen: false,
  ...more,
});
async function open(options: Partial<PageSite> = {}, partition = 'persist:notes'): Promise<Page> {
  const session = shell.sessions.of(partition);
  // Taken from the merged options, so that the page loaded lies in the folder the site serves,
  // also when a test moves it.
  const { folder } = site(options);
  const { page } = shell.windows.createView({ session, site: site(options) });
  await page.loadFile(join(folder, 'pages/index.html'));
  return page;
}
/**
 * The outer braces keep `place` and the other constants in a block, so several copies can run in
 * one page without declaring a name twice.
 */
const script = (place: string) =>
  `{ const place = '-${place}'; ${WAYS_OUT.replace('PORT', String(port.current))} }`;

it('tells which scripts of a page have failed, and where', async () => {
  const page = await open();
  const failed = vi.fn();
  page.onScriptFailed(failed);
  await page.loadFile(files.path('plugin/pages/wrong.html'));
  await eventually(() => expect(failed).toHaveBeenCalledTimes(3));
  expect(failed.mock.calls.join('\n')).toMatch(
    /SyntaxError.*wrong\.html:1\)\nReferenceError: nowhere.*\n.*wrong\.html:2:.*\nlate/,
  );
});

it('keeps a page from elsewhere from every machine that is not named', async () => {
  const page = await open();
  const refused = vi.fn();
  page.onRequestRefused(refused);
  // `WAYS_OUT` also submits a form. Refusing the navigation keeps the page in place for the checks
  // that follow.
  page.onWillNavigate(({ refuse }) => refuse());
  // A new frame has globals of its own, so what was taken from the page must be missing there as
  // well. `peers` is left undeclared to be readable in a later evaluation.
  const inFrame = `{
    const frame = document.body.appendChild(document.createElement('iframe'));
    const child = frame.contentWindow;
    child.eval(${JSON.stringify(script('child'))});
    peers = [typeof RTCPeerConnection, typeof child.RTCPeerConnection];
  }`;
  // In a worker there is no document: the part of `WAYS_OUT` that needs one is skipped, and
  // `importScripts` works there instead.
  const inWorker = `new Worker(URL.createObjectURL(new Blob([${JSON.stringify(script('worker'))}])))`;
  await page.evaluate(`${script('page')}; ${inFrame}; ${inWorker}; 0`);
  expect(await page.evaluate('peers')).toEqual(['undefined', 'undefined']);
  // A reported refusal shows that the scripts really tried; otherwise the empty records below
  // would prove nothing.
  await eventually(() =>
    expect(refused).toHaveBeenCalledWith(expect.stringContaining(`127.0.0.1:${port.current}`)),
  );
  // This script lies in the site's own folder, so being refused is not a matter of a foreign
  // address.
  const served = `navigator.serviceWorker.register('/out.js').then(() => 'runs', () => 'refused')`;
  expect(await page.evaluate(served)).toBe('refused');
  await page.evaluate(`new SharedWorker('/out.js'); 0`);
  // That nothing comes cannot be waited for, so late requests get half a second to show up.
  await sleep(500);
  expect(came).toEqual([]);
  expect(connections).toBe(0);

  // The same ways are open to a page that may go there.
  const friend = await open({ hosts: ['127.0.0.1'] }, 'persist:friend');
  await friend.evaluate(`${script('friend')}; 0`);
  await eventually(() => {
    expect(came).toEqual(
      expect.arrayContaining(['fetch-friend', 'script-friend', 'beacon-friend']),
    );
  });
  // Naming a host opens the way for requests, but not for WebSockets.
  expect(came).not.toContain('socket-friend');
});

it('serves all of its folder and nothing beside it, at an origin that stays', async () => {
  const page = await open();
  expect(await page.evaluate('ownFile')).toBe(true);
  const status = (path: string) => page.evaluate(`fetch('${path}').then((r) => r.status)`);
  // The link lies inside the folder but leads out of it, so its target counts as not found.
  expect([await status('/pages/two.html'), await status('/link/secret.txt')]).toEqual([200, 404]);

  await page.evaluate(`localStorage.setItem('key', 'kept')`);
  // Storage belongs to an origin. Finding the key again after the move shows that the origin does
  // not depend on where the folder lies.
  renameSync(files.path('plugin'), files.path('moved'));
  const moved = await open({ folder: files.path('moved') });
  // The other tests use the old place, so the folder goes back as soon as the page has loaded.
  renameSync(files.path('moved'), files.path('plugin'));
  expect(await moved.evaluate(`localStorage.getItem('key')`)).toBe('kept');

  // Another page can't even load a picture from there.
  const { page: other } = shell.windows.createView({});
  await other.loadFile(files.path('app/index.html'));
  const { origin } = new URL(page.url);
  const seen = `fetch('${origin}/shared.js', { mode: 'no-cors' }).then(() => 'seen', () => 'refused')`;
  expect(await other.evaluate(seen)).toBe('refused');
});

it('lets the microphone to one page of an origin and not to the next', async () => {
  const session = shell.sessions.of('persist:voice');
  // The session would grant the microphone to both pages, so the difference below can only come
  // from `mayListen`.
  session.setPermissionHandler(({ permission }) => permission === 'microphone');
  const mayAsk = `document.featurePolicy.allowsFeature('microphone')`;
  const panel = await open({ mayListen: true }, 'persist:voice');
  const view = await open({}, 'persist:voice');
  expect(await panel.evaluate(mayAsk)).toBe(true);
  expect(await view.evaluate(mayAsk)).toBe(false);
});

it('keeps the page when a link is refused', async () => {
  const page = await open();
  const { url } = page;
  page.onWillNavigate(({ refuse }) => refuse());
  await page.evaluate(`location.href = 'https://example.com/'; 0`);
  await sleep(300);
  expect(await page.evaluate('location.href')).toBe(url);
});

it('keeps reserved keys from a page, and presses keys on another', async () => {
  const page = await open();
  const { page: other } = shell.windows.createView({});
  await other.loadFile(files.path('app/index.html'));
  for (const one of [page, other]) {
    await one.evaluate(`pressed = []; addEventListener('keydown', (e) => pressed.push(e.key)); 0`);
  }
  const key = { code: 'KeyK', alt: false, control: true, meta: false, shift: false };
  page.reserveKeys([key]);
  // Hands the reserved key on to the other page, which shows both that it was caught and that
  // `pressKey` works.
  page.onReservedKey((pressed) => other.pressKey(pressed));
  // What a script presses is no business of the window.
  await page.evaluate(
    `dispatchEvent(new KeyboardEvent('keydown', { code: 'KeyK', key: 'script', ctrlKey: true })); 0`,
  );
  page.pressKey(key);
  page.pressKey({ ...key, code: 'KeyS' });
  // A single `k`: the event made by the script was not passed on as a reserved key.
  await eventually(async () => expect(await other.evaluate('pressed')).toEqual(['k']));
  // The page hears its own script's event and the S that nobody reserved, but not the K.
  expect(await page.evaluate('pressed')).toEqual(['script', 's']);
});
