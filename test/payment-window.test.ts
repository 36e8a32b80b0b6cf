/*
 * Opens the payment window of the application against a local site that plays both the service and
 * the payment provider. The site answers by its query: it redirects, leads on by script, stays
 * silent or shows what it was sent, and it records each request in a list that is emptied before
 * each test. Tests read that list to prove that an address was never asked for, and the window
 * list to see whether the payment window is still there. The server must be listening before the
 * payment module is imported, because its address goes into the environment first.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from 'vitest';
import type { Page, ShellWindow } from '#platform';
import { createShell } from '#platform/chromium';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';

/** The service's site, with the pages of a payment provider below "/api/pay". */
const seen: string[] = [];
/**
 * The handler uses `origin`, which is declared further down; that works because requests arrive
 * only after the server listens and the constant is set.
 */
const server = createServer(async (request, response) => {
  const { url = '', method, headers } = request;
  seen.push(`${method} ${url}`);
  const { pathname, searchParams } = new URL(url, origin);
  const to = searchParams.get('to');
  if (to) {
    // Status 303 makes the browser continue with GET, even after a posted form. A followed
    // redirect is therefore recorded as "GET /orders".
    response.writeHead(303, { location: to }).end();
    return;
  }
  response.setHeader('content-type', 'text/html');
  const next = searchParams.get('next');
  if (next) {
    // The script leaves at once, while the picture from "/api/slow" never arrives and holds back
    // the load event. The page is thus replaced before it has finished loading.
    response.end(`<script>location.replace('${next}')</script><img src="/api/slow">`);
    return;
  }
  if (pathname === '/api/slow') return;
  if (pathname === '/api/rude') {
    response.end(`<title>/api/rude</title><script>
      const outcome = (attempt) => attempt.then(() => 'done', () => 'refused');
      attempts = Promise.all([
        outcome(document.documentElement.requestFullscreen()),
        outcome(navigator.clipboard.writeText('pay to this account')),
        document.execCommand('copy') ? 'done' : 'refused',
      ]);
    </script>`);
    return;
  }
  // With a Max-Age the cookie would outlast a closed window in a lasting session, so a later visit
  // could show that something was kept.
  response.setHeader('set-cookie', 'visited=yes; Max-Age=1000');
  // Sends back the cookie and the posted body as page text, where `textOf` can read them.
  response.end(`<!doctype html><title>${pathname}</title>
    <p id="cookie">${headers.cookie ?? ''}</p><p id="body">${await text(request)}</p>`);
});
// Port 0 lets the system choose a free port, which is known only once the server listens.
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const { port } = server.address() as AddressInfo;
const origin = `http://127.0.0.1:${port}`;
process.env.TESSARY_SERVICE_URL = origin;
/**
 * Imported dynamically after the variable is set; a static import would run before the server has
 * its port.
 */
const { createPaymentWindow } = await import(
  '../src/main/account/payment-window/payment-window.ts'
);

const files = pageFolder({ 'app/index.html': '<!doctype html><title>Main</title>' });
const shell = createShell({ applicationPath: files.path(''), headless: true, endProcess() {} });
shell.application.setFolder('userData', files.path('data'));
let main: ShellWindow;
const payment = createPaymentWindow({
  windows: shell.windows,
  sessions: shell.sessions,
  // A function, because `main` is assigned later and is replaced when a test destroys it.
  owner: () => main,
});

const openMain = async () => {
  const page = { bridge: { path: files.path('bridge.js') } };
  main = shell.windows.create({ title: 'Main', size: { width: 500, height: 400 }, page });
  await main.page.loadFile(files.path('app/index.html'));
};
beforeAll(async () => {
  await shell.application.whenReady();
  await openMain();
});
beforeEach(() => {
  seen.length = 0;
});
afterEach(() => payment.close());
afterAll(async () => {
  await shell.dispose();
  // Requests to "/api/slow" are never answered, so their connections have to be cut for the server
  // to close.
  server.close().closeAllConnections();
  files.remove();
});

const order = {
  id: 'order',
  userId: 7,
  planId: 2,
  method: 'alipay',
  expectedGroup: 'studio',
  tradeNo: 'T1',
  url: `${origin}/api/pay`,
  form: {},
  tokenName: 'Tessary-1',
  creationAttempted: false,
  state: 'pending' as const,
};

const windows = () => shell.windows.all.filter((window) => window !== main);
const textOf = (page: Page, id: string) =>
  page.evaluate(`document.getElementById('${id}').textContent`);

async function openOrder(more: Partial<typeof order> = {}): Promise<Page> {
  await payment.open({ ...order, ...more });
  const [window] = windows();
  if (!window) throw new Error('There is no payment window.');
  // The site titles its ordinary pages with their path, so a title that begins with "/api" means
  // that a page of the site has arrived, not a blank one.
  await eventually(() => expect(window.page.title).toMatch(/^\/api/));
  return window.page;
}

