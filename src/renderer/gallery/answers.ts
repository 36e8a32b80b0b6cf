/*
 * Stands in for the main process, so that pages can run in a plain browser. `installAnswers` puts
 * a `wexaDesktop` object on `globalThis`; its `invoke` turns a channel back into a request key and
 * returns what `ANSWERS` holds for it, calling the answer first when it is a function. Its `on`
 * hands listeners of three channels sample events. The account is picked from the `view` parameter
 * of the address once, when this module loads, so another view needs a reload.
 */
import { INSTALL_PROGRESS, PLUGIN_ANSWERS } from '#renderer/samples';
import type { ScheduledRun, ScheduledTask } from '#shared/host';
import { IPC, type RemoteHostSummary, type RequestKey } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { accountAnswers } from './account.ts';
import { CAPABILITY_ANSWERS } from './capabilities.ts';
import { IMPORT_ANSWERS } from './imports.ts';
import { PHONE_ANSWERS } from './phone.ts';
import { followSync, SYNC_ANSWERS } from './sync.ts';
import { followVoice, VOICE_ANSWERS } from './voice.ts';

/**
 * The base of the other tasks, which spread it and change what differs. Each has to bring its own
 * `id`, or it would be taken for this one.
 */
const TIDES: ScheduledTask = {
  id: 'tides',
  title: 'Fetch the new tide tables',
  prompt: 'Download next month’s tables of the four pilot stations and rebuild data/tides.json.',
  cadence: 'weekly',
  schedule: { hour: 22, minute: 0, weekday: 6, weekdays: [6] },
  enabled: true,
  nextRunAt: '2026-04-05T20:00:00Z',
  workspacePath: '/home/ada/harbor-times',
};
const tasks: ScheduledTask[] = [
  {
    ...TIDES,
    id: 'log',
    title: 'Look after the error log',
    prompt:
      'Read the new entries of the error log. Group what belongs together and say which of them a traveller would notice.',
    cadence: 'hourly',
  },
  TIDES,
  { ...TIDES, id: 'notes', title: 'Write the release notes', cadence: 'manual', schedule: null },
  { ...TIDES, id: 'quays', title: 'Count the quays without a photo', enabled: false },
];
/**
 * `taskId` has to be the `id` of an entry in `tasks`: here "log" has a run under way and "tides" a
 * completed one.
 */
const runs: ScheduledRun[] = [
  { id: 'r1', taskId: 'log', status: 'running', startedAt: '2026-03-30T14:00:00Z' },
  { id: 'r2', taskId: 'tides', status: 'completed', startedAt: '2026-03-29T20:00:00Z' },
];

/**
 * Each row is title, author and branch, in the order in which `map` takes it apart. Numbers count
 * down from 482, so the rows become 482, 481 and 480, and the last one is a draft.
 */
const pulls = [
  ['Read every time in the zone of its harbour', 'marenlind', 'harbour-zones'],
  ['Move the map to vector tiles', 'ines-b', 'vector-tiles'],
  ['Let the board rest when nobody looks at it', 'ines-b', 'quiet-board'],
].map(([title, author, headRefName], index) => ({
  number: 482 - index,
  title,
  author,
  headRefName,
  baseRefName: 'main',
  url: 'https://example.com',
  isDraft: index === 2,
}));

/**
 * The text of every file: `fsRead` answers with it whichever path is asked for.
 */
const SOURCE = `import { parse } from './time.ts';

/** When a ferry leaves, by the clock of the harbour. */
export function parseDeparture(text: string, harbour: Harbour): Instant {
  return harbour.today().at(parse(text)).toInstant(harbour.zone);
}
`;

const BASH = {
  id: 'bash',
  dialect: 'posix',
  label: 'Bash',
  available: true,
  isDefault: true,
};
const FAMILIES = ['Bitter', 'Cantarell', 'DejaVu Sans', 'Noto Serif', 'Ubuntu'];
/**
 * Changed in place by `settingsSet`, so that a later `settingsGet` gives the new values. They last
 * until the page is loaded again.
 */
const settings: AppSettings = { keepAwakeWhileRunning: true };

/**
 * The label also serves as `hostKey`, so two hosts can't share one. `as const` on each row keeps
 * "ssh" and "direct" as literals; without it `transport` would widen to `string`.
 */
const HOSTS: RemoteHostSummary[] = [
  ['Harbour office', 'ssh', 'ws://127.0.0.1:41873/v1/racp/ws', true] as const,
  ['Home Linux', 'direct', 'wss://home.example/v1/racp/ws', false] as const,
].map(([label, transport, url, connected]) => ({
  hostKey: label,
  label,
  transport,
  url,
  connected,
}));

