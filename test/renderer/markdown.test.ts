/*
 * Renders chat texts in a real browser page and checks what the page then holds, asks for, copies
 * or shows. One gallery is opened for the whole run, and `read` puts a text into its `prose` page,
 * so the tests share a page and anything installed in it. A listener set up before the first test
 * collects requests to `.example` hosts in `requested`, which is emptied before each test.
 * Rendering goes on after `read` returns, so the tests wait for a selector or poll before they
 * assert.
 */
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { IPC } from '#shared/ipc';
import { type GalleryBrowser, openGallery } from '#test/gallery';

let gallery: GalleryBrowser;
/** The page's requests to the hosts that the texts name. */
let requested: string[] = [];

beforeAll(async () => {
  gallery = await openGallery();
  const { page } = gallery;
  page.on('request', (request) => {
    // The reserved ending `.example` tells the addresses in the texts from the requests that the
    // gallery makes for itself.
    if (new URL(request.url()).hostname.endsWith('.example')) requested.push(request.url());
  });
});
afterAll(() => gallery.close());
// The listener and the page outlive a test, so requests left from one would otherwise count in the
// next.
beforeEach(() => {
  requested = [];
});

const read = (text: string) => gallery.open('prose', { text });
const textOf = (selector: string) => gallery.page.$eval(selector, ({ textContent }) => textContent);

// Each way of loading has its own numbered address, so a failure names the one that got through.
// The scripts and `javascript:` links would set the title to 1, which the check for `Gallery`
// would notice.
it('runs nothing that a text contains, and asks no other machine', async () => {
  await read(
    [
      '![a](https://a.example/1.png) <img src="https://a.example/2.png" onerror="document.title=1">',
      '<video src="https://a.example/3.mp4" poster="https://a.example/4.png" autoplay></video>',
      '<style>* { background: url(https://a.example/5.png) }</style>',
      '<script>document.title = 1</script>',
      '[press](javascript:document.title=1) <iframe src="https://a.example/6"></iframe>',
      '$\\includegraphics{https://a.example/7.png}$ $\\href{javascript:document.title=1}{x}$',
      '```mermaid\nflowchart LR\n  A["<img src=https://a.example/8.png>"] --> B\n  click A "https://a.example/9"\n```',
    ].join('\n\n'),
  );
  // The diagram and the formula have to be drawn before the checks. What follows asserts that
  // things are absent, and that would hold trivially on a page that has not rendered them yet.
  await gallery.page.waitForSelector('.mermaid-svg svg');
  await gallery.page.waitForSelector('.math');
  expect(
    await gallery.page.$$('.prose-chat :is(script, style, iframe, a[href^="javascript"])'),
  ).toEqual([]);
  // A diagram is drawn as an SVG of its own, where links, pictures and embedded HTML have other
  // element names than in the prose, so it needs a separate look.
  expect(await gallery.page.$$('.mermaid-svg :is(a, image, foreignObject)')).toEqual([]);
  expect(await gallery.page.title()).toBe('Gallery');
  expect(requested).toEqual([]);
});

it.each([
  'flowchart LR\n  subgraph Group\n  A -->|yes| B\n  end',
  'sequenceDiagram\n  A->>B: Hello\n  Note over A: A note',
  'classDiagram\n  Animal <|-- Duck : is',
  'erDiagram\n  CUSTOMER ||--o{ ORDER : places',
  'mindmap\n  root((idea))\n    A',
  'timeline\n  title History\n  2002 : A',
  'pie title Pets\n  "Dogs" : 3\n  "Cats" : 1',
])('letters a diagram in the ink of each theme: %s', async (source) => {
  await read(`\`\`\`mermaid\n${source}\n\`\`\``);
  await gallery.page.waitForSelector('.mermaid-svg text');
  // Switches the theme on the root element and reads the computed fill of each text at once, as in
  // `yes in rgb(…)`. The diagram is not rendered anew in between, so its colours have to follow
  // the theme by style alone.
  const lettersIn = (theme: string) =>
    gallery.page.evaluate(`(() => {
      document.documentElement.dataset.theme = '${theme}';
      return [...document.querySelectorAll('.mermaid-svg text')].map(
        (text) => text.textContent + ' in ' + getComputedStyle(text).fill);
    })()`) as Promise<string[]>;
  const light = await lettersIn('light');
  const dark = await lettersIn('dark');
  // Without any letters both lists would be empty and the next check would pass with nothing
  // compared.
  expect(light.length).toBeGreaterThan(0);
  // An entry joins a text with its colour, so one found in both lists is a text whose ink stayed
  // the same when the theme changed.
  expect(dark.filter((letters) => light.includes(letters))).toEqual([]);
});

