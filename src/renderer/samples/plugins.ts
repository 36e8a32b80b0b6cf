/*
 * Builds fixed plugin data and maps request keys to answers made from it. Two factories, one for
 * installed plugins and one for market entries, fill in the common fields, and the partial object
 * at the end of a call overrides them. Entries with a name of their own are declared before the
 * lists, the service state, the detail and the progress, because those read them while the module
 * loads. The table at the end gathers the results; its install entry is a function that fails
 * after a delay, the others are plain values.
 */
import type { MarketPluginDetail, MarketPluginSummary, PluginInstallProgress } from '#shared/host';
import type { PluginRecord, PluginServiceState, RequestKey } from '#shared/ipc';

/** Plugins of people around a harbour, in every state that the page can show. */

const plugin = (id: string, name: string, version: string, more: Partial<PluginRecord> = {}) => ({
  id,
  name,
  version,
  enabled: true,
  source: 'market' as const,
  autoUpdate: true,
  capabilities: ['commands' as const],
  permissions: ['notify'],
  ...more,
});

/**
 * The overrides are spread over the defaults, so an array replaces the default one and is not
 * merged with it: 'commands' has to be named again here. The diagnostic repeats the plugin's id by
 * hand, so both change together. Its cast to never fits any type, which means that the compiler
 * does not check the diagnostic's fields.
 */
const FLAGS = plugin('harbor.signal-flags', 'Signal Flags', '0.1.0', {
  source: 'dev',
  capabilities: ['panel', 'commands', 'tools', 'agentExtension', 'services'],
  permissions: ['agent.extension', 'agent.tool.register', 'fs.write', 'fs.read', 'ui.panel'],
  fs: {
    read: { root: 'workspace', scope: ['design/**', 'tokens/*.json'] },
    write: { root: 'workspace', scope: [], own: true },
  },
  ui: { panel: 'panel.html' },
  agentExtension: {
    state: 'loaded',
    toolNames: ['name_colour'],
    commandNames: ['flags'],
    agentNames: [],
    diagnostics: [
      {
        extensionId: 'harbor.signal-flags',
        kind: 'handler_timeout',
        member: 'onTurnEnd',
        message: 'No answer within 5 s',
        count: 3,
      } as never,
    ],
  },
});

/**
 * Has one setting of each of six types. 'unit' and 'keys' have a default but no value, 'metres'
 * has a value that differs from its default (18 against 12), and 'night' has one that equals it.
 */
const NEST = plugin('northpier.crows-nest', 'Crow’s Nest', '1.6.0', {
  scope: { mode: 'projects', projects: ['/home/ada/harbor-times', '/home/ada/field-notes'] },
  ui: { panel: 'panel.html' },
  settings: [
    {
      key: 'station',
      type: 'string',
      title: 'Station',
      description: 'As the pilots call it.',
      default: '',
      value: 'Hirtshals',
    },
    { key: 'metres', type: 'number', title: 'Height above the water', default: 12, value: 18 },
    { key: 'night', type: 'boolean', title: 'Look out at night', default: true, value: true },
    {
      key: 'unit',
      type: 'select',
      title: 'Distances in',
      enum: [
        { label: 'Nautical miles', value: 'nm' },
        { label: 'Kilometres', value: 'km' },
      ],
      default: 'nm',
    },
    {
      key: 'keys',
      type: 'shortcut',
      title: 'Look around',
      command: 'look',
      default: 'Mod+Shift+L',
    },
    {
      key: 'marks',
      type: 'json',
      title: 'Sea marks',
      default: {},
      value: { red: ['port', 'wreck'], green: ['starboard'] },
    },
  ],
});

/**
 * Some entries must agree with the market list below. Tide Tables is at 2.3.1 here and offered as
 * 2.4.0 there, so it has an update; Logbook is at 3.1.0 in both, so it has none. Chart Room keeps
 * the default enabled: true beside its error, so being switched on and having failed are separate
 * facts.
 */
