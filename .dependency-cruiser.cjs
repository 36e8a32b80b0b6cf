/** Who may import whom. `npm run check` holds the code to it. */
const elsewhere = (folder) => ({ pathNot: `^${folder}` });

// An import breaks a rule when it matches both `from` and `to`; within a side, `path` has to match
// and `pathNot` must not. `$1` in `to` is what the group in `from.path` caught: for
// src/main/app/main.ts that is src/main/app, so '^$1/' leaves a folder free among its own files,
// while src/shared/chat/index.ts passes as a door and a deeper file there does not. A lookahead
// such as `src/(?!main/|shared/)` lists what stays allowed, so a new folder under src is forbidden
// until it is named there. Since `tsPreCompilationDeps` also counts type-only imports, 'no-cycles'
// has to let cycles pass that contain one.
module.exports = {
  forbidden: [
    {
      name: 'shared-stands-alone',
      comment:
        'Shared modules run in every process: nothing of ours but the texts, no package, no runtime module.',
      severity: 'error',
      from: { path: '^src/shared/', pathNot: '\\.test\\.ts$' },
      to: elsewhere('(?:src/shared/|resources/texts/)'),
    },
    {
      name: 'through-the-door',
      comment: "A folder's index.ts is its door; others import no deeper.",
      severity: 'error',
      from: { path: '^(src/(?:shared|main|renderer)/[^/]+)/' },
      to: {
        path: '^src/(?:shared|main|renderer)/[^/]+/',
        pathNot: ['^$1/', '^src/(?:shared|main|renderer)/[^/]+/index\\.tsx?$'],
      },
    },
    {
      name: 'main-knows-the-contract-only',
      comment: 'Only the entry of the application chooses the layer that drives the desktop.',
      severity: 'error',
      from: { path: '^src/main/', pathNot: ['^src/main/app/main\\.ts$', '\\.test\\.ts$'] },
      to: { path: '^src/(?!main/|shared/|platform/contract/)|^companions/' },
    },
    {
      name: 'nobody-imports-the-composition',
      comment: 'src/main/app puts the areas together; an area gets what it needs handed to it.',
      severity: 'error',
      from: { path: '^src/main/(?!app/)' },
      to: { path: '^src/main/app/' },
    },
    {
      name: 'pages-know-shared-only',
      severity: 'error',
      from: { path: '^src/renderer/' },
      to: { path: '^src/(?!renderer/|shared/)|^companions/' },
    },
    {
      name: 'bridge-knows-shared-and-the-contract',
      severity: 'error',
      from: { path: '^src/bridge/' },
      to: { path: '^src/(?!bridge/|shared/|platform/contract/)|^companions/' },
    },
    {
      name: 'platform-knows-shared-only',
      severity: 'error',
      from: { path: '^src/platform/' },
      to: { path: '^src/(?!platform/|shared/)|^companions/' },
    },
    {
      name: 'only-the-layer-knows-the-browser',
      severity: 'error',
      from: { pathNot: ['^src/platform/chromium/', '^test/'] },
      to: { path: 'node_modules/puppeteer-core' },
    },
    {
      name: 'companions-are-programs-of-their-own',
      severity: 'error',
      from: { path: '^companions/([^/]+)/' },
      to: { path: '^(?:src/(?!shared/)|companions/)', pathNot: '^companions/$1/' },
    },
    {
      name: 'no-cycles',
      severity: 'error',
      from: {},
      to: { circular: true, viaOnly: { dependencyTypesNot: ['type-only'] } },
    },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    parser: 'swc',
    tsPreCompilationDeps: true,
    detectProcessBuiltinModuleCalls: true,
    enhancedResolveOptions: {
      exportsFields: ['exports'],
      conditionNames: ['import', 'require', 'node', 'default'],
      extensions: ['.ts', '.tsx', '.js', '.mjs', '.cjs', '.json'],
    },
  },
};