it('shows pictures of a host once its name was pressed, and of that host only', async () => {
  await read(
    '![a](https://a.example/1.png) ![b](https://a.example/2.png) ![c](https://b.example/3.png)',
  );
  // The attribute holds the host, a `#` and the session, so the prefix picks the host in whichever
  // session the page uses. Two pictures come from `a.example`, and one press must release both: of
  // three buttons, only that of `b.example` is left.
  await gallery.page.click('[data-picture-host^="a.example#"]');
  await vi.waitFor(async () =>
    expect(await gallery.page.$$('[data-picture-host]')).toHaveLength(1),
  );
  expect(await textOf('[data-picture-host]')).toContain('b.example');
});

it('shows them in the session only in which the name was pressed', async () => {
  const text = '![a](https://a.example/1.png)';
  await gallery.open('prose', { text, sessions: 'one,two' });
  await gallery.page.click('[data-picture-host="a.example#one"]');
  // The fragment carries the session. The exact list shows that one request went out, for session
  // `one`, although the same text stands in both.
  await vi.waitFor(() => expect(requested).toEqual(['https://a.example/1.png#one']));
  expect(await gallery.page.$$('[data-picture-host="a.example#two"]')).toHaveLength(1);
});

it('tells where a link leads that pretends to lead elsewhere', async () => {
  const links = [
    '[bank.example](https://elsewhere.example/x)',
    '[ba\u200bnk.example](https://elsewhere.example/x)',
    '[see bank.example for it](https://elsewhere.example/x)',
    '[main.ts](https://code.example/main.ts)',
    '[see www.code.example/a.b.cd](https://code.example/)',
  ];
  await read(links.join('\n\n'));
  expect(
    await gallery.page.$$eval('.prose-chat p', (all) => all.map((p) => p.textContent)),
  ).toEqual([
    'bank.example (elsewhere.example)',
    'ba\u200bnk.example (elsewhere.example)',
    'see bank.example for it (elsewhere.example)',
    'main.ts',
    'see www.code.example/a.b.cd',
  ]);
  const link = await gallery.page.waitForSelector('.prose-chat a');
  const { x, y } = (await link?.clickablePoint()) ?? { x: 0, y: 0 };
  // A pointer that comes to rest on the link, not one that the page has brought the link to.
  for (const step of [0, 1]) await gallery.page.mouse.move(x + step, y);
  await gallery.page.waitForSelector('.ui-tooltip');
  expect(await textOf('.ui-tooltip')).toBe('https://elsewhere.example/x');
});

it('has the address of a link ready for what is done with it, and none for the browser to show', async () => {
  await read('[page](https://elsewhere.example/x)');
  const { page } = gallery;
  // The listeners note at each event whether the link has a usable address at that moment: the
  // address itself, or `false` if `href` does not parse. They sit on the window, so handlers
  // further down have had their turn first. A later event of the same type overwrites the earlier
  // note, and `preventDefault` keeps the page from being left.
  await page.evaluate(`{
    const link = document.querySelector('.prose-chat a');
    window.seen = {};
    for (const type of ['focusin', 'mousemove', 'mousedown', 'click', 'auxclick', 'copy']) {
      addEventListener(type, (event) => {
        event.preventDefault();
        seen[type] = URL.canParse(link.href) && link.href;
      });
    }
  }`);
  await page.keyboard.press('Tab');
  await page.hover('.prose-chat a');
  await page.keyboard.down('Control');
  await page.click('.prose-chat a');
  await page.keyboard.up('Control');
  await page.click('.prose-chat a', { button: 'middle' });
  await page.evaluate(`document.execCommand('selectAll'), document.execCommand('copy')`);
  const address = 'https://elsewhere.example/x';
  // Focus and pointer movement find no address, while pressing, clicking and copying do. The
  // address therefore has to be in place by `mousedown`, before the browser acts on the click.
  expect(await page.evaluate('seen')).toEqual({
    focusin: false,
    mousemove: false,
    mousedown: address,
    click: address,
    auxclick: address,
    copy: address,
  });
});

