// Bundles every program of the application into dist/.
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { OLDEST_BROWSER } from '../src/platform/chromium/find-browser.mjs';
import { fingerprint, isBuilt, save } from './built.mjs';
import { licencesOf, notePackages } from './licences.mjs';
import { ensurePackages } from './prepare.mjs';
import { projectRoot } from './runtime.mjs';
import { step } from './steps.mjs';

/** Programs that Node.js runs, by the places of their files in dist/. */
export const PROGRAMS = {
  'main/main': 'src/main/composition/main.ts',
  'main/proxy-script-thread': 'src/main/network/proxy-script-thread.mjs',
  'main/x11-worker': 'src/platform/chromium/system/x11/worker.ts',
  'main/phone-voice-thread': 'src/main/phone/voice/decode-thread.ts',
  'main/microphone-thread': 'src/platform/chromium/system/microphone-thread.ts',
  'main/utility-guard-process': 'src/platform/chromium/system/utility-guard-process.mjs',
  'companions/host-core': 'companions/host-core/main.ts',
  'companions/host-core-parent-watch': 'companions/host-core/parent-watch.ts',
  'companions/host-core-key-store': 'companions/host-core/key-store-access.ts',
  'companions/agent-sidecar': 'companions/agent-sidecar/main.ts',
  'companions/agent-sidecar-pictures': 'companions/agent-sidecar/pictures/thread.ts',
  'commands/wexa-plugin': 'src/main/plugins/packages/command.ts',
};

/** Beside them, what a start from the sources has on this machine instead of the outside. */
const FROM_SOURCES = {
  ...PROGRAMS,
  'companions/service': 'companions/service/main.ts',
  'companions/phone-connector': 'companions/phone-connector/main.ts',
};

/** An installed application has an entry of its own, as it starts without the scripts. */
const INSTALLED = { ...PROGRAMS, 'main/main': 'src/main/composition/installed.ts' };

/**
 * The pieces that several programs share, in the folder where the main process finds its threads.
 */
const SHARED_PIECES = 'main/[name]-[hash]';

/**
 * The program in the processes of plugins: one file in a folder of its own, since they may read
 * nothing else of ours, and there may be many.
 */
const PLUGIN_HOST = 'companions/plugin-host/main.ts';

/** Scripts that run before a page's own. */
const BRIDGES = {
  'bridge/main-window': 'src/bridge/main-window.ts',
  'bridge/plugin-page': 'src/bridge/plugin-page.ts',
  'bridge/panel': 'src/platform/chromium/system/panels/pages/panel.ts',
};

const PAGE_TARGET = `chrome${OLDEST_BROWSER}`;

/** Packages that load files of their own: they stay in node_modules. */
export const EXTERNAL = [
  'better-sqlite3',
  '@napi-rs/keyring',
  '@picovoice/pvrecorder-node',
  '@vscode/ripgrep',
  'uiohook-napi',
  'jiti',
  'quickjs-wasi',
  '@napi-rs/canvas',
  '@silvia-odwyer/photon-node',
  'h264-mp4-encoder',
  'silk-wasm',
];

/** All others bring the text along in their folders. */
const EXTERNAL_WITHOUT_LICENCE = ['node_modules/@picovoice/pvrecorder-node'];

/** The licences of the packages that are in the programs. */
export const LICENCES = 'packages.LICENSE';

/** CommonJS packages inside an ES module still ask for `require`. */
const REQUIRE = `import { createRequire as $createRequire } from 'node:module';
const require = $createRequire(import.meta.url);`;

/** Files that a page loads by their names, with the first diagram and the first formula. */
const LATER = {
  'diagram-worker': 'src/renderer/transcript/markdown/diagram-worker.ts',
  math: 'node_modules/katex/dist/katex.min.css',
};

/** Grammars are many and large: the worker fetches the pieces that it needs, as the page does. */
const HIGHLIGHT_WORKER = { 'highlight-worker': 'src/renderer/kit/code/highlight-worker.ts' };

const PAGE = 'src/renderer/main.tsx';

/** Typefaces that the page brings along; their licences go with them. */
const TYPEFACES = ['hanken-grotesk', 'geist-mono'];

/**
 * Builds unless the newest sources are built already. With `development`, pages warn about wrong
 * components, and are slower.
 */
export async function ensureBuilt({ development = false } = {}) {
  const sources = fingerprint(development ? 'development' : 'production');
  if (isBuilt(sources)) return;
  const { build: bundle, stop } = await import('esbuild');
  await step(
    'Building the application',
    save(sources, () =>
      build({ bundle, programs: FROM_SOURCES, development, options: { sourcemap: 'linked' } }),
    ),
  );
  // The bundler's own process would stay as long as whoever builds.
  await stop();
}

/**
 * The files of dist/ as they are installed, and the licences of what is in them. Names stay, since
 * logs show them.
 */
export async function buildInstalled(version) {
  const { build: bundler, stop } = await import('esbuild');
  const { bundle, packages } = notePackages(bundler);
  const files = await build({
    bundle,
    programs: INSTALLED,
    compiled: `process.env.WEXA_DESKTOP_DATA_DIR || join(homedir(), '.wexa-desktop'), 'compiled', '${version}'`,
    options: { minifyWhitespace: true, minifySyntax: true },
  });
  await stop();
  return [...files, await licenceFile([...packages, ...EXTERNAL_WITHOUT_LICENCE])];
}