export const PLUGINS: PluginRecord[] = [
  plugin('fairway.chart-room', 'Chart Room', '1.8.2', {
    status: 'error',
    errorMessage: 'Entry file not found: dist/panel.html',
  }),
  plugin('quayside.tide-tables', 'Tide Tables', '2.3.1', {
    permissions: ['agent.tool.register', 'net.fetch', 'notify', 'ui.panel'],
    updateAvailable: {
      version: '2.4.0',
      permissionDiff: ['background.service', 'shell.openExternal'],
    },
  }),
  plugin('wexa.browser', 'Browser', '1.2.0', { bundled: true, source: 'bundled' }),
  NEST,
  plugin('lindqvist.inkwell', 'Inkwell', '1.0.2'),
  plugin('lindqvist.logbook', 'Logbook', '3.1.0', {
    scope: { mode: 'projects', projects: ['/home/ada/field-notes'] },
  }),
  plugin('ebb.ships-bell', 'Ship’s Bell', '0.9.4'),
  FLAGS,
  plugin('quayside.tide-notes', '潮汐笔记', '0.4.0'),
  plugin('harbor.rain-check', 'Rain Check', '0.2.0', { enabled: false, source: 'dev' }),
  plugin('ebb.fog-horn', 'Fog Horn', '1.1.0', { enabled: false }),
];

/**
 * The id is read from FLAGS, whose capabilities include 'services', so the service stays with its
 * plugin when that id changes.
 */
const SERVICES: PluginServiceState[] = [
  {
    pluginId: FLAGS.id,
    serviceId: 'palette',
    label: 'Palette watcher',
    state: 'running',
    restarts: 2,
    updatedAt: 0,
  },
];

/**
 * The permissions are a required argument and not a default, so each entry has to state them, if
 * only as an empty list. Since `more` is spread last, it wins over everything before it: Tide
 * Tables turns the default version 1.6.0 into 2.4.0 but keeps the 9412 downloads.
 */
const offer = (
  id: string,
  name: string,
  author: string,
  description: string,
  permissionSummary: string[],
  more: Partial<MarketPluginSummary> = {},
): MarketPluginSummary => ({
  id,
  name,
  author,
  description,
  latestVersion: '1.6.0',
  updatedAt: '2026-03-24T09:00:00Z',
  downloads: 9412,
  categories: ['Agent'],
  permissionSummary,
  installable: true,
  verified: false,
  ...more,
});

/**
 * Has a name because the detail spreads it and the install progress takes its id. It keeps the
 * default version 1.6.0, which has to stay the first of the versions in the detail.
 */
const DOCK = offer(
  'northpier.dry-dock',
  'Dry Dock',
  'North Pier',
  'Runs risky commands in a throwaway copy of the project and shows what they would have changed.',
  ['background.service', 'fs.delete', 'fs.write', 'fs.read', 'ui.panel'],
  { verified: true, categories: ['Safety'] },
);

/**
 * Moorings is verified yet not installable, so the two flags do not follow from each other. Pilot
 * Book asks for no permissions at all. The answer to marketRefresh takes its count from this list,
 * so a new entry needs no change there.
 */
const MARKET: MarketPluginSummary[] = [
  DOCK,
  offer(
    'quayside.tide-tables',
    'Tide Tables',
    'Quayside',
    'Heights and times for 2,100 harbours, as a panel and as a tool that the agent can ask.',
    ['agent.tool.register', 'background.service', 'net.fetch', 'notify', 'ui.panel'],
    {
      verified: true,
      latestVersion: '2.4.0',
      updateAvailable: { version: '2.4.0', permissionDiff: ['background.service'] },
    },
  ),
  offer(
    'lindqvist.logbook',
    'Logbook',
    'Mara Lindqvist',
    'Writes down what was decided in each session, one page a day.',
    ['fs.write', 'fs.read', 'ui.panel'],
    { latestVersion: '3.1.0', categories: ['Notes'] },
  ),
  offer(
    'ebb.slack-water',
    'Slack Water',
    'Ebb',
    'Holds back notifications while you type, and hands them over when you stop.',
    ['notify'],
  ),
  offer(
    'fairway.moorings',
    'Moorings',
    'Fairway',
    'Keeps sessions, branches and tickets tied together.',
    ['net.fetch', 'fs.read', 'ui.panel'],
    { installable: false, verified: true },
  ),
  offer(
    'lindqvist.lamp-oil',
    'Lamp Oil',
    'Mara Lindqvist',
    'A theme for long evenings: darker paper, softer ink.',
    ['ui.theme'],
    { categories: ['Themes'] },
  ),
  offer(
    'fairway.pilot-book',
    'Pilot Book',
    'Fairway',
    'Keeps what newcomers ask, and answers it next time.',
    [],
  ),
];

