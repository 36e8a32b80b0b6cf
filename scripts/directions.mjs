// Holds the import lines of all sources to the rules below, which say who may import whom.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import process from 'node:process';
import { pathToFileURL } from 'node:url';
import { projectRoot } from './runtime.mjs';

/** The folders of the pages from the top down: each may import those of its own row and below. */
const PAGE_ROWS = [
  'gallery',
  'shell',
  'samples',
  'settings|account|plugins|scheduled|pulls|notice|phone',
  'dialogs|market',
  'composer',
  'transcript',
  'commands',
  'store',
  'kit',
  'foundation|theme',
];

/**
 * The areas of the main process from the top down: each may call those of its own row and below.
 * Types may come from anywhere.
 */
const MAIN_ROWS = [
  'browser',
  'agent|plugins|imports|remote',
  'control|sessions|settings|skills|mcp|phone|racp-server|notifications|diagnostics|updates',
  'workspace|turn-queue|shell|account|voice',
  'prompts|providers|markets|media|speech|scheduled',
  'children|network|contributions|outbox',
  'core',
  'log',
];

/** The same within two large folders. Files that stand beside the folders belong to no row. */
const ROWS_WITHIN = {
  'src/renderer/store': [
    'bootstrap|agent-events|messages',
    'prompts',
    'sessions',
    'projects|plans',
    'navigation',
    'transcripts|work-panel|sidebar|catalog',
    'drafts|account|settings',
    'rules',
  ],
  'src/renderer/composer': [
    'home',
    'dock',
    'field|menus|sending',
    'attachments|completion|voice',
    'editor|state',
  ],
};

/** One rule a row: it may not import the rows above it. */
const rowRules = (folder, rows, why, sparesTypes = false) =>
  rows.slice(1).map((row, above) => ({
    why,
    sparesTypes,
    from: new RegExp(`^${folder}/(?:${row})/`),
    to: new RegExp(`^${folder}/(?:${rows.slice(0, above + 1).join('|')})/`),
  }));

/** A rule forbids files that match `from` to import what matches `to`. `unless` spares files. */
const RULES = [
  ...rowRules(
    'src/renderer',
    PAGE_ROWS,
    'Pages are laid out in rows (PAGE_ROWS); none imports what stands above it.',
  ),
  ...rowRules(
    'src/main',
    MAIN_ROWS,
    'The areas of the main process are laid out in rows (MAIN_ROWS); none calls what stands above it.',
    true,
  ),
  ...Object.entries(ROWS_WITHIN).flatMap(([folder, rows]) =>
    rowRules(folder, rows, `${folder} is laid out in rows (ROWS_WITHIN), like the pages.`),
  ),
  {
    why: 'Shared modules run in every process: nothing of ours, no package, no runtime module.',
    from: /^src\/shared\//,
    to: /^(?!src\/shared\/|resources\/)/,
  },
  {
    why: 'What the programs of Node.js share knows shared modules and packages.',
    from: /^src\/node\//,
    to: /^src\/(?!node\/|shared\/)|^companions\//,
  },
  {
    why: "A folder's index.ts is its door; others import no deeper.",
    from: /^src\/(?:shared|node|main|renderer)\/[^/]+\//,
    to: /^src\/(?:shared|node|main|renderer)\/[^/]+\/(?!index\.tsx?$)/,
    within: /^src\/[^/]+\/[^/]+\//,
  },
  {
    why: 'The main process knows the desktop by its contract; only the entries choose the layer.',
    from: /^src\/main\//,
    to: /^src\/(?!main\/|shared\/|node\/|platform\/contract\/|probes\/)|^companions\//,
    unless: /^src\/main\/composition\/(?:main|installed|remote-host)\.ts$/,
  },
  {
    why: 'src/main/composition puts the areas together; an area gets what it needs handed to it.',
    from: /^src\/main\/(?!composition\/)/,
    to: /^src\/main\/composition\//,
  },
  {
    why: 'What plugins add is read by every area, so the list of it knows none.',
    from: /^src\/main\/contributions\//,
    to: /^src\/main\/(?!contributions\/)/,
  },
  {
    why: 'The agent, the sessions and the workspace serve these areas and know none of them; they read what is added in src/main/contributions.',
    from: /^src\/main\/(?:agent|sessions|workspace)\//,
    to: /^src\/main\/(?:plugins|mcp|skills|media|browser|control|remote|racp-server|phone|speech|voice|markets|imports)\//,
  },
  {
    why: 'Pages know shared modules only.',
    from: /^src\/renderer\//,
    to: /^src\/(?!renderer\/|shared\/)|^companions\//,
  },
  {
    why: 'A page fetches the texts of its language, and has no others.',
    from: /^src\/renderer\//,
    to: /^src\/shared\/translations\//,
  },
  {
    why: 'Bridge scripts know shared modules and the contract of the desktop.',
    from: /^src\/bridge\//,
    to: /^src\/(?!bridge\/|shared\/|platform\/contract\/)|^companions\//,
  },
  {
    why: 'The desktop layer knows nothing of the application.',
    from: /^src\/platform\//,
    to: /^src\/(?!platform\/|shared\/)|^companions\//,
  },
  {
    why: 'Only the desktop layer drives the browser.',
    from: /^(?:src|companions)\/(?!platform\/chromium\/)/,
    to: /^puppeteer-core/,
  },
  {
    why: 'Synchronisation reads and writes the records of host-core; these know nothing of it.',
    from: /^companions\/host-core\/(?!sync\/)[^/]+\//,
    to: /^companions\/host-core\/sync\//,
  },
  {
    why: 'A companion is a program of its own: it knows itself and what programs share.',
    from: /^companions\/[^/]+\//,
    to: /^src\/(?!shared\/|node\/)|^companions\//,
    within: /^companions\/[^/]+\//,
  },
];

