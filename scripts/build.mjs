// Bundles every program of the application into dist/.
import { existsSync } from 'node:fs';
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { ensurePackages } from './prepare.mjs';
import { projectRoot } from './runtime.mjs';

/** Programs that Node.js runs, by the name of their file in dist/. */
const PROGRAMS = {
  'main/main': 'src/main/composition/main.ts',
  'main/proxy-script-thread': 'src/main/network/proxy-script-thread.mjs',
  'main/x11-worker': 'src/platform/chromium/system/x11/worker.ts',
  'companions/host-core': 'companions/host-core/main.ts',
  'companions/host-core-parent-watch': 'companions/host-core/parent-watch.ts',
  'companions/host-core-key-store': 'companions/host-core/key-store-access.ts',
  'companions/agent-sidecar': 'companions/agent-sidecar/main.ts',
  'companions/service': 'companions/service/main.ts',
};

/** Scripts that run before a page's own. */
const BRIDGES = {
  'bridge/main-window': 'src/bridge/main-window.ts',
  'bridge/panel': 'src/platform/chromium/system/panels/pages/panel.ts',
};

/** Packages that load files of their own: they stay in node_modules. */
const EXTERNAL = [
  'better-sqlite3',
  '@napi-rs/keyring',
  '@vscode/ripgrep',
  'uiohook-napi',
  'jiti',
  'quickjs-wasi',
];

/** CommonJS packages inside an ES module still ask for `require`. */
const REQUIRE = `import { createRequire as $createRequire } from 'node:module';
const require = $createRequire(import.meta.url);`;

/** What a page loads by its name, with the first diagram and the first formula. */
const LATER = {
  'diagram-worker': 'src/renderer/transcript/markdown/diagram-worker.ts',
  math: 'node_modules/katex/dist/katex.min.css',
};

/** Grammars are many and large: the worker fetches the pieces that it needs, as the page does. */
const HIGHLIGHT_WORKER = { 'highlight-worker': 'src/renderer/kit/code/highlight-worker.ts' };

const existing = (entries) =>
  Object.fromEntries(
    Object.entries(entries).filter(([, source]) => existsSync(join(projectRoot, source))),
  );

const PAGE = 'src/renderer/main.tsx';

/** Typefaces that the page brings along; their licences go with them. */
const TYPEFACES = ['hanken-grotesk', 'geist-mono'];

/** With `development`, pages warn about wrong components, and are slower. */
export async function build({ development = false } = {}) {
  const { build: bundle } = await import('esbuild');
  const common = {
    absWorkingDir: projectRoot,
    outdir: 'dist',
    bundle: true,
    sourcemap: 'linked',
    logLevel: 'warning',
  };
  await rm(join(projectRoot, 'dist'), { recursive: true, force: true });
  await Promise.all([
    bundle({
      ...common,
      entryPoints: existing(PROGRAMS),
      platform: 'node',
      target: 'node26',
      format: 'esm',
      outExtension: { '.js': '.mjs' },
      external: EXTERNAL,
      banner: { js: REQUIRE },
    }),
    bundle({ ...common, entryPoints: existing(BRIDGES), format: 'iife', sourcemap: false }),
    bundle({
      ...common,
      entryPoints: { 'bridge/panel': 'src/renderer/panels.css' },
      loader: { '.woff2': 'dataurl' },
      target: 'chrome120',
      sourcemap: false,
      minify: true,
    }),
    buildPage(bundle, common, development),
  ]);
}

/**
 * A page's script comes in pieces, fetched when they are needed. Nobody would fetch the style sheets
 * of the pieces, so there is one for all of them.
 */
export const pageBundles = (options) => {
  const page = {
    bundle: true,
    format: 'esm',
    target: 'chrome120',
    jsx: 'automatic',
    assetNames: '[name]',
    ...options,
  };
  const loader = { '.svg': 'text', '.png': 'file', '.woff2': 'file' };
  return {
    script: {
      ...page,
      entryPoints: { ...options.entryPoints, ...HIGHLIGHT_WORKER },
      splitting: true,
      loader: { ...loader, '.css': 'empty' },
    },
    styles: { ...page, sourcemap: false, loader, write: false },
    later: {
      ...page,
      entryPoints: LATER,
      format: 'iife',
      sourcemap: false,
      loader: { ...loader, '.woff': 'empty', '.ttf': 'empty' },
    },
  };
};

/** The pieces without which a script does not begin, by the names of their files. */
function piecesOf({ outputs }, entry) {
  const pieces = new Set(Object.keys(outputs).filter((path) => outputs[path].entryPoint === entry));
  for (const piece of pieces) {
    for (const { path, kind } of outputs[piece].imports) {
      if (kind === 'import-statement') pieces.add(path);
    }
  }
  return [...pieces].map((path) => basename(path));
}

async function buildPage(bundle, common, development) {
  const folder = join(projectRoot, 'src/renderer');
  if (!existsSync(join(folder, 'main.tsx'))) return;
  const page = { ...common, outdir: 'dist/renderer', target: 'chrome120', minify: !development };
  const { script, styles, later } = pageBundles({
    ...page,
    entryPoints: { main: PAGE },
    define: {
      'process.env.NODE_ENV': JSON.stringify(development ? 'development' : 'production'),
    },
  });
  const writeStyles = async () => {
    const { outputFiles } = await bundle(styles);
    await mkdir(join(projectRoot, 'dist/renderer'), { recursive: true });
    const files = outputFiles.filter(({ path }) => !path.endsWith('.js'));
    await Promise.all(files.map(({ path, contents }) => writeFile(path, contents)));
  };
  /** The document names all pieces, so that they are fetched at once and not one after another. */
  const writeScript = async () => {
    const { metafile } = await bundle({ ...script, metafile: true });
    const links = piecesOf(metafile, PAGE).map(
      (name) => `<link rel="modulepreload" href="${name}" />`,
    );
    const document = await readFile(join(folder, 'index.html'), 'utf8');
    const filled = document.replace('</head>', `${links.join('')}</head>`);
    await writeFile(join(projectRoot, 'dist/renderer/index.html'), filled);
  };
  await Promise.all([
    writeScript(),
    bundle(later),
    writeStyles(),
    bundle({ ...page, entryPoints: ['src/renderer/first-paint.ts'], format: 'iife' }),
    ...TYPEFACES.map((name) =>
      cp(
        join(projectRoot, 'node_modules/@fontsource-variable', name, 'LICENSE'),
        join(projectRoot, 'dist/renderer', `${name}-license.txt`),
      ),
    ),
  ]);
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await ensurePackages();
  await build({ development: process.argv.includes('--development') });
}