/**
 * The month of each version is 3 minus its index: 1.6.0 gets 2026-03-24, 1.5.2 gets 2026-02-24 and
 * 1.5.1 gets 2026-01-24. A fourth version would get month 00, which is no date. The yanked fields
 * are tied to index 2, so they move to another version when the list is reordered; for the other
 * indexes the spread of false adds nothing.
 */
const DETAIL: MarketPluginDetail = {
  ...DOCK,
  homepage: 'https://northpier.example/dry-dock',
  repository: 'https://git.northpier.example/dry-dock',
  permissions: DOCK.permissionSummary,
  safetyNotes: 'The copy holds every file of the project but .env. It goes when the session ends.',
  readmeMarkdown:
    'Every command that the permission gate calls risky runs in the dock first. You see what it would change, and decide then.',
  versions: ['1.6.0', '1.5.2', '1.5.1'].map((version, index) => ({
    version,
    publishedAt: `2026-0${3 - index}-24T09:00:00Z`,
    sizeBytes: 1_930_000,
    shasum: 'c71d90aa42fe'.repeat(5),
    url: 'dry-dock.zip',
    permissions: DOCK.permissionSummary,
    ...(index === 2 && { yanked: true, yankedReason: 'It kept the copies.' }),
    provenance: {
      sourceRepository: 'https://git.northpier.example/dry-dock',
      sourceCommit: '4f9c0e21ab7d4f9c0e21ab7d',
      builder: 'North Pier release line',
    },
  })),
};

/**
 * Sources that have been tried, each with the error that ended it.
 */
const MIRRORS = [
  {
    source: 'Official channel',
    url: 'https://plugins.example/dock.zip',
    error: 'closed after 30 s',
  },
  { source: 'Northern mirror', url: 'https://north.example/dock.zip', error: 'checksum mismatch' },
];

/**
 * Stands at about 64 percent: 4,980,000 of 7,780,000 bytes. It is exported by itself and is not
 * among the answers below.
 */
export const INSTALL_PROGRESS: PluginInstallProgress = {
  pluginId: DOCK.id,
  phase: 'download',
  source: 'Northern mirror',
  attempt: 2,
  attempts: 3,
  receivedBytes: 4_980_000,
  totalBytes: 7_780_000,
  tried: MIRRORS,
};

/**
 * A function and not a ready promise, so the 4 seconds begin with the call. A promise made while
 * the module loads would reject before anybody handles it.
 */
const failLater = () =>
  new Promise((_, fail) => {
    // Until the timer fires the promise is pending, which leaves time to see an install under way.
    // It has no path that resolves.
    setTimeout(() => fail(new Error('The package does not match its checksum.')), 4000);
  });

/**
 * The keys are checked against RequestKey, but the values are unknown to the compiler, so a
 * changed answer type is not reported here. A reader of the table has to call marketInstall to get
 * its promise. The detail is a fixed value and describes Dry Dock whichever plugin is asked for.
 */
export const PLUGIN_ANSWERS: Partial<Record<RequestKey, unknown>> = {
  pluginServices: SERVICES,
  pluginList: { plugins: PLUGINS },
  marketCheckUpdates: { updates: [] },
  marketRefresh: { pluginCount: MARKET.length },
  marketSearch: { plugins: MARKET },
  marketGetDetail: { plugin: DETAIL },
  marketInstall: failLater,
  marketCancelInstall: { cancelled: false },
};
