// Shows the controls of the interface, and whole screens with made-up content, to who works on them.
//   npm run gallery                     serves the page, and builds it anew at every reload
//   npm run gallery -- --shots FOLDER   saves pictures of every view, in both schemes and all sizes;
//                                       "--language de" in another language, "--only mcp" some of them
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:http';
import { basename, join, resolve } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { parseArgs } from 'node:util';
import { pageBundles } from './build.mjs';
import { ensureBrowser, ensurePackages } from './prepare.mjs';
import { giveUp, projectRoot } from './runtime.mjs';

/** As in the application: what needs more than this would not work there. */
const POLICY = [
  "default-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
].join('; ');

const PAGE = `<!doctype html>
<html lang="en" data-theme="light" data-platform="linux">
  <head>
    <meta charset="utf-8" />
    <title>Gallery</title>
    <link rel="stylesheet" href="/main.css" />
  </head>
  <body>
    <div id="root"></div>
    <script type="module" src="/main.js"></script>
  </body>
</html>
`;

const TYPES = {
  js: 'text/javascript',
  css: 'text/css',
  svg: 'image/svg+xml',
  woff2: 'font/woff2',
};

const SIZES = [
  [900, 700],
  [1040, 700],
  [1440, 900],
  [1920, 1200],
];
const SCREENS = [
  'home',
  'sidebar',
  'turn',
  'steps',
  'long',
  'permission',
  'plan',
  'review',
  'file',
  'pulls',
  'plugins',
  'subagent',
  'question',
  'tasks',
  'general',
  'ai',
  'voice',
  'shortcuts',
  'instructions',
  'models',
  'skills',
  'import',
  'mcp',
  'subagents',
  'sync',
  'remoteHosts',
  'projects',
  'about',
  'account-panel',
  'account-form',
  'account-code',
  'guide-form',
  'guide-plans',
  'guide-keys',
];
const SHEETS = ['basics', 'controls', 'code', 'prose', 'lists', 'settings', 'market', 'palettes'];
/** The buttons to press first in the view of overlays. */
const OVERLAYS = {
  'dialog-large': '#large-trigger',
  'dialog-form': '#form-trigger',
  'dialog-bare': '#bare-trigger',
  'dialog-delete': '#delete-trigger',
  menu: '#menu-trigger',
  popover: '#popover-trigger',
  dialog: '#dialog-trigger',
  announcements: '.platform-notice-button',
};

/** A row of the user's skills, servers or subagents, by how its description begins. */
const rowOf = (words) => `.capability-row:has([title^="${words}"])`;
const LOGBOOK = rowOf('Searches the history');

const MARKET_TAB = '[aria-controls="plugins-panel-market"]';

/** Other screens: the view that each begins in, and the presses that lead there. */
const PRESSED = {
  'phone-code': ['turn', '[data-nav="phone"]'],
  'phone-resting': ['turn', '[data-nav="phone"]', '.phone-actions .btn'],
  'voice-listening': ['turn', '.voice-button'],
  'voice-transcribing': ['turn', '.voice-button', '.voice-overlay .btn-primary'],
  'plugins-details': ['plugins', '[aria-label*="Signal Flags"].plugins-row-toggle'],
  'plugins-settings': [
    'plugins',
    `.plugins-row:has([aria-label*="Crow’s Nest"]) .icon-btn:nth-of-type(2)`,
  ],
  'plugins-market': ['plugins', MARKET_TAB],
  'plugins-sheet': ['plugins', MARKET_TAB, '.market-entry-name'],
  'plugins-review': ['plugins', '[data-updatable] .btn'],
  'plugins-progress': ['plugins', MARKET_TAB, '.market-entry .btn', '.dialog .btn-primary'],
  'import-found': ['import', '.import-idle .btn', '.import-row .import-check'],
  'import-servers': ['import', '#import-tab-mcp', '#import-panel-mcp .import-idle .btn'],
  'skills-sheet': ['skills', `${rowOf('Use when drafting')} .icon-btn`],
  'skills-market': ['skills', '.capability-toolbar .btn:not(.btn-primary)'],
  'skills-preview': [
    'skills',
    '.capability-toolbar .btn:not(.btn-primary)',
    '.market-entry .btn:not(:disabled)',
  ],
  'mcp-sheet': ['mcp', `${LOGBOOK} .icon-btn`],
  'mcp-paste': ['mcp', '.capability-toolbar .btn:nth-last-child(2)'],
  'mcp-menu': ['mcp', `${LOGBOOK} [aria-haspopup]`],
  'mcp-allow': ['mcp', `${rowOf('Reads the charts')} [role="switch"]`],
  'mcp-market': ['mcp', '.capability-toolbar .btn:not(.btn-primary)'],
  'mcp-install': [
    'mcp',
    '.capability-toolbar .btn:not(.btn-primary)',
    '.market-entry .btn[title*="brave-search"]',
  ],
  'sync-more': ['sync', '.sync-buttons .btn', '.settings-card-action .btn'],
  'sync-running': ['sync', '.sync-buttons .btn:nth-child(2)'],
  'sync-failed': ['sync', '.settings-toggle', '.sync-problem .disclosure-summary'],
  'remoteHosts-pair': ['remoteHosts', '#remote-host-add-pair'],
  'subagents-sheet': ['subagents', `${rowOf('Review specific code')} .icon-btn`],
  'plugins-templates': ['plugins', '.plugins-menu-wrap button', '[data-action="newFromTemplate"]'],
};

