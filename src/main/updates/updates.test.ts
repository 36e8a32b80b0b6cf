/*
 * Runs the update controller against a real HTTP server on this machine and a fake host that holds
 * the settings. What the server answers stands in the shared `site`, which a test changes after
 * `setUp`, since that puts the newer release back in place. The tests also share `updater`, which
 * is disposed after each of them. Tests of time limits replace the timers alone, so that requests
 * still travel over real sockets.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest';
import type { UpdateState } from '#shared/ipc';
import type { AppSettings } from '#shared/settings';
import { createFakeHost, fakeBackends } from '#test/fake-host';
import { AppUpdaterController } from './index.ts';
import type { AppUpdaterOptions } from './updater.ts';

/** The download site. `answer` is what its feed says; nothing for a feed that hangs. */
const site = { status: 200, answer: '' as string | undefined, asked: [] as (string | undefined)[] };
/**
 * With no answer set the response is never ended, so the request stays open until its connection
 * is closed.
 */
const server = createServer((request, response) => {
  site.asked.push(request.url);
  if (site.answer !== undefined) response.writeHead(site.status).end(site.answer);
}).listen(0, '127.0.0.1');
await once(server, 'listening');
// A request left hanging by a test would otherwise keep the server from closing.
afterAll(() => void server.close().closeAllConnections());
/**
 * Port 0 lets the system choose a free port, so the address can be read only once the server
 * listens.
 */
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

const NEWER = `version: 0.26.0
files:
  - url: tessary-0.26.0.exe
releaseNotes: |
  Starts faster.
  Keeps drafts.
`;

let updater: AppUpdaterController;
afterEach(() => {
  updater?.dispose();
  vi.useRealTimers();
  site.status = 200;
  site.asked = [];
});

/**
 * `settings.set` writes into the object that was passed in. Handing the same object to a second
 * `setUp` therefore plays a restart with the stored settings.
 */
function setUp(options: Partial<AppUpdaterOptions> = {}, settings: AppSettings = {}) {
  site.answer = NEWER;
  const host = createFakeHost({
    'settings.get': () => settings,
    'settings.set': (changes) => Object.assign(settings, changes),
  });
  const states: UpdateState[] = [];
  const logger = { app: vi.fn() };
  const safeOpenExternal = vi.fn(async () => {});
  updater = new AppUpdaterController({
    logger,
    // The controller replaces its state on every change, so the list holds each step and not one
    // object many times.
    sendToRenderer: (_key, state) => states.push(state as UpdateState),
    backends: fakeBackends(() => host),
    isPackaged: true,
    getLocale: () => 'en',
    safeOpenExternal,
    currentVersion: '0.25.2',
    origin,
    platform: 'win32',
    arch: 'x64',
    ...options,
  });
  return { host, settings, states, logger, safeOpenExternal };
}

describe('a new version', () => {
  it('is found in the feed of this kind of machine, and fetched by the user', async () => {
    const { states, safeOpenExternal } = setUp();
    expect(await updater.check({ manual: true })).toMatchObject({
      mode: 'manual',
      status: 'available',
      availableVersion: '0.26.0',
      releaseNotes: 'Starts faster.\nKeeps drafts.',
      manualReminder: true,
      manual: true,
    });
    expect(site.asked).toEqual(['/updates/windows-x64/latest.yml']);
    expect(states.map(({ status }) => status)).toEqual(['checking', 'available']);
    await updater.openReleases();
    expect(safeOpenExternal).toHaveBeenCalledWith(`${origin}/download/windows-x64`);
  });

  it('is told of once, also across restarts', async () => {
    const { settings } = setUp();
    await updater.check();
    // The second check of the same run keeps the reminder: a version already seen in this run gets
    // the same answer again, without being stored again.
    expect((await updater.check()).manualReminder).toBe(true);
    // The check doesn't wait for the version to be stored, so the test has to.
    await vi.waitFor(() => expect(settings.lastNotifiedUpdateVersion).toBe('0.26.0'));
    updater.dispose();
    setUp({}, settings);
    expect(await updater.check()).toMatchObject({ status: 'available', manualReminder: false });
  });

  // The parts are compared as numbers: 0.9.9 is older than 0.25.2, though it would sort after it
  // as text. The feed may be JSON because the YAML parser reads that too.
  it.each(['0.25.2', '0.25.1', '0.9.9'])('is none when the feed has %s', async (version) => {
    setUp();
    site.answer = JSON.stringify({ version });
    expect(await updater.check()).toMatchObject({ status: 'up-to-date', manualReminder: false });
  });

  it('has the notes that came with the application when the site has none', async () => {
    // The running version is set just below 0.14.5, so that this release counts as newer and its
    // notes are looked up in the application's own changelog.
    setUp({ currentVersion: '0.14.4' });
    site.answer = 'version: 0.14.5';
    expect((await updater.check()).releaseNotes).toMatch(/^• Label every macOS DMG/);
  });
});

