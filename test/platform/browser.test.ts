/*
 * Runs the platform shell on a real headless browser and checks what its windows, views, sessions,
 * schemes and requests promise to the application. One shell serves nearly all tests; each opens
 * its own window or view, and servers or handlers are set up where they are needed. Input goes
 * through the debugger, because the browser takes it for a real user's press, which scripts cannot
 * imitate. Schemes are registered before the shell gets ready. Near the end the shared browser is
 * killed, and the last test uses shells and a data folder of its own.
 */
import { once } from 'node:events';
import { readdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer as createWebServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { Page, ShellWindow, WindowOptions } from '#platform';
import { createShell } from '#platform/chromium';
import { eventually } from '#test/eventually';
import { pageFolder } from '#test/pages';

/**
 * The page keeps the codes of the keys it sees and notes whether the bridge exists when its first
 * script runs. The secret lies beside the "app" folder, so reaching it means leaving the folder of
 * the page.
 */
const files = pageFolder({
  'app/index.html': `<!doctype html><title>One</title><script src="main.js"></script>
    <a id="new" href="https://example.com/new" target="_blank">new</a>
    <a id="away" href="https://example.com/away">away</a><img id="picture">
    <button id="button" style="position: fixed; inset: 0 0 auto auto">button</button>`,
  'app/main.js': `seen = []; addEventListener('keydown', ({ code }) => seen.push(code));
    hasBridge = typeof bridge;`,
  'app/two.html': '<!doctype html><title>Two</title>',
  'secret.txt': 'secret',
});
/**
 * Ending the process is made a no-op, since it would take the test run with it.
 */
const shell = createShell({ applicationPath: files.path(''), headless: true, endProcess() {} });
shell.application.setFolder('userData', files.path('data'));
const requested: string[] = [];
shell.schemes.register([
  { scheme: 'plugin-asset', standard: true, secure: true },
  { scheme: 'wexa-video', standard: true, secure: true, stream: true },
]);
shell.schemes.handle('plugin-asset', ({ url, headers }) => {
  // The range is added only if there is one, so a plain request is recorded as the bare address.
  requested.push(`${url} ${headers.range ?? ''}`.trim());
  const body = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
  return { status: 200, headers: { 'content-type': 'image/svg+xml' }, body: Buffer.from(body) };
});

beforeAll(() => shell.application.whenReady());
afterAll(async () => {
  await shell.dispose();
  files.remove();
});

/**
 * A `page` among the options replaces the default as a whole, so such a window has no bridge
 * unless it names one.
 */
async function open(options: Partial<WindowOptions> = {}): Promise<ShellWindow> {
  const window = shell.windows.create({
    title: 'Window',
    size: { width: 700, height: 500 },
    page: { bridge: { path: files.path('bridge.js') } },
    ...options,
  });
  await window.page.loadFile(files.path('app/index.html'));
  return window;
}

/**
 * The bit for Control in the modifiers of the debugger protocol.
 */
const CONTROL = 2;
/**
 * `code` names the place on the keyboard and `key` what is written there; tests of other layouts
 * pass them separately.
 */
async function press(page: Page, code: string, modifiers = 0, key = code): Promise<void> {
  for (const type of ['rawKeyDown', 'keyUp']) {
    await page.debugger.send('Input.dispatchKeyEvent', { type, code, key, modifiers });
  }
}

/**
 * A press at real coordinates counts as user activation, which `button.click()` in a script does
 * not. The offset of 5 pixels lands inside the button's corner.
 */
async function click(page: Page): Promise<void> {
  const place = await page.evaluate(`(({ x, y }) => ({ x: x + 5, y: y + 5 }))(
    document.getElementById('button').getBoundingClientRect())`);
  for (const type of ['mousePressed', 'mouseReleased']) {
    const event = { type, button: 'left', clickCount: 1, ...(place as object) };
    await page.debugger.send('Input.dispatchMouseEvent', event);
  }
}

async function killBrowser(userData: string): Promise<void> {
  // The lock is a symbolic link whose target ends in the number of the process. The last part is
  // taken because a host name may contain hyphens itself: "my-host-4711" gives 4711.
  const lock = await readlink(files.path(`${userData}/browser/SingletonLock`));
  process.kill(Number(lock.split('-').at(-1)), 'SIGKILL');
}

it('is a secure page of its own folder, and no other file is', async () => {
  const { page } = await open();
  expect(await page.evaluate('[isSecureContext, hasBridge]')).toEqual([true, 'object']);
  const status = (path: string) =>
    page.evaluate(`fetch(${JSON.stringify(path)}).then((r) => r.status)`);
  expect(await status('two.html')).toBe(200);
  expect(await status('missing.js')).toBe(404);
  // Plain dots would be resolved by the browser before the request. Encoded slashes and
  // backslashes reach the handler, where decoding turns "/..%2fsecret.txt" into "/../secret.txt".
  for (const path of ['/..%2fsecret.txt', '/%2e%2e%5csecret.txt', '/a/..%2f..%2fsecret.txt']) {
    expect(await status(path)).toBe(404);
  }
  // Code from a data address must not run, even when the page itself asks for it.
  await expect(page.evaluate('import("data:text/javascript,1")')).rejects.toThrow();
});

it('shows pictures of a scheme of the application', async () => {
  const { page } = await open();
  const size = `new Promise((resolve) => {
    picture.onload = () => resolve([picture.naturalWidth, picture.naturalHeight]);
    picture.src = 'plugin-asset://wexa.test/icon.svg';
  })`;
  expect(await page.evaluate(size)).toEqual([30, 20]);
  // Compares the whole list, so the picture is fetched once and without a range.
  expect(requested).toEqual(['plugin-asset://wexa.test/icon.svg']);
});

it('plays a file of a scheme from wherever the user wants', async () => {
  const seconds = 1000;
  const rate = 8_000;
  // 1000 seconds at 8000 one-byte samples make 8 000 000 bytes after a header of 44. The value 128
  // is silence in 8-bit sound.
  const sound = Buffer.alloc(44 + seconds * rate, 128);
  sound.write('RIFF\0\0\0\0WAVEfmt ');
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.set([16, 0, 0, 0, 1, 0, 1, 0], 16);
  sound.writeUInt32LE(rate, 24);
  // Bytes per second equal samples per second, since there is one channel with one byte per
  // sample.
  sound.writeUInt32LE(rate, 28);
  sound.set([1, 0, 8, 0], 32);
  sound.write('data', 36);
  sound.writeUInt32LE(sound.length - 44, 40);
  const starts: number[] = [];
  shell.schemes.handle('wexa-video', ({ headers }) => {
    // A request without a range starts at 0.
    const start = Number(/^bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0);
    starts.push(start);
    return {
      status: 206,
      headers: {
        'content-type': 'audio/wav',
        'content-range': `bytes ${start}-${sound.length - 1}/${sound.length}`,
      },
      body: sound.subarray(start),
    };
  });
  const { page } = await open();
  const seek = `new Promise((resolve, reject) => {
    const player = new Audio('wexa-video://wexa.test/sound.wav');
    player.onerror = () => reject(player.error);
    player.onloadedmetadata = () => { player.currentTime = ${seconds - 10}; };
    player.onseeked = () => resolve([Math.round(player.duration), player.currentTime]);
  })`;
  expect(await page.evaluate(seek)).toEqual([seconds, seconds - 10]);
  // The jump goes to second 990, near byte 7 920 000. A start above 4 000 000 proves that the
  // player asked for the far part and did not read its way there.
  expect(Math.max(...starts)).toBeGreaterThan(rate * (seconds / 2));
});

it('lets go of a listener that has ended, also one that ends itself', async () => {
  const { page } = await open();
  // The braces keep `listener` and `end` out of the global scope, where they would hold the
  // function alive. Only the weak reference stays reachable.
  await page.evaluate(`{
    const listener = () => end();
    const end = bridge.on('news', listener);
    ended = new WeakRef(listener);
    end();
  }`);
  await page.debugger.attach();
  await eventually(async () => {
    // Collection is asked for on each try, as one pass need not free everything.
    await page.debugger.send('HeapProfiler.collectGarbage');
    expect(await page.evaluate('typeof ended.deref()')).toBe('undefined');
  });
});

it('keeps keys from the page when a listener refuses', async () => {
  const { page } = await open();
  const heard: string[] = [];
  page.onKey((key) => {
    if (key.type === 'down') heard.push(key.code);
    if (key.code === 'F12') key.refuse();
  });
  await page.evaluate('0');
  await press(page, 'F12');
  await press(page, 'KeyI', CONTROL);
  await press(page, 'KeyA');
  expect(await page.evaluate('seen')).toEqual(['KeyI', 'KeyA']);
  // A plain letter goes to the page without being told to the listener.
  expect(heard).toEqual(['F12', 'KeyI']);
});

it('tells keys as they are written on the keyboard', async () => {
  const { page } = await open();
  const heard: string[] = [];
  page.onKey(({ type, code }) => {
    if (type === 'down') heard.push(code);
  });
  // The timer runs after all listeners of the event, so it sees whether any of them has prevented
  // the default.
  await page.evaluate(`{
    window.left = [];
    addEventListener('keydown', (event) =>
      setTimeout(() => event.defaultPrevented || left.push(event.key)));
  }`);
  // A French keyboard, a Russian and a German one.
  await press(page, 'KeyQ', CONTROL, 'a');
  await press(page, 'KeyW', CONTROL, 'z');
  await press(page, 'KeyZ', CONTROL, 'w');
  await press(page, 'KeyQ', CONTROL, 'й');
  await press(page, 'BracketRight', CONTROL, '+');
  // The written letter decides if it is Latin: the place of Q with an "a" on it is told as KeyA.
  // With "й" the place decides and it stays KeyQ, and "+" is told as Equal wherever it lies.
  expect(heard).toEqual(['KeyA', 'KeyZ', 'KeyW', 'KeyQ', 'Equal']);
  // The browser would close the window, or itself.
  expect(await page.evaluate('left')).toEqual(['a', 'z']);
});

// Three ways in which a key event fails to reach a listener that the shell might have placed on
// the page: stopped at the body, stopped on the way down, and lost with a rewritten document.
it.each([
  ['keeps them to itself', 'const keep = (event) => event.stopPropagation();'],
  [
    'keeps them from its parts',
    `const keep = () => {};
    document.addEventListener('keydown', (event) => {
      window.pressed = event;
      event.stopPropagation();
    }, true);`,
  ],
  [
    'has written itself anew',
    'document.open(); document.write("<title>New</title><body>"); document.close(); keep = () => {};',
  ],
])('lets the browser have no keys of a page that %s', async (_page, script) => {
  const { page } = await open();
  // Keeps the event object itself, so that its state can be read after the dispatch is over. In
  // the second case the capturing listener stores it, because the body never gets it.
  await page.evaluate(`{ ${script}
    document.body.addEventListener('keydown', (event) => keep(window.pressed = event)); }`);
  await press(page, 'KeyG', CONTROL);
  expect(await page.evaluate('pressed.defaultPrevented')).toBe(true);
  // The shell's title also has to follow a document that was written anew.
  await eventually(async () => expect(page.title).toBe(await page.evaluate('document.title')));
});

it('keeps nothing of the keys that were pressed', async () => {
  const { page } = await open();
  const grown = async () => {
    // Emptying `seen` in each step drops the page's own record, which would otherwise grow and
    // hide what is being measured.
    await page.evaluate(`for (let i = 0; i < 20_000; i++) {
      document.body.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, code: 'KeyA' }));
      seen = [];
    }`);
    await page.debugger.send('HeapProfiler.collectGarbage');
    return ((await page.debugger.send('Runtime.getHeapUsage')) as { usedSize: number }).usedSize;
  };
  // The first round warms up, so that one-time costs are not counted. The second may add less than
  // 1 000 000 bytes for 20 000 events, which is under 50 bytes for each.
  const before = await grown();
  expect((await grown()) - before).toBeLessThan(1_000_000);
});

it('believes no key and no address that a script has made up', async () => {
  const { page } = await open();
  const heard = vi.fn();
  page.onKey(heard);
  const ask = (address: string) => `fetch('${address}').then((r) => r.status, () => 'failed')`;
  // An address that looks like the shell's own report of a key, sent by a script; the listener
  // must not be called for it.
  await page.evaluate(ask('/.shell/key?type=down&code=KeyQ&control=true'));
  expect(heard).not.toHaveBeenCalled();
  // A single "%" is a malformed escape. The request has to end in an ordinary error of the picture
  // and not stay unanswered.
  expect(
    await page.evaluate(`new Promise((resolve) => {
    picture.onerror = () => resolve('failed');
    picture.src = 'https://media.desktop.invalid/?%';
  })`),
  ).toBe('failed');
});

it.each([`URL.createObjectURL(new Blob(['x'], { type: 'text/html' }))`, `'about:blank'`])(
  'does not become the page %s',
  async (address) => {
    const withoutBridge = shell.windows.createView({});
    await withoutBridge.page.loadFile(files.path('app/index.html'));
    // Tried with and without a bridge, so the refusal cannot depend on the bridge's script being
    // in the page.
    for (const { page } of [await open(), withoutBridge]) {
      await page.evaluate(`void (location.href = ${address})`);
      // A refused navigation gives nothing to wait for, so time is allowed for it to happen by
      // mistake.
      await page.evaluate('new Promise((done) => setTimeout(done, 200))');
      expect(await page.evaluate('document.title')).toBe('One');
    }
    withoutBridge.destroy();
  },
);

it('saves what the page has made, when the user has pressed for it', async () => {
  const { page } = await open();
  const downloadPath = files.path('saved');
  const behavior = { behavior: 'allow', downloadPath, eventsEnabled: true };
  await page.debugger.send('Browser.setDownloadBehavior', behavior);
  // Builds a link to a blob with a file name and clicks it by script, which is how pages offer
  // what they have made.
  const save = (name: string) => `Object.assign(document.createElement('a'),
    { download: '${name}', href: URL.createObjectURL(new Blob(['x'])) }).click()`;
  const onSaved = vi.fn();
  const stop = shell.windows.onSaved(onSaved);
  // Without a press before it this must save nothing; the later comparison with exactly one file
  // covers it.
  await page.evaluate(save('unasked.txt'));
  // `void` keeps the handler from becoming the result of the evaluation.
  await page.evaluate(`void (button.onclick = () => ${save('asked.txt')})`);
  await click(page);
  await eventually(() => expect(onSaved.mock.calls).toEqual([[join(downloadPath, 'asked.txt')]]));
  expect(await readdir(downloadPath)).toEqual(['asked.txt']);
  stop();
});

it('shows a picture of the web once the user has pressed for its host and mark', async () => {
  const { page } = await open();
  const asked = vi.fn();
  // Counts bare connections and cuts them. The https request then fails, which is enough: it only
  // matters whether the browser went out at all.
  const server = createServer((socket) => {
    asked();
    socket.destroy();
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  const host = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // Resolves on error, since the picture can never load. The random part makes each address new,
  // so no cached outcome answers for it.
  const show = (mark: string) => `new Promise((resolve) => {
    picture.onerror = resolve;
    picture.src = 'https://${host}/' + Math.random() + '${mark}';
  })`;
  // Everything a script can do alone: it names the host and mark on the button and clicks it. The
  // picture must still not be asked for.
  await page.evaluate(`button.dataset.pictureHost = '${host}#chat'; button.click();`);
  await page.evaluate(show('#chat'));
  expect(asked).not.toHaveBeenCalled();
  // The same request as before, but now within a real press. From then on that host is open for
  // this mark.
  await page.evaluate(`void (button.onclick = () => ${show('#chat')})`);
  await click(page);
  await eventually(() => expect(asked).toHaveBeenCalled());
  await page.evaluate(show('#chat'));
  // Forgets the allowed requests, so that the two that follow are counted from zero. Another mark,
  // or none, is not covered by the press.
  asked.mockClear();
  await page.evaluate(show('#another-chat'));
  await page.evaluate(show(''));
  expect(asked).not.toHaveBeenCalled();
  server.close();
});

it('gives a view no title that its document lacks', async () => {
  const { page } = shell.windows.createView({ title: 'View' });
  await page.loadFile(files.path('app/index.html'));
  await eventually(() => expect(page.title).toBe('One'));
  // The window was created with the title "View", yet a document without a title gives an empty
  // one, neither that nor the title of the page before.
  await page.load('data:text/html,untitled');
  await eventually(() => expect(page.title).toBe(''));
  page.close();
});

it('asks about new windows and other addresses, and stays', async () => {
  const { page } = await open();
  const wanted: string[] = [];
  page.setWindowOpenHandler((address) => {
    wanted.push(address);
    return 'deny';
  });
  page.onWillNavigate((event) => {
    // Returning without a refusal lets the navigation go on, so the same listener shows both
    // outcomes.
    if (event.url.endsWith('two.html')) return;
    wanted.push(event.url);
    event.refuse();
  });
  await page.evaluate(`document.getElementById('new').click(); open('https://example.com/opened')`);
  await page.evaluate(`document.getElementById('away').click()`);
  // Sorted, as the three attempts may be reported in any order.
  await eventually(() =>
    expect(wanted.sort()).toEqual([
      'https://example.com/away',
      'https://example.com/new',
      'https://example.com/opened',
    ]),
  );
  // The refused addresses must leave the first page in place before an allowed one is tried.
  await eventually(() => expect(page.title).toBe('One'));
  await page.evaluate(`location.href = 'two.html'`);
  await eventually(() => expect([page.title, page.canGoBack]).toEqual(['Two', true]));
  page.goBack();
  await eventually(() => expect(page.title).toBe('One'));
});

it.each([
  { by: 'a handler in the markup', html: `<button onclick="open(at, 'x', 'width=300')">` },
  { by: 'a link that keeps its opener', html: '<a target="_blank" rel="opener" href="AT">' },
  {
    by: 'a link that hides its press',
    html: `<a target="_blank" href="AT" onclick="event.stopPropagation()">`,
  },
  { by: 'a form', html: '<form target="_blank" action="AT"><button>' },
])('hears of the window that $by opens, also in a frame, and the page goes on', async (way) => {
  const { page } = shell.windows.createView({ title: 'View' });
  const wanted: string[] = [];
  page.setWindowOpenHandler((address) => {
    wanted.push(address);
    return 'deny';
  });
  const address = 'https://example.com/new';
  // The address is put into the markup for links and forms, while the handler in the markup reads
  // the global `at`.
  const html = `<script>at = '${address}'</script>${way.html.replace('AT', address)}x`;
  const press = `document.querySelector('button, a').click()`;
  await page.load(`data:text/html,${encodeURIComponent(html)}`);
  await page.evaluate(press);
  await eventually(() => expect(wanted).toHaveLength(1));
  // A frame with the same markup tests whether the shell also hears of windows opened from an
  // inner document.
  await page.evaluate(`new Promise((done) => {
    const frame = document.createElement('iframe');
    frame.onload = () => done(0);
    frame.srcdoc = ${JSON.stringify(html)};
    document.body.append(frame);
  })`);
  // The script begins with "document", so the prefix turns it into a press inside the frame.
  await page.evaluate(`frames[0].${press}`);
  await eventually(() => expect(wanted).toHaveLength(2));
  // A form sent with GET adds a "?" to its address, which is taken off before comparing.
  expect(wanted.map((one) => one.replace('?', ''))).toEqual([address, address]);
  // A page that was left waiting for its refused window would not answer this.
  expect(await page.evaluate('1 + 1')).toBe(2);
  page.close();
});

it.each(['127.0.0.1', 'localhost'])(
  'works in a frame from %s as in the page around it',
  async (host) => {
    // The links are 50 pixels high without a margin: y = 20 hits the first and y = 70 the second.
    // The frame reports by message, because the outer page cannot look into a foreign one.
    const inner = `<style>body { margin: 0 } a { display: block; height: 50px }</style>
      <a href="/first">a</a><a href="/second">b</a>
      <script>
        const tell = (what) => parent.postMessage(what, '*');
        navigation.onnavigateerror = () => tell('stays');
        addEventListener('message', () => { location = 'vscode://anything'; });
        document.addEventListener('contextmenu', (event) => {
          setTimeout(() => tell(event.defaultPrevented ? 'no menu' : 'a menu'));
        });
      </script>`;
    const server = createWebServer((request, response) => {
      const { port } = server.address() as AddressInfo;
      const frame = `<body style="margin: 0"><iframe src="http://${host}:${port}/inner"></iframe>
        <script>told = []; addEventListener('message', ({ data }) => told.push(data));</script>`;
      response.setHeader('content-type', 'text/html');
      response.end(request.url === '/inner' ? inner : frame);
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const view = shell.windows.createView({});
    view.setBounds({ x: 0, y: 0, width: 400, height: 300 });
    const { page } = view;
    const wanted = vi.fn();
    const openedAt = Date.now();
    page.setWindowOpenHandler((address) => {
      // Records whether the view knows of a press made since the test began, which has to hold for
      // presses inside the frame as well.
      wanted(address, page.pressedAt >= openedAt);
      return 'deny';
    });
    await page.load(`http://127.0.0.1:${port}/`);
    const press = async (button: 'left' | 'middle' | 'right', y: number, modifiers = 0) => {
      for (const type of ['mousePressed', 'mouseReleased']) {
        const place = { x: 20, y, clickCount: 1 };
        await page.debugger.send('Input.dispatchMouseEvent', { type, button, modifiers, ...place });
      }
    };
    // The first presses may come before the frame does, and be answered late.
    await eventually(async () => {
      // Pressed again on each try, so the first link may be reported several times; only the
      // second is counted exactly.
      await press('middle', 20);
      expect(wanted).toHaveBeenCalledWith(`http://${host}:${port}/first`, true);
    });
    const second = [`http://${host}:${port}/second`, true];
    await press('left', 70, CONTROL);
    await eventually(() => expect(wanted).toHaveBeenCalledWith(...second));
    await press('right', 20);
    await eventually(async () => expect(await page.evaluate('told')).toEqual(['no menu']));
    // Makes the frame set its location to the address of another program. The message "stays" is
    // sent when that navigation is refused.
    await page.evaluate(`frames[0].postMessage('go', '*')`);
    await eventually(async () => expect(await page.evaluate('told')).toEqual(['no menu', 'stays']));
    // Control with the left button must ask for one window, not for one per event of the press.
    expect(wanted.mock.calls.filter(([address]) => address === second[0])).toHaveLength(1);
    page.close();
    server.close();
  },
);

it('outlives a frame whose server leads to another program', async () => {
  const server = createWebServer((request, response) => {
    // The frame's own address answers with a redirect to a mail program, which the browser cannot
    // show as a page.
    if (request.url === '/app')
      response.writeHead(302, { location: 'mailto:somebody@example.com' });
    else response.setHeader('content-type', 'text/html');
    response.end('<title>Shop</title><iframe src="/app"></iframe>');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { page } = shell.windows.createView({});
  await page.load(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  // The outer document has to load and stay usable, even though its frame leads nowhere.
  expect(await page.evaluate('document.title')).toBe('Shop');
  page.close();
  server.close();
});

it('has edges to pull at, unless the window fills its screen', async () => {
  const window = await open({ frame: 'none' });
  // Asks what lies one pixel from the left edge. The page has nothing there, so a "div" is the
  // handle added for a window without a frame, and "html" means that it is gone.
  const atEdge = () => window.page.evaluate('document.elementFromPoint(1, 200).localName');
  expect(await atEdge()).toBe('div');
  window.maximize();
  await eventually(async () => expect(await atEdge()).toBe('html'));
  window.restore();
  await eventually(async () => expect(await atEdge()).toBe('div'));
});

it('tells that a link leads nowhere', async () => {
  const { page } = await open();
  const failed = vi.fn();
  page.onLoadFailed(failed);
  await page.evaluate(`location.href = 'https://nowhere.invalid/page'`);
  // A failed navigation is told once, not again for an error page that takes its place.
  await eventually(() => expect(failed).toHaveBeenCalledOnce());
  expect(failed).toHaveBeenCalledWith({
    code: -2,
    // The second is the reason on a machine without a network.
    description: expect.stringMatching(/^net::ERR_(?:NAME_NOT_RESOLVED|INTERNET_DISCONNECTED)$/),
    url: 'https://nowhere.invalid/page',
    isMainFrame: true,
  });
  // The page keeps the address that failed, so a reload would try it again.
  expect(page.url).toBe('https://nowhere.invalid/page');
});

/** Drops a file on a page, which asks for its path and for that of one that it has made itself. */
async function dropFile(page: Page): Promise<void> {
  // A blank and a letter outside ASCII show that the path comes through unchanged.
  const path = files.path('dröpped file.txt');
  await writeFile(path, 'x');
  // A page receives a drop only if it prevents the default of "dragover".
  await page.evaluate(`addEventListener('dragover', (event) => event.preventDefault());
    addEventListener('drop', ({ dataTransfer: { files } }) => {
      dropped = [bridge.pathOfFile(files[0]), bridge.pathOfFile(new File(['x'], 'made.txt'))];
    })`);
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop']) {
    await page.debugger.send('Input.dispatchDragEvent', { type, x: 100, y: 100, data });
  }
  const dropped = 'globalThis.dropped';
  // The file that the script has made exists nowhere on disk, so its path is empty.
  await eventually(async () => expect(await page.evaluate(dropped)).toEqual([path, '']));
}

it('tells the path of a dropped file', async () => {
  const { page } = await open();
  await dropFile(page);
});

it('takes texts that are dropped into a field, and no other page in its own place', async () => {
  const { page } = await open();
  const address = page.url;
  // The trailing 0 gives the evaluation a simple result in place of the long markup.
  await page.evaluate(
    `document.body.innerHTML = '<textarea style="position:fixed;inset:0 0 auto;height:200px">'; 0`,
  );
  const drop = async (y: number, mimeType: string, data: string) => {
    const dragged = { items: [{ mimeType, data }], files: [], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await page.debugger.send('Input.dispatchDragEvent', { type, x: 100, y, data: dragged });
    }
  };
  // At y = 300 the link falls below the field, which ends at 200. By default a browser would open
  // the dropped address.
  await drop(300, 'text/uri-list', 'https://elsewhere.invalid/');
  // Dropped after the link, so that its arrival in the field shows that the link was dealt with
  // before the address is compared.
  await drop(100, 'text/plain', 'words');
  const written = `document.querySelector('textarea')?.value`;
  await eventually(async () => expect(await page.evaluate(written)).toBe('words'));
  expect(page.url).toBe(address);
});

it('gives a dropped file to a field for files, unless that rests', async () => {
  const { page } = await open();
  const address = page.url;
  const path = files.path('dropped.txt');
  await writeFile(path, 'x');
  const place = 'type=file style="position:fixed;inset:0 0 auto;height:100px';
  // The active field covers y from 0 to 100 and the disabled one from 100 to 200.
  await page.evaluate(
    `document.body.innerHTML = '<input ${place}"><input disabled ${place};top:100px">'; 0`,
  );
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  // The disabled field comes first, at 150. It must neither take the file nor let the page be
  // replaced by it; the drop at 50 then has to work.
  for (const y of [150, 50]) {
    for (const type of ['dragEnter', 'dragOver', 'drop']) {
      await page.debugger.send('Input.dispatchDragEvent', { type, x: 100, y, data });
    }
  }
  const taken = `[...document.querySelectorAll('input')].map(({ files }) => files.length)`;
  await eventually(async () => expect(await page.evaluate(taken)).toEqual([1, 0]));
  expect(page.url).toBe(address);
});

it('tells a page that drags something where nobody takes it', async () => {
  const { page } = await open();
  // The upper 200 pixels accept a drag, the rest does not. The timer reads the effect once all
  // listeners have had their say.
  await page.evaluate(`{
    effects = [];
    document.body.innerHTML = '<div style="position:fixed;inset:0 0 auto;height:200px">';
    document.body.firstChild.ondragover = (event) => event.preventDefault();
    addEventListener('dragover', ({ dataTransfer }) =>
      setTimeout(() => effects.push(dataTransfer.dropEffect)));
  }`);
  const data = { items: [{ mimeType: 'text/plain', data: 'card' }], dragOperationsMask: 1 };
  for (const y of [100, 300]) {
    // Ends with a cancel, since only the effect during the drag is of interest.
    for (const type of ['dragEnter', 'dragOver', 'dragCancel']) {
      await page.debugger.send('Input.dispatchDragEvent', { type, x: 100, y, data });
    }
  }
  // At y = 100 the page's own consent stands; at y = 300 nobody consents, and the page is told
  // "none" instead of a promise to take it.
  await eventually(async () => expect(await page.evaluate('effects')).toEqual(['copy', 'none']));
});

it('follows the theme that the application sets', async () => {
  const { page } = await open();
  const isDark = () => page.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`);
  for (const source of ['dark', 'light'] as const) {
    shell.theme.source = source;
    expect(shell.theme.isDark).toBe(source === 'dark');
    expect(await isDark()).toBe(source === 'dark');
  }
  // The theme belongs to the shared shell, so it is set back for the tests that follow.
  shell.theme.source = 'system';
});

it('lets sessions share nothing, and filters their requests', async () => {
  const session = shell.sessions.of('persist:plugin');
  const asked: string[] = [];
  // Returning false blocks a request. The filter sees all addresses of its session, so the page
  // itself must be let through.
  session.setRequestFilter((url) => {
    asked.push(url);
    return !url.endsWith('two.html');
  });
  session.setPermissionHandler(({ permission }) => permission === 'microphone');
  const first = await open();
  await first.page.evaluate(`localStorage.setItem('key', 'value')`);
  // This window lives in the plugin session, while the first stays in the default one with the
  // same files.
  const other = await open({ page: { session } });
  expect(await other.page.evaluate(`localStorage.getItem('key')`)).toBeNull();
  expect(await other.page.evaluate(`fetch('two.html').catch(() => 'blocked')`)).toBe('blocked');
  expect(await first.page.evaluate(`fetch('two.html').then((r) => r.status)`)).toBe(200);
  // Both windows fetched the file, but the filter heard of one request: that of its own session.
  expect(asked.filter((url) => url.endsWith('two.html'))).toHaveLength(1);
  session.setRequestFilter(null);
  const states = `Promise.all(['microphone', 'geolocation'].map(async (name) =>
    (await navigator.permissions.query({ name })).state))`;
  expect(await other.page.evaluate(states)).toEqual(['granted', 'denied']);
  // Without a handler for its session a page is denied both permissions.
  expect(await first.page.evaluate(states)).toEqual(['denied', 'denied']);
});

it('carries large values both ways', async () => {
  const { page } = await open();
  const size = 16 * 1024 * 1024;
  // Reversing shows that the bytes really went through the handler and came back, not just that
  // the length is right.
  const stop = shell.requests.handle('turn', (_sender, bytes) => (bytes as Uint8Array).reverse());
  const ends = `bridge.invoke('turn', bytes).then((turned) => [turned.length, turned[0], turned.at(-1)])`;
  const script = `{ const bytes = new Uint8Array(${size}); bytes[0] = 7; bytes[${size - 1}] = 9; ${ends} }`;
  // The 7 was first and the 9 last, so the answer starts with 9 and ends with 7.
  expect(await page.evaluate(script)).toEqual([size, 9, 7]);
  stop();
});

it('has a page wait that asks for more than there is room for', async () => {
  const { page } = await open();
  let asked = 0;
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const stop = shell.requests.handle('much', async () => {
    asked += 1;
    // Holds each request open, so that those let through pile up until `answer` is called.
    // Afterwards the promise is settled, and later requests pass at once.
    await answered;
  });
  // The final null keeps the evaluation from waiting for the promise of all answers, which cannot
  // settle yet.
  await page.evaluate(`{
    const asking = Array.from({ length: 5000 }, () => bridge.invoke('much'));
    globalThis.all = Promise.all(asking).then((answers) => answers.length);
    null;
  }`);
  await eventually(() => expect(asked).toBe(1000));
  // Reaching 1000 is not enough; the pause shows that the count also stops there while 4000
  // requests wait.
  await page.evaluate('new Promise((done) => setTimeout(done, 100))');
  expect(asked).toBe(1000);
  answer();
  // The waiting requests are held back, not dropped: all 5000 get their answer.
  expect(await page.evaluate('all')).toBe(5000);
  stop();
});

it('hears when the displays change', async () => {
  const { page } = await open();
  const changed = vi.fn();
  const stop = shell.displays.onChange(changed);
  // Takes 30 pixels from the top of the screen, as a panel would, which moves the work area down
  // to y = 30.
  await page.debugger.send('Emulation.updateScreen', {
    screenId: shell.displays.primary.id,
    workAreaInsets: { top: 30 },
  });
  await eventually(() => expect(changed).toHaveBeenCalled());
  expect(shell.displays.primary.workArea.y).toBe(30);
  stop();
});

it('forgets the requests of a document that was left', async () => {
  const { page } = await open();
  let answer: (value: string) => void = () => {};
  // An answer that the test holds back until the document that asked for it has been replaced.
  const late = new Promise<string>((resolve) => {
    answer = resolve;
  });
  const stop = shell.requests.handle('late', () => late);
  await page.evaluate(`void bridge.invoke('late').then((value) => { globalThis.late = value; })`);
  // The listener is in place before the reload, so its end cannot be missed.
  const loaded = new Promise<void>((resolve) => page.onLoadFinished(resolve));
  page.reload();
  await loaded;
  // The first request of the new document, as the late one was of the old.
  const answerToNew = vi.fn<() => Promise<string>>(() => new Promise(() => {}));
  const stopNew = shell.requests.handle('new', answerToNew);
  // This request stays unanswered for good. If `late` is ever set in the new document, the answer
  // meant for the old one was delivered to it.
  await page.evaluate(`void bridge.invoke('new').then((value) => { globalThis.late = value; })`);
  await eventually(() => expect(answerToNew).toHaveBeenCalled());
  answer('too late');
  // Time for a wrongly delivered answer to arrive, since its absence gives no event.
  await page.evaluate('new Promise((done) => setTimeout(done, 50))');
  expect(await page.evaluate(`[typeof bridge, typeof late]`)).toEqual(['object', 'undefined']);
  stop();
  stopNew();
});

it('hears of a page that crashed, and can load it again', async () => {
  const { page } = await open();
  const gone = new Promise<{ reason: string }>((resolve) => page.onGone(resolve));
  // An evaluation that would never end by itself; the crash has to reject it with a code and not
  // leave its caller waiting. The catch is attached at once so that the rejection is never
  // unhandled.
  const evaluating = page.evaluate('new Promise(() => {})').catch((error) => error.errorCode);
  // The command may fail because the page dies before it can reply, so its own outcome is ignored.
  await page.debugger.send('Page.crash').catch(() => {});
  expect((await gone).reason).toBe('crashed');
  expect(await evaluating).toBeTypeOf('string');
  const loaded = new Promise<void>((resolve) => page.onLoadFinished(resolve));
  page.reload();
  await loaded;
  expect(await page.evaluate('typeof bridge')).toBe('object');
  // Asking for paths has to work in the reloaded page too, not just the presence of the bridge.
  await dropFile(page);
});

it('takes a page that is loaded anew from outside for no closed window', async () => {
  const window = await open();
  const asked = vi.fn();
  window.onClose(asked);
  await click(window.page);
  const loaded = new Promise<void>((resolve) => window.page.onLoadFinished(resolve));
  // Reloads through the debugger and not through `page.reload`, so the shell is not told
  // beforehand and must tell the leaving document from a closing window.
  await window.page.debugger.send('Page.reload');
  await loaded;
  expect(asked).not.toHaveBeenCalled();
  expect(window.isDestroyed).toBe(false);
  // The counterpart: a page that really closes does ask, and exactly once.
  await window.page.debugger.send('Page.close');
  await eventually(() => expect(asked).toHaveBeenCalledOnce());
});

it('closes a page that never answers', async () => {
  const stuck = await open();
  const other = await open();
  // The endless loop keeps the page from ever answering. Its evaluation fails when the window
  // goes, which is expected and ignored.
  stuck.page.evaluate('for (;;);').catch(() => {});
  stuck.destroy();
  // Shows that the shell did not get stuck in closing and that another window still answers.
  expect(await other.page.evaluate('1 + 1')).toBe(2);
});

it('opens windows again after the browser was killed', async () => {
  const window = await open();
  const closed = vi.fn();
  window.onClosed(closed);
  // Left open on purpose, to see that callers waiting for a page are released when the browser
  // dies.
  const waiting = window.page.evaluate('new Promise(() => {})').catch((error) => error.errorCode);
  await killBrowser('data');
  await eventually(() => expect(closed).toHaveBeenCalledOnce());
  expect(await waiting).toBe('TARGET_GONE');
  // Windows of the dead browser are taken off the list, so the application does not go on using
  // them.
  expect(shell.windows.all).toEqual([]);
  // Opening a window is enough to get a working browser again; nothing is restarted by hand.
  const next = await open();
  expect(await next.page.evaluate('typeof bridge')).toBe('object');
});

it('finds what pages have stored after a loss of power', async () => {
  // Starts a separate shell on the folder "power", so that the second start finds what the first
  // has left. The shell is disposed of even if the work fails.
  const start = async <T>(work: (page: Page) => Promise<T>): Promise<T> => {
    const other = createShell({ applicationPath: files.path(''), headless: true, endProcess() {} });
    other.application.setFolder('userData', files.path('power'));
    await other.application.whenReady();
    const { page } = other.windows.create({
      title: 'W',
      size: { width: 300, height: 200 },
      page: {},
    });
    await page.loadFile(files.path('app/two.html'));
    return work(page).finally(() => other.dispose());
  };
  const folder = files.path('power/browser/Default/Local Storage/leveldb');
  await start(async (page) => {
    // Left to itself, the browser would keep the second one back for a minute.
    for (const width of ['width 300', 'width 400']) {
      await page.evaluate(`localStorage.setItem('sidebar', '${width}')`);
      // Looks for the text in the database files themselves, because reading it back through the
      // page would not show whether it has reached the disk. Read as latin1, any bytes can be
      // searched as text.
      await eventually(async () => {
        const names = await readdir(folder);
        const texts = names.map((name) => readFile(join(folder, name), 'latin1'));
        expect((await Promise.all(texts)).join()).toContain(width);
      });
    }
    // Killed only after both values were found on disk, so nothing is left to an orderly shutdown.
    await killBrowser('power');
  });
  // The lock that was left names a number that another program has by now.
  const lock = files.path('power/browser/SingletonLock');
  await rm(lock);
  // Names this test's own process, which is certainly alive. The browser must not take the lock
  // for that of a running browser and refuse to start.
  await symlink(`${hostname()}-${process.pid}`, lock);
  const found = await start((page) => page.evaluate(`localStorage.getItem('sidebar')`));
  // The later of the two values must win after the restart.
  expect(found).toBe('width 400');
});
