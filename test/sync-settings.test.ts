/*
 * Drives the synchronisation pane of the real application through its window, while a second
 * application and sometimes a third device change the same vault. The window's application reaches
 * the WebDAV server through a proxy, and the others go to it directly, so slowness and faults hit
 * only the one under test. `ask` calls that application past its window, to prepare states and
 * check results. The tests share one vault and one open pane and build on each other: the first
 * creates the vault, the last leaves it, and neither their order nor their leftovers can change
 * freely.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import process from 'node:process';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { McpServerRecord } from '#shared/host';
import { GLOBAL_SCOPE } from '#shared/projects';
import { createDesktopProgram, type DesktopProcess } from '#test/desktop-process';
import { connectionTo, endAll, joinVault, later, startDevice } from '#test/sync-devices';
import {
  type Fault,
  removeServers,
  startServerProxy,
  startWebDavServer,
  type WebDavServer,
} from '#test/webdav-servers';
import { startWholeApplication, type WholeApplication } from '#test/whole-application';
import { createWindowUser } from '#test/window-user';

// The pane of synchronisation in the window, with another application on the same vault. Each state
// is reached by what causes it.

let whole: WholeApplication;
let ask: WholeApplication['application']['invokeInternal'];
let server: WebDavServer;
let line: Awaited<ReturnType<typeof startServerProxy>>;
let other: DesktopProcess;
/**
 * Takes a function because `whole` is assigned only in `beforeAll`; the page is looked up at each
 * step.
 */
const { see, press, answer, type, waitUntilGone } = createWindowUser(() => whole.page);

const seeStatus = (text: string) => see('.sync-status', text);
const seeProblem = (text: string) => see('.sync-problem', text);
const syncNow = () => press('.sync-buttons .btn', 'Sync now');
/**
 * Finds a button by the start of its label: `decide('Soundings', 'Approve')` looks for "Approve:
 * Soundings". `answer` repeats the click until it is no longer refused, which a single press would
 * not survive.
 */
const decide = (approval: string, button: string) =>
  answer(`.sync-approvals [aria-label^="${button}: ${approval}"]`);

beforeAll(async () => {
  server = await startWebDavServer('webdav-server');
  later(server.stop);
  line = await startServerProxy(server.url);
  later(line.stop);
  // The callback runs before the application is created, so `HOME` already points into the test's
  // folder by then.
  whole = await startWholeApplication((folder) => {
    process.env.HOME = folder;
    return {};
  });
  later(whole.end);
  ask = whole.application.invokeInternal;

  const program = await createDesktopProgram();
  later(program.dispose);
  const folder = join(whole.folder, 'other');
  mkdirSync(folder);
  // `HOME` belongs to the whole test process. It names the other folder just for the call of
  // `start`, and then goes back to the first application's.
  process.env.HOME = folder;
  other = program.start({ dataDir: join(folder, 'data'), service: whole.service });
  process.env.HOME = whole.folder;
  later(async () => {
    other.quit();
    await other.exited;
  });
  await other.ready;

  // Leaves the window on the synchronisation pane. No test navigates away, so they all rely on
  // this.
  await press('[aria-label^="Settings"]');
  await press('.settings-nav-item', 'Info');
  await press('[aria-label="Developer mode"]');
  await press('.settings-nav-item', 'Cloud sync');
});
afterAll(async () => {
  // Comes before `removeServers`, as the running server uses the fetched packages.
  await endAll();
  removeServers();
});