/** Beside the programs' folder. */
export const licenceFile = async (packages) => ({
  path: join(projectRoot, LICENCES),
  contents: await licencesOf(packages),
});

async function build({ bundle, programs, compiled, development = false, options }) {
  const common = {
    absWorkingDir: projectRoot,
    outdir: 'dist',
    bundle: true,
    write: false,
    logLevel: 'warning',
    ...options,
  };
  const files = await Promise.all([
    buildPrograms(bundle, common, programs, compiled),
    filesOf(
      bundle({
        ...common,
        entryPoints: { 'plugin-host/plugin-host': PLUGIN_HOST },
        platform: 'node',
        target: 'node26',
        format: 'cjs',
        outExtension: { '.js': '.cjs' },
        minify: true,
        sourcemap: false,
      }),
    ),
    filesOf(bundle({ ...common, entryPoints: BRIDGES, format: 'iife', sourcemap: false })),
    filesOf(
      bundle({
        ...common,
        entryPoints: { 'bridge/panel': 'src/renderer/panels.css' },
        loader: { '.woff2': 'dataurl' },
        target: PAGE_TARGET,
        sourcemap: false,
        minify: true,
      }),
    ),
    buildPage(bundle, common, development),
  ]);
  return files.flat();
}

const filesOf = async (bundled) => (await bundled).outputFiles;

const built = (path, contents) => ({ path: join(projectRoot, 'dist', path), contents });

/**
 * The file that Node.js begins with: it has what was compiled kept for the next start. A variable
 * would do the same, but for the agent's commands, too.
 */
const beginning = (program, compiled) => `import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
enableCompileCache(join(${compiled}));
await import('./${program}.mjs');
`;

/**
 * Builds programs. Their later imports come in pieces of their own. `compiled` has the parts of a
 * path, as an expression: the folder in which the program keeps its compiled code.
 */
export async function buildPrograms(
  bundle,
  common,
  entries,
  compiled = "import.meta.dirname, '..', 'compiled'",
) {
  const programs = Object.entries(entries).map(([name, source]) => [`${name}-program`, source]);
  const files = await filesOf(
    bundle({
      target: 'node26',
      ...common,
      entryPoints: Object.fromEntries(programs),
      chunkNames: SHARED_PIECES,
      splitting: true,
      platform: 'node',
      format: 'esm',
      outExtension: { '.js': '.mjs' },
      external: EXTERNAL,
      loader: { '.html': 'text' },
      banner: { js: REQUIRE },
    }),
  );
  // The bundler would hand over such a package as "default" alone, and nobody would find its names.
  const nameless = files.find(({ text }) => /\bexport default [\w$]+\(\);?$/m.test(text));
  if (nameless) {
    throw new Error(
      `${basename(nameless.path)}: a CommonJS package can't be imported later by itself. ` +
        'Import a module of ours that exports what is needed of it.',
    );
  }
  return [
    ...files.map(({ path, text, contents }) => ({
      path,
      contents: path.endsWith('.mjs') ? inAscii(text) : contents,
    })),
    ...Object.keys(entries).map((name) => ({
      path: join(projectRoot, common.outdir, `${name}.mjs`),
      contents: beginning(`${basename(name)}-program`, compiled),
    })),
  ];
}

/** One letter beyond Latin, in a comment or a pattern, doubles the memory that a source takes. */
const inAscii = (source) =>
  source.replace(/(\\[\0-\x7f])|\\?([^\0-\x7f])/g, (_, escaped, unit) =>
    escaped ? escaped : `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );

/**
 * A page's script comes in pieces, fetched when they are needed. Nobody would fetch the style sheets
 * of the pieces, so there is one for all of them.
 */
export const pageBundles = (options) => {
  const page = {
    bundle: true,
    format: 'esm',
    target: PAGE_TARGET,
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
  const page = { ...common, outdir: 'dist/renderer', target: PAGE_TARGET, minify: !development };
  const { script, styles, later } = pageBundles({
    ...page,
    entryPoints: { main: PAGE },
    define: {
      'process.env.NODE_ENV': JSON.stringify(development ? 'development' : 'production'),
    },
  });
  const buildStyles = async () =>
    (await filesOf(bundle(styles))).filter(({ path }) => !path.endsWith('.js'));
  /** The document names all pieces, so that they are fetched at once and not one after another. */
  const buildScript = async () => {
    const { metafile, outputFiles } = await bundle({ ...script, metafile: true });
    const links = piecesOf(metafile, PAGE).map(
      (name) => `<link rel="modulepreload" href="${name}" />`,
    );
    const document = await readFile(join(projectRoot, 'src/renderer/index.html'), 'utf8');
    const filled = document.replace('</head>', `${links.join('')}</head>`);
    return [...outputFiles, built('renderer/index.html', filled)];
  };
  const files = await Promise.all([
    buildScript(),
    filesOf(bundle(later)),
    buildStyles(),
    filesOf(bundle({ ...page, entryPoints: ['src/renderer/first-paint.ts'], format: 'iife' })),
    ...TYPEFACES.map(async (name) => {
      const licence = join(projectRoot, 'node_modules/@fontsource-variable', name, 'LICENSE');
      return built(`renderer/${name}-license.txt`, await readFile(licence));
    }),
  ]);
  return files.flat();
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await ensurePackages();
  await ensureBuilt({ development: process.argv.includes('--development') });
}