const IMPORT =
  /^(?:import|export)\s+(type\s)?[^'"]*?from\s+'([^']+)'|^import\s+'([^']+)'|\bimport\(\s*'([^']+)'/gm;

const aliases = Object.entries(
  JSON.parse(readFileSync(join(projectRoot, 'package.json'), 'utf8')).imports,
).map(([name, target]) => ({ start: name.split('*')[0], whole: !name.includes('*'), target }));

/** The file that an import names, from the project's root; a package by its name. */
function resolve(file, specifier) {
  if (specifier.startsWith('.')) return join(dirname(file), specifier).split(sep).join('/');
  const alias = aliases.find(({ start, whole }) =>
    whole ? specifier === start : specifier.startsWith(start),
  );
  if (!alias) return specifier;
  return alias.target.replace('*', specifier.slice(alias.start.length)).replace(/^\.\//, '');
}

function importsOf(file) {
  const source = readFileSync(join(projectRoot, file), 'utf8');
  return [...source.matchAll(IMPORT)].map(([, type, from, bare, lazy]) => ({
    to: resolve(file, from ?? bare ?? lazy),
    // These leave nothing behind at run time, so they close no circle.
    erased: type !== undefined || lazy !== undefined,
  }));
}

const sourcesIn = (folder) =>
  readdirSync(join(projectRoot, folder), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
    .map((entry) => relative(projectRoot, join(entry.parentPath, entry.name)))
    .map((path) => path.split(sep).join('/'));

function breaks(rule, from, to) {
  const home = rule.within?.exec(from)?.[0];
  return (
    rule.from.test(from) &&
    rule.to.test(to) &&
    !rule.unless?.test(from) &&
    !(home && to.startsWith(home))
  );
}

/** The first circle of imports that each file closes, as a path through the files. */
function findCircles(graph) {
  const circles = [];
  const done = new Set();
  const visit = (file, path) => {
    const at = path.indexOf(file);
    if (at >= 0) circles.push([...path.slice(at), file]);
    if (at >= 0 || done.has(file)) return;
    for (const { to, erased } of graph.get(file) ?? []) if (!erased) visit(to, [...path, file]);
    done.add(file);
  };
  for (const file of graph.keys()) visit(file, []);
  return circles;
}

/** One line for every import that goes the wrong way. */
function wrongDirections() {
  const files = ['src', 'companions'].flatMap(sourcesIn);
  const graph = new Map(files.map((file) => [file, importsOf(file)]));
  const broken = files
    .filter((file) => !/\.test\.tsx?$/.test(file))
    .flatMap((file) =>
      (graph.get(file) ?? []).flatMap(({ to, erased }) =>
        RULES.filter((rule) => !(rule.sparesTypes && erased) && breaks(rule, file, to)).map(
          ({ why }) => `${file} → ${to}\n  ${why}`,
        ),
      ),
    );
  return [...broken, ...findCircles(graph).map((path) => `A circle: ${path.join(' → ')}`)];
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const lines = wrongDirections();
  if (lines.length > 0) {
    console.log(lines.join('\n'));
    process.exitCode = 1;
  }
}