it('sets the vault up once the server was tested and the user has agreed to its mode', async () => {
  expect((await ask('configSyncGetState')).status).toBe('notConfigured');
  // The proxy's address, not the server's. With `server.url` here, `line.rate` and `line.fault`
  // would have no effect in the later tests.
  await type('[data-setting$=".endpoint"] input', line.url);
  await type('[data-setting$=".username"] input', 'somebody');
  await type('[data-setting$=".appPassword"] input', 'wrong');
  await press('.sync-buttons .btn', 'Test server');
  await seeProblem('Check the WebDAV username and app password');
  await type('[data-setting$=".appPassword"] input', 'secret');
  await press('.sync-buttons .btn', 'Test server');
  // The login is right now, but the server fails the check for the mode chosen at first. Only
  // after the switch to compatibility mode does the same test succeed.
  await see('.sync-answer', 'did not prove reliable conditional writes');
  await press('[data-setting$=".remoteMode"] .settings-menu-select-trigger');
  await press('[role="option"]', 'Compatibility mode');
  await press('.sync-buttons .btn', 'Test server');
  await see('.sync-answer', 'supports directory listing');
  // Later tests need this password again, to change it and to unlock a vault.
  await type('[data-setting$=".backupPassword"] input', 'correct horse');
  await press('.sync-buttons .btn', 'Enable sync');
  await press('.dialog .btn', 'Enable sync');
  await see('.sync-answer', 'Cloud sync configuration saved');
  await seeStatus('Up to date');
  await see('.settings-row', 'Current revision');
});

it('tells changes that wait, a run under way, and a pause', async () => {
  // Changes wait for two seconds only, which a busy machine may look away for.
  await whole.page.evaluate(`{
    const status = document.querySelector('.sync-status');
    statuses = [];
    const note = () => statuses.push(status.textContent);
    new MutationObserver(note).observe(status, { characterData: true, childList: true, subtree: true });
  }`);
  await ask('settingsSet', { fontFamily: 'Bitter' });
  // Polls the recorded texts, not the element, so a status that was already replaced still counts.
  // `statuses` is assigned without a declaration, which makes it a global that this separate
  // evaluation can read.
  await vi.waitFor(async () =>
    expect(await whole.page.evaluate('statuses')).toContain('Local changes pending'),
  );
  await seeStatus('Up to date');

  await ask('settingsSet', { fontFamily: 'Noto Serif' });
  // At 2000 bytes a second, 1000 bytes take half a second, which keeps the run going long enough
  // to be seen and paused.
  line.rate = 2000;
  await syncNow();
  await seeStatus('Syncing');
  await see('.sync-progress', 'Syncing…');
  await press('[aria-label="Pause this device"]');
  await seeStatus('Paused');
  // Full speed returns before the wait for the end; otherwise the rest of the run would crawl on
  // at the low rate.
  line.rate = Number.POSITIVE_INFINITY;
  await waitUntilGone('.sync-progress');
  // The same switch ends the pause. Left on, it would stop the tests that follow.
  await press('[aria-label="Pause this device"]');
  await seeStatus('Up to date');
});

/**
 * `destroy` returns the socket, so this gives true, which tells the proxy not to forward the
 * request.
 */
const outOfReach: Fault = ({ socket }) => Boolean(socket.destroy());
const answerWith =
  (status: number): Fault =>
  (request, response) => {
    // Drains the body that nobody reads, so that it doesn't block the connection.
    request.resume();
    response.writeHead(status).end();
    return true;
  };

it.each<[string, status: string, advice: string, Fault]>([
  ['is out of reach', 'Offline', 'Check the network', outOfReach],
  ['refuses the login', 'Needs attention', 'Check the WebDAV username', answerWith(401)],
  ['knows no WebDAV', 'Unsupported server', 'Try compatibility mode', answerWith(405)],
])(
  'says what to do when the server %s, until it is well again',
  async (_, status, advice, fault) => {
    line.fault = fault;
    await syncNow();
    await seeStatus(status);
    await seeProblem(advice);
    // Cleared only after both texts were seen, since a successful run would take them away. The
    // next row also needs a healthy line to start from.
    line.fault = undefined;
    await syncNow();
    await seeStatus('Up to date');
    await waitUntilGone('.sync-problem');
  },
);