it('copies the source of a formula that the selection cuts through, and leaves the selection', async () => {
  await read('It costs \\$5, so $a^2$ and\n\n$$\nb\n$$\n\nend');
  await gallery.page.waitForSelector('.katex-display');
  // The selection runs from the first paragraph into the drawn form of the second formula. The
  // copy event is made by hand with its own `DataTransfer`, so what the page puts in it can be
  // read without the system clipboard.
  const copied = await gallery.page.evaluate(`(() => {
    const selection = document.getSelection();
    const first = document.querySelector('.prose-chat p');
    selection.setBaseAndExtent(first, 0, document.querySelector('.katex-display .katex-html'), 1);
    const before = selection.toString();
    const clipboardData = new DataTransfer();
    document.dispatchEvent(new ClipboardEvent('copy', { clipboardData, cancelable: true }));
    return { text: clipboardData.getData('text/plain'), isSame: before === selection.toString() };
  })()`);
  // The formula that was cut comes out whole with its `$$` lines, and the dollar sign of the price
  // keeps its backslash, so the copy reads as the same Markdown again. The word `end` lies behind
  // the selection and is missing.
  expect(copied).toEqual({ text: 'It costs \\$5, so $a^2$ and\n\n$$\nb\n$$', isSame: true });
});

it('shows all pictures of the disk, and anew when a turn may have changed them', async () => {
  const { page } = gallery;
  // A main process that knows one picture, and says what the test has it say.
  const { identifier } = await page.evaluateOnNewDocument(`
    let width = 1;
    window.tell = (event) => window.hear({ sessionId: 's', ts: 0, event });
    window.wexaDesktop = {
      platform: 'linux',
      on: (channel, listener) => {
        if (channel === ${JSON.stringify(IPC.event.agentMessage)}) window.hear = listener;
        return () => {};
      },
      invoke: async (channel) => {
        if (channel !== ${JSON.stringify(IPC.invoke.fsReadImageDataUrl)}) return { ok: true };
        const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="' + width++ + '0" height="9"/>';
        return { ok: true, data: { kind: 'image', dataUrl: 'data:image/svg+xml,' + encodeURIComponent(svg) } };
      },
    };
  `);
  await read('![chart](docs/chart.png)');
  const width = () => page.$eval('.chat-image-local', (image) => image.clientWidth);
  await page.waitForSelector('.chat-image-local');
  await vi.waitFor(async () => expect(await width()).toBe(10));
  // A turn that ends without a tool having run gives no reason to read the picture again, so the
  // width stays at 10.
  await page.evaluate(`tell({ type: 'agent_end' })`);
  expect(await width()).toBe(10);
  // With a tool's end before the turn's end the file may have changed, and the second read shows
  // as a width of 20.
  await page.evaluate(`tell({ type: 'tool_end' }); tell({ type: 'agent_end' })`);
  await vi.waitFor(async () => expect(await width()).toBe(20));

  await read(Array.from({ length: 60 }, (_, index) => `![icon](${index}.png)`).join('\n'));
  const count = async () => (await page.$$('.chat-image-local')).length;
  await vi.waitFor(async () => expect(await count()).toBe(60));
  await page.removeScriptToEvaluateOnNewDocument(identifier);
});

it('goes on while a line of code hangs the highlighter, and colours other long lines', async () => {
  // One unbroken value of 1,800 characters makes the line that the highlighter hangs on. The other
  // line has 819 characters and ends in a comment, whose colour shows that highlighting reached
  // its end.
  const secret = `key = "${'a1b2'.repeat(450)}"`;
  const long = `let sum = 0${' + 1'.repeat(200)}; // end`;
  // A timer is due every 10 ms, so a blocked main thread shows as a long gap between two ticks. It
  // is installed before the text is opened to cover the whole rendering.
  await gallery.page.evaluateOnNewDocument(`
    window.longestPause = 0;
    let last = performance.now();
    setInterval(() => {
      longestPause = Math.max(longestPause, performance.now() - last);
      last = performance.now();
    }, 10);
  `);
  await read(`\`\`\`tf\n${secret}\na = "b"\n\`\`\`\n\n\`\`\`ts\n${long}\n\`\`\``);
  // The coloured comment belongs to the second block, so its arrival proves that the first one did
  // not hold it up. The first block must still show its line in full.
  await gallery.page.waitForSelector('.code-comment');
  expect(await textOf('.code-block pre')).toContain(secret);
  expect(await gallery.page.evaluate('longestPause')).toBeLessThan(10_000);
});