/** Keeps what it has parsed, so that building again takes a moment only. */
async function createBundle({ source, fast }) {
  const { context } = await import('esbuild');
  const parts = pageBundles({
    absWorkingDir: projectRoot,
    entryPoints: { main: source },
    outdir: 'gallery',
    write: false,
    sourcemap: 'linked',
    minify: fast,
    define: { 'process.env.NODE_ENV': fast ? '"production"' : '"development"' },
    logLevel: 'warning',
  });
  const bundles = await Promise.all(Object.values(parts).map(context));
  return {
    /** The files by their names. */
    async rebuild() {
      const built = await Promise.all(bundles.map((bundle) => bundle.rebuild()));
      const files = built.flatMap(({ outputFiles }) => outputFiles);
      return new Map(files.map(({ path, contents }) => [basename(path), contents]));
    },
    dispose: () => Promise.all(bundles.map((bundle) => bundle.dispose())),
  };
}

/**
 * Serves the gallery on this machine alone, or another page. With `rebuild`, every page shows the
 * newest sources; with `fast`, it is built as the application's own.
 */
export async function serveGallery({
  port = 0,
  rebuild = false,
  source = 'src/renderer/gallery/main.tsx',
  fast = false,
} = {}) {
  const bundle = await createBundle({ source, fast });
  let files = await bundle.rebuild();
  const server = createServer(async ({ url = '/' }, response) => {
    const name = new URL(url, 'http://gallery').pathname.slice(1);
    try {
      if (!name && rebuild) files = await bundle.rebuild();
      const content = name ? files.get(name) : PAGE;
      const type = TYPES[name.split('.').at(-1)] ?? 'text/html';
      response.writeHead(content ? 200 : 404, {
        'content-type': `${type}; charset=utf-8`,
        'content-security-policy': POLICY,
      });
      response.end(content);
    } catch (error) {
      response.writeHead(500).end(String(error));
    }
  });
  await new Promise((listening) => server.listen(port, '127.0.0.1', listening));
  return {
    address: `http://127.0.0.1:${server.address().port}/`,
    async close() {
      await bundle.dispose();
      await new Promise((closed) => server.close(closed));
    },
  };
}

/** In the page: everything has moved to where it belongs, and its letters are there. */
async function settle() {
  const frame = () => new Promise((drawn) => requestAnimationFrame(drawn));
  for (let times = 0; times < 4; times++) await frame();
  await document.fonts.ready;
  for (const animation of document.getAnimations()) {
    if (animation.effect.getComputedTiming().endTime < Number.POSITIVE_INFINITY) animation.finish();
    else animation.currentTime = 0;
  }
  await frame();
}

/** Everything there is to see: its name, view, size and the buttons to press first. */
function picturesOf() {
  const pictures = [];
  for (const view of SCREENS) {
    for (const size of SIZES) pictures.push({ name: `${view}-${size.join('x')}`, view, size });
  }
  for (const [name, [view, ...press]] of Object.entries(PRESSED)) {
    pictures.push({ name, view, size: SIZES[2], press });
  }
  for (const view of SHEETS) pictures.push({ name: view, view, size: SIZES[2], fullPage: true });
  for (const [name, press] of Object.entries(OVERLAYS)) {
    const size = SIZES[name.startsWith('dialog-') ? 2 : 1];
    pictures.push({ name, view: 'overlays', size, press: [press], isQuick: true });
  }
  return ['light', 'dark'].flatMap((theme) =>
    pictures.map((picture) => ({ ...picture, theme, file: `${picture.name}-${theme}` })),
  );
}

async function takePictures(address, { shots, only = '', language = 'en' }) {
  const folder = resolve(shots);
  const { launch } = await import('puppeteer-core');
  const browser = await launch({
    executablePath: await ensureBrowser(),
    pipe: true,
    args: [
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      // A mouse: without a screen there is none, and rows show all their buttons as on touch screens.
      '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
    ],
  });
  const shoot = async (
    page,
    { file, view, theme, size, fullPage = false, press = [], isQuick },
  ) => {
    const [width, height] = size;
    await page.setViewport({ width, height });
    await page.goto(`${address}?${new URLSearchParams({ view, theme, language })}`);
    await page.waitForSelector('[data-gallery-ready]');
    // Parts of the window are fetched when they are drawn.
    await page.waitForNetworkIdle({ idleTime: 200 });
    for (const selector of press) {
      await page.locator(selector).click();
      // Buttons take no press in their first moment.
      if (!isQuick) await new Promise((passed) => setTimeout(passed, 600));
    }
    await page.evaluate(settle);
    const path = join(folder, `${file}.png`);
    await page.screenshot({ path, fullPage });
    console.log(path);
  };
  const waiting = picturesOf().filter(({ file }) => file.includes(only));
  /** Each in a window of its own, as only one page of a window is drawn. */
  const work = async () => {
    const page = await (await browser.createBrowserContext()).newPage();
    page.on('pageerror', (error) => console.error(error));
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      await shoot(page, next).catch((error) => console.error(next.file, error.message));
    }
  };
  try {
    await mkdir(folder, { recursive: true });
    await Promise.all(Array.from({ length: 4 }, work));
  } finally {
    await browser.close();
  }
}

function readOptions() {
  try {
    return parseArgs({
      options: {
        shots: { type: 'string' },
        only: { type: 'string' },
        language: { type: 'string' },
        port: { type: 'string' },
      },
    });
  } catch {
    return giveUp(
      'The options are --shots FOLDER, --only NAME, --language CODE and --port NUMBER, and none to look at the page.',
    );
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const { values } = readOptions();
  await ensurePackages();
  const gallery = await serveGallery({ port: Number(values.port ?? 0), rebuild: !values.shots });
  if (values.shots) {
    await takePictures(gallery.address, values);
    await gallery.close();
  } else {
    console.log(`The gallery is at ${gallery.address}`);
  }
}