it('lets the user decide what another device has sent, and which of two changes stays', async () => {
  // The directory must be the one the window's application uses, or the two would have separate
  // vaults. The form was never given one, so this matches its default.
  const vault = { ...connectionTo(server.url, 'appendOnly', false), directory: 'wexa-desktop' };
  await joinVault({ call: other.host }, vault);
  const soundings: McpServerRecord = {
    id: 'soundings',
    label: 'Soundings',
    enabled: true,
    scope: GLOBAL_SCOPE,
    transport: 'stdio',
    command: 'soundings',
    args: ['--depth'],
  };
  await other.host('mcp.upsert', { server: soundings });
  // The other device has to send before this one syncs, or the run here would find nothing new.
  await other.host('configSync.syncNow');
  await syncNow();
  await seeStatus('Awaiting activation');
  // The row shows command and arguments, so the user sees what would run before approving it.
  await see('.sync-approvals .settings-row', '"soundings" "--depth"');
  await decide('Soundings', 'Approve');
  await seeStatus('Up to date');
  const labelHere = async () => {
    const { servers } = await ask('mcpList', {});
    return servers.find(({ id }) => id === 'soundings')?.label;
  };
  expect(await labelHere()).toBe('Soundings');

  // Both sides change the label of a record they had agreed on, and neither has seen the other's
  // change. That makes a conflict and not a plain update.
  await ask('mcpUpsert', { ...soundings, label: 'Depths here' });
  await other.host('mcp.upsert', { server: { ...soundings, label: 'Depths there' } });
  await other.host('configSync.syncNow');
  await syncNow();
  await seeStatus('Conflict');
  // Rejecting the incoming change keeps the local one, as the label below confirms.
  await decide('Depths there', 'Reject');
  await seeStatus('Up to date');
  expect(await labelHere()).toBe('Depths here');
});

it('names what can’t travel, and preferences and times of tasks by the words of their pages', async () => {
  const folder = join(whole.folder, 'agents', 'skills', 'handbook');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'SKILL.md'), 'Look it up.');
  // Six bytes 50,000 times make 300,000, too long to sync, while the short SKILL.md beside it is
  // not named.
  writeFileSync(join(folder, 'all.md'), 'Long.\n'.repeat(50_000));
  await other.host('settings.set', { defaultPermissionMode: 'auto' });
  await other.host('scheduled.create', {
    title: 'Tides',
    prompt: 'Look the tides up.',
    cadence: 'weekly',
    schedule: { hour: 9, minute: 30, weekday: 0, weekdays: [0, 4] },
    permissionMode: 'ask',
  });
  await other.host('configSync.syncNow');
  await syncNow();
  // Weekdays count from Monday here: 0 and 4 appear as Mon and Fri.
  const task = 'Tides\nLook the tides up.\nWeekly · Mon · Fri · 9:30';
  // Looks for both proposals before deciding either.
  for (const words of [task, 'Permission mode: '])
    await see('.sync-approvals .settings-row', words);
  await decide('Tides', 'Reject');
  // Name and detail run together because `textContent` puts no space between neighbouring
  // elements.
  await see('.settings-row', 'handbook/all.mdSkills · Too long to sync');
  await decide('Permission mode: Full auto', 'Reject');
  // The warning lasts as long as the file does, so the folder goes before the last run.
  rmSync(folder, { recursive: true });
  await syncNow();
  await seeStatus('Up to date');
});

it('gives a shared project its folder here', async () => {
  // Both folders are called "harbor" but have different paths, so the path shown at the end proves
  // that the local one was chosen.
  const [there, here] = ['there', 'here'].map((name) => join(whole.folder, name, 'harbor'));
  for (const folder of [there, here]) mkdirSync(folder ?? '', { recursive: true });
  await other.host('projects.create', { path: there ?? '' });
  await other.host('configSync.syncNow');
  await syncNow();
  await see('.sync-approvals .settings-row', 'Local folder mapping required');
  // Stands in for the folder dialog, and must be in place before the button opens it.
  vi.spyOn(whole.shell.dialogs, 'open').mockResolvedValue({ paths: [here ?? ''] });
  await decide('harbor', 'Map folder');
  await waitUntilGone('.sync-approvals');
  await see('.settings-row-detail code', here);
});