/** A quay at dawn, or a ferry: the sky tells which. */
function paint({ ref }: { ref: string }) {
  // `%23` is an escaped "#". In a data URL a bare "#" would begin the fragment and cut the picture
  // off there.
  const sky = ref.startsWith('ferry') ? '%233b6a8f' : '%23d98a5f';
  const svg = `<svg xmlns='http://www.w3.org/2000/svg' width='640' height='400'><path fill='${sky}' d='M0 0h640v400H0z'/><circle cx='470' cy='150' r='46' fill='%23fbe9c9'/><path fill='%23263746' d='M0 270q160-50 320 0t320 0v130H0z'/></svg>`;
  return { kind: 'image', dataUrl: `data:image/svg+xml,${svg}`, version: ref };
}

/** A function answers by what is asked. */
const ANSWERS: Partial<Record<RequestKey, unknown>> = {
  settingsGet: settings,
  // Merges the change into the shared object, then answers with a copy, so that the caller doesn't
  // hold the object that the next change alters.
  settingsSet: (change: AppSettings) => ({ ...Object.assign(settings, change) }),
  systemFontsList: FAMILIES,
  commandShellList: { configuredId: null, effective: BASH, fallback: false, choices: [BASH] },
  closeBehaviorGet: { behavior: 'tray', supported: true },
  updatesGetState: {
    mode: 'manual',
    isDevelopmentBuild: false,
    preference: 'manual',
    defaultPreference: 'manual',
    automaticSupported: false,
    status: 'available',
    currentVersion: '0.25.2',
    availableVersion: '0.26.0',
  },
  ...accountAnswers(new URLSearchParams(globalThis.location?.search).get('view') ?? ''),
  ...PLUGIN_ANSWERS,
  ...IMPORT_ANSWERS,
  ...CAPABILITY_ANSWERS,
  ...VOICE_ANSWERS,
  ...PHONE_ANSWERS,
  ...SYNC_ANSWERS,
  remoteHostList: { hosts: HOSTS },
  scheduledList: { tasks },
  scheduledListRuns: { runs },
  fsList: {
    entries: [
      { name: 'src', kind: 'dir', size: 0 },
      { name: 'package.json', kind: 'file', size: 800 },
    ],
  },
  fsReadImageDataUrl: paint,
  agentInstructionsGet: {
    global: {
      scope: 'global',
      path: '/home/ada/.wexa/agent/AGENTS.md',
      exists: true,
      content: 'Write plain English.\nRun the tests before you say that something works.\n',
    },
  },
  platformTokenUsage: {
    totalGranted: 40,
    totalUsed: 11.82,
    totalAvailable: 28.18,
    unlimited: false,
    unit: 'USD',
  },
  providersModelCatalogStatus: {
    status: { source: 'remote', modelCount: 23, fetchedAt: '2026-03-30T06:00:00Z' },
  },
  fsRead: { kind: 'text', content: SOURCE, size: SOURCE.length },
  pullsList: { pulls },
  projectList: { projects: [{ path: '/home/ada/field-notes', name: 'field-notes' }] },
};
/**
 * Taken once, after `ANSWERS` is complete; a key added to it later would not be found by `invoke`.
 */
const KEYS = Object.keys(ANSWERS) as RequestKey[];

/** Answers what pages read by themselves; all else fails, as without an application. */
export function installAnswers(): void {
  // A test has answers of its own.
  if ('wexaDesktop' in globalThis) return;
  Object.assign(globalThis, {
    wexaDesktop: {
      platform: 'linux',
      // Sample events can reach the listener before `on` has returned: the install progress is
      // sent during the call itself. Nothing is kept, so the returned function has nothing to
      // undo.
      on(channel: string, listener: (payload: unknown) => void) {
        if (channel === IPC.event.pluginInstallProgress) listener(INSTALL_PROGRESS);
        if (channel === IPC.event.voiceStateChanged) followVoice(listener);
        if (channel === IPC.event.configSyncProgress) followSync(listener);
        return () => {};
      },
      async invoke(channel: string, argument: unknown) {
        // Pages send the channel's name, not the key, so the key is found by comparing channels.
        const key = KEYS.find((name) => IPC.invoke[name] === channel);
        const answer = key && ANSWERS[key];
        // `await` lets an answer be a plain value or a promise. When the function throws, the
        // promise of `invoke` is rejected.
        if (typeof answer === 'function') return { ok: true, data: await answer(argument) };
        // Tests the key and not the answer, so that a request whose answer is `undefined` still
        // succeeds.
        if (key) return { ok: true, data: answer };
        // An unknown channel resolves with `ok: false` and does not reject, so callers meet it as
        // an ordinary failed result.
        return {
          ok: false,
          error: { code: 'UNSUPPORTED', message: 'The gallery has no main process' },
        };
      },
    },
  });
}