it('posts the fields of an order to its payment page, whatever is in them', async () => {
  // Quotes, markup and a ready-made entity each break a form that is written without escaping:
  // "a&amp;b" has to arrive as it stands and not as "a&b".
  const form = { name: `"><script>alert(1)</script>`, "it's": 'a&amp;b' };
  const page = await openOrder({ form });
  const body = String(await textOf(page, 'body'));
  expect(Object.fromEntries(new URLSearchParams(body))).toEqual(form);
});

it('gives the page nothing of the application, and keeps nothing of it', async () => {
  const first = await openOrder();
  expect(await first.evaluate('typeof bridge')).toBe('undefined');
  // The mode "no-cors" lets a fetch succeed even without permission to read the answer, so
  // "refused" means that the address could not be reached at all.
  const fetches = `Promise.all([${JSON.stringify(main.page.url)}, 'plugin-asset://x/y'].map(
    (address) => fetch(address, { mode: 'no-cors' }).then(() => 'there', () => 'refused')))`;
  expect(await first.evaluate(fetches)).toEqual(['refused', 'refused']);
  await first.evaluate(`localStorage.setItem('visited', 'yes')`);
  // A second order replaces the window of the first. Its page gets no cookie and finds no stored
  // value, though the first visit left both.
  const second = await openOrder();
  expect(first.isDestroyed).toBe(true);
  expect(windows()).toHaveLength(1);
  expect(await textOf(second, 'cookie')).toBe('');
  expect(await second.evaluate(`localStorage.getItem('visited')`)).toBeNull();
});

it('lets a page neither fill the screen nor write to the clipboard before it is touched', async () => {
  const page = await openOrder({ url: `${origin}/api/rude` });
  // Nothing has been clicked, so full screen and both ways to the clipboard must fail.
  expect(await page.evaluate('attempts')).toEqual(['refused', 'refused', 'refused']);
});

it('ends when the payment leads back to the site of the service', async () => {
  await payment.open({ ...order, url: `${origin}/api/pay?to=/orders` });
  // The redirect to "/orders" ends the payment while it is still opening; `open` resolves all the
  // same and leaves no window.
  expect(windows()).toEqual([]);
  const page = await openOrder();
  await page.evaluate(`location.href = '/api/pay?to=/api/next'`);
  await eventually(() => expect(page.title).toBe('/api/next'));
  await page.evaluate(`void open('/orders')`);
  await eventually(() => expect(windows()).toEqual([]));
  // The window closes on the address alone, before the page is requested, both for the redirect
  // and for the new window.
  expect(seen).not.toContain('GET /orders');
});

it('follows a payment page that leads on before it has loaded', async () => {
  const page = await openOrder({ url: `${origin}/api/pay?next=/api/next` });
  expect(page.title).toBe('/api/next');
});

it('goes to no unsafe address, and opens new windows in its own', async () => {
  const page = await openOrder();
  const unsafe = `http://localhost:${port}/api/unsafe`;
  await page.evaluate(`location.href = '${unsafe}'`);
  await page.evaluate(`location.href = '/api/pay?to=${unsafe}'`);
  await page.evaluate(`void open('${unsafe}')`);
  // The one allowed address comes last. Once its title shows in the same page, the earlier
  // attempts have had their turn.
  await page.evaluate(`void open('/api/window')`);
  await eventually(() => expect(page.title).toBe('/api/window'));
  expect(seen).not.toContain('GET /api/unsafe');
});

it('closes with the main window', async () => {
  const page = await openOrder();
  main.destroy();
  await eventually(() => expect(page.isDestroyed).toBe(true));
  // The main window is opened again, since later tests need an owner and `windows` leaves out the
  // current `main`.
  await openMain();
});

// An order that is no longer pending, plain http to a foreign host, and an address that carries
// credentials.
it.each([{ state: 'paid' as never }, { url: 'http://pay.example' }, { url: 'https://a:b@c.d' }])(
  'does not open for %j',
  async (more) => {
    const message = 'No pending payment page is available';
    await expect(payment.open({ ...order, ...more })).rejects.toMatchObject({ message });
    expect(windows()).toEqual([]);
  },
);

it('says that a payment page cannot be loaded', async () => {
  const url = 'https://127.0.0.1:1/pay';
  await expect(payment.open({ ...order, url })).rejects.toMatchObject({
    code: 'checkout_unavailable',
    message: 'account.paymentPageUnavailable',
  });
  // A failed load must not leave an empty window behind.
  expect(windows()).toEqual([]);
});