it('keeps at once all that was deleted elsewhere by going back', async () => {
  // Taken before the skills exist, so going back to this revision deletes both of them.
  const [before] = await ask('configSyncListHistory');
  const skills = ['tides', 'winds'].map((id) => join(whole.folder, 'agents', 'skills', id));
  for (const skill of skills) {
    mkdirSync(skill, { recursive: true });
    writeFileSync(join(skill, 'SKILL.md'), 'Look it up.');
  }
  // Sends the skills before the other device restores; otherwise it would have nothing to delete.
  await ask('configSyncSyncNow');
  await other.host('configSync.restore', {
    revisionId: before?.revisionId ?? '',
    acknowledgePropagation: true,
  });
  await syncNow();
  await see('.sync-approvals .settings-row', 'Deleted on another device: 2');
  await answer('.sync-approvals .btn', 'Keep all');
  await waitUntilGone('.sync-approvals');
  // Checks the disk, because an empty list of approvals alone would not show that the files
  // stayed.
  for (const skill of skills) expect(readdirSync(skill)).toEqual(['SKILL.md']);
});

it('goes back to an older state, and changes the password of the vault', async () => {
  const [before] = await ask('configSyncListHistory');
  await ask('settingsSet', { fontFamily: 'Cantarell' });
  await syncNow();
  // The list comes a little after the run. Until then, this is the current revision.
  await see('.sync-revisions .settings-row', before?.revisionId);
  // The run has put the new font's revision on top, so the second row is the state from before it.
  await press('.sync-revisions .settings-row:nth-child(2) .btn');
  await press('.dialog .btn', 'Restore');
  await see('.sync-answer', 'Restore staged');
  // The font set in the test of the pause, and the last one before Cantarell.
  expect((await ask('settingsGet')).fontFamily).toBe('Noto Serif');

  await type('[aria-label="Current vault password"]', 'wrong');
  await type('[aria-label="New vault password"]', 'battery staple');
  await press('.sync-new-password .btn', 'Change password');
  await seeProblem('Use the backup password created for this vault');
  // Only this field is typed again; the new password is still in the form from the failed try.
  await type('[aria-label="Current vault password"]', 'correct horse');
  await press('.sync-new-password .btn', 'Change password');
  await see('.sync-answer', 'Vault password changed');
});

it('locks the vault when somebody has made another one in its place', async () => {
  // Neither application may put its own vault back by itself meanwhile.
  await other.host('configSync.pause', { paused: true });
  // Cuts off the window's application while the vault is replaced. The other one stays paused
  // until the end.
  line.fault = outOfReach;
  for (const name of readdirSync(server.folder)) {
    rmSync(join(server.folder, name), { recursive: true });
  }
  // A device that knows nothing of the old vault, so it makes a new one in the emptied directory.
  const third = startDevice();
  const vault = { ...connectionTo(server.url, 'appendOnly', false), directory: 'wexa-desktop' };
  await joinVault(third, vault);
  line.fault = undefined;
  await syncNow();
  await seeStatus('Locked');
  await see('.settings-panel', 'Unlock the vault to read revision history');
  // The password of the third device's vault, not the one set in the test before.
  await type('[data-setting$=".backupPasswordUnlock"] input', 'correct horse');
  await press('.settings-row .btn', 'Unlock');
  await seeStatus('Up to date');
  await see('.sync-revisions', 'Current revision');
});

it('leaves the vault', async () => {
  await press('.settings-row .btn', 'Disconnect');
  await press('.dialog .btn', 'Disconnect');
  await waitUntilGone('.sync-status');
  await see('.sync-buttons', 'Enable sync');
  // The same state as at the start of the first test. Nothing that needs the vault can come after
  // this.
  expect((await ask('configSyncGetState')).status).toBe('notConfigured');
});