// Linux has no entry among the targets, so it gets no feed and the site's root as its page. A
// build that isn't packaged loses the feed but keeps the page of its machine.
it.each([
  { machine: { platform: 'darwin', arch: 'arm64' }, mode: 'manual', page: '/download/macos-arm64' },
  { machine: { platform: 'linux', arch: 'x64' }, mode: 'disabled', page: '/' },
  { machine: { isPackaged: false }, mode: 'disabled', page: '/download/windows-x64' },
])('offers $mode updates for $machine', async ({ machine, mode, page }) => {
  setUp(machine);
  expect(updater.getState()).toMatchObject({ mode, releasesUrl: `${origin}${page}` });
  // Even a check that isn't manual rejects here, because the missing feed is noticed before any
  // failure is caught.
  if (mode === 'disabled') await expect(updater.check()).rejects.toThrow('updates are disabled');
});

describe('a check that fails', () => {
  it.each([
    ['the download site answered 404', 404, ''],
    ['the release feed names no version', 200, '<html>a hotel network</html>'],
    ['the release feed names no version', 200, 'version: soon'],
  ])('says that %s', async (message, status, answer) => {
    setUp();
    Object.assign(site, { status, answer });
    // The same failure shows in two ways: an automatic check resolves with the error in the state,
    // a manual one rejects with it.
    expect(await updater.check()).toMatchObject({ status: 'error', error: message });
    await expect(updater.check({ manual: true })).rejects.toThrow(message);
    site.status = 200;
    site.answer = NEWER;
    expect(await updater.check()).toMatchObject({ status: 'available', error: undefined });
  });

  it.each([
    { manual: true, ms: 15_000, after: { status: 'error', error: 'update check timed out' } },
    { manual: false, ms: 8000, after: { status: 'idle', error: undefined } },
  ])('for want of an answer in $ms ms leaves $after', async ({ manual, ms, after }) => {
    // `setImmediate` and the sockets stay real, or the request would never reach the server.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    setUp();
    site.answer = undefined;
    const outcome = updater.check({ manual }).catch((error) => error);
    // Once the request has arrived, the time limit is running too. Advancing the clock earlier
    // could miss it.
    await vi.waitFor(() => expect(site.asked).toHaveLength(1));
    // A check during another returns the current state at once. It sends no request and leaves
    // `manual` as the first one set it.
    expect(await updater.check()).toMatchObject({ status: 'checking' });
    // Stopping a second early leaves room for the time that `waitFor` itself may advance on the
    // fake clock.
    await vi.advanceTimersByTimeAsync(ms - 1000);
    expect(updater.getState().status).toBe('checking');
    await vi.advanceTimersByTimeAsync(1000);
    if (manual) expect(await outcome).toMatchObject({ code: 'UPDATE_CHECK_TIMEOUT' });
    else expect(await outcome).toMatchObject(after);
    expect(updater.getState()).toMatchObject({ ...after, manual });
  });
});

// The first search times out and the second finds 0.26.0. When the first then fails, its number 1
// is no longer the latest, so the failure is logged but doesn't touch the state. The 502 after
// that belongs to the latest search, yet the release found before keeps the status at "available".
it('keeps a version on offer when a later check fails, and when an earlier one answers late', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  setUp();
  site.answer = undefined;
  const first = updater.check({ manual: true }).catch((error) => error);
  await vi.waitFor(() => expect(site.asked).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await first).toMatchObject({ code: 'UPDATE_CHECK_TIMEOUT' });
  site.answer = NEWER;
  expect(await updater.check({ manual: true })).toMatchObject({ status: 'available' });
  // Requests that still wait for the site fail now.
  server.closeAllConnections();
  // Gives the broken connection a turn to reject the first search before the next check begins.
  await new Promise(setImmediate);
  Object.assign(site, { status: 502, answer: '' });
  expect(await updater.check()).toMatchObject({
    status: 'available',
    availableVersion: '0.26.0',
    manualReminder: true,
  });
});

it('looks by itself a moment after the start, and then every six hours', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  setUp();
  await updater.startAutoCheck();
  await vi.advanceTimersByTimeAsync(15_000);
  await vi.waitFor(() => expect(updater.getState().status).toBe('available'));
  // The interval counts from the start and not from the first check, so the 15 seconds already
  // passed are taken off the six hours.
  await vi.advanceTimersByTimeAsync(6 * 3_600_000 - 15_000);
  await vi.waitFor(() => expect(site.asked).toHaveLength(2));
  updater.dispose();
  // Twelve hours would hold two more checks if the interval were still running.
  await vi.advanceTimersByTimeAsync(12 * 3_600_000);
  expect(site.asked).toHaveLength(2);
});
