/*
 * Runs the sync view against a scripted window bridge and checks what it keeps, asks for and
 * shows. openPage sets up storage and answers, and its open function starts a pane; several panes
 * of one test share that storage, which lets the tests cover what outlives a pane. Most of them
 * depend on the order of pushes and answers, so signals hold an answer back until the test
 * releases it.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ConfigSyncRevision, ConfigSyncState } from '#shared/host';
import { isolateViews, settle } from '#test/account-views';
import { signal } from '#test/page-store';
import { installWindowBridge, type Script } from '#test/window-bridge';
import { createSyncView } from './sync-view.ts';

const NOWHERE: ConfigSyncState = {
  configured: false,
  locked: false,
  paused: false,
  status: 'notConfigured',
};
/**
 * The categories say that credentials are shared, while includeSecrets says they are not. The
 * contradiction is deliberate test data: the form has to follow includeSecrets.
 */
const THERE: ConfigSyncState = {
  ...NOWHERE,
  configured: true,
  status: 'upToDate',
  endpoint: 'https://dav.test',
  directory: 'vault',
  remoteMode: 'appendOnly',
  categories: { mcp: false, credentials: true },
  includeSecrets: false,
};
const REVISIONS: ConfigSyncRevision[] = [
  { revisionId: 'a', createdAt: '2026-03-30T08:52:07Z', entityCount: 1, current: true },
];

isolateViews();

/** A page on which panes are opened, one after the other. */
async function openPage(script: Script = {}) {
  // Created for each page, so a draft reaches the next pane of the same test but not the next
  // test.
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // The script comes after the two default answers, so a test can replace either of them.
  const bridge = installWindowBridge({
    configSyncGetState: () => THERE,
    configSyncListHistory: () => REVISIONS,
    ...script,
  });
  const open = async () => {
    const sync = createSyncView();
    const leave = sync.start();
    // What the page remembers of the vault goes with it.
    onTestFinished(() => {
      bridge.push('configSyncChanged', NOWHERE);
      // Comes after the push, so that this pane is still running when it is told. A test may have
      // left already, so leave has to bear a second call.
      leave();
    });
    // Lets the first answers arrive before the test looks. An answer that waits for a signal is
    // still outstanding after this.
    await settle();
    // now is the store's getState, so each call gives the state of that moment and not the one
    // from when the pane was opened.
    return { ...sync, leave, now: sync.view.getState };
  };
  return { ...bridge, open };
}

it('reads the history again after it was only cleared, and keeps for a while what was read', async () => {
  const { open, push, sent } = await openPage();
  const { now, leave } = await open();
  expect(now().history).toEqual(REVISIONS);
  leave();
  const { now: later } = await open();
  expect(later().history).toEqual(REVISIONS);
  // Two panes were opened but only one request went out: the second pane used what the first had
  // read.
  expect(sent('configSyncListHistory')).toHaveLength(1);

  // Locking empties the list at once, with no settling in between.
  push('configSyncChanged', { ...THERE, locked: true, status: 'locked' });
  expect(later().history).toEqual([]);
  push('configSyncChanged', THERE);
  // It is asked for once, however much is told meanwhile.
  push('configSyncChanged', { ...THERE, status: 'syncing' });
  await settle();
  expect(later().history).toEqual(REVISIONS);
  // One request from the start plus one after unlocking makes two, although two pushes arrived
  // while the second was due.
  expect(sent('configSyncListHistory')).toHaveLength(2);
});

it('reads the history again that was asked for before the first run', async () => {
  const { open, push, script } = await openPage({ configSyncListHistory: () => [] });
  const { now } = await open();
  // The bridge looks up its answers when called, so changing the script here affects the next
  // request only. An empty list must not count as read for good.
  script.configSyncListHistory = () => REVISIONS;
  push('configSyncChanged', THERE);
  await settle();
  expect(now().history).toEqual(REVISIONS);
});

it('drops a history that arrives after the vault was left', async () => {
  const asked = signal();
  const { open, push } = await openPage({
    configSyncListHistory: async () => {
      await asked.told;
      return REVISIONS;
    },
  });
  const { now } = await open();
  // The vault goes away while the request is still open. Telling the signal before this push would
  // test an ordinary arrival instead.
  push('configSyncChanged', NOWHERE);
  asked.tell();
  await settle();
  expect(now().history).toEqual([]);
});

it('shows what was told last, not what was asked for before', async () => {
  const asked = signal();
  const { open, push } = await openPage({
    configSyncGetState: async () => {
      await asked.told;
      return { ...THERE, status: 'offline' };
    },
  });
  const { now } = await open();
  // The push arrives before the older request is answered with 'offline', so that late answer must
  // not replace 'upToDate'.
  push('configSyncChanged', THERE);
  asked.tell();
  await settle();
  expect(now().state?.status).toBe('upToDate');
});

it('leaves the form to the user once they have edited it, also in a later pane', async () => {
  const { open, push, script } = await openPage();
  const { now, edit, leave } = await open();
  // Three sources meet here: mcp is false from the state's categories, credentials is false from
  // includeSecrets, and skills, which the state does not mention, is true by default.
  expect(now()).toMatchObject({
    place: { endpoint: 'https://dav.test' },
    remoteMode: 'appendOnly',
    categories: { mcp: false, credentials: false, skills: true },
  });
  edit({ place: { ...now().place, endpoint: 'https://other.test' } });
  leave();
  const second = await open();
  // This push still carries the old address and would undo the edit if the form followed the state
  // again.
  push('configSyncChanged', THERE);
  expect(second.now().place.endpoint).toBe('https://other.test');

  // The final slash makes the returned address differ from the typed one, so the check below can
  // tell which of them the form shows.
  const moved = { ...THERE, endpoint: 'https://other.test/' };
  script.configSyncConfigure = () => moved;
  // Saving is followed by a first run, so both calls need an answer with the new address.
  script.configSyncSyncNow = () => moved;
  await second.configure();
  expect(second.now().place.endpoint).toBe('https://other.test/');
  second.leave();
  push('configSyncChanged', THERE);
  // After a successful save the form follows the state again, and the address from the last push
  // shows up.
  expect((await open()).now().place.endpoint).toBe('https://dav.test');
});

it('keeps the passwords when the connection is saved but the first run fails', async () => {
  const { open, sent } = await openPage({
    configSyncConfigure: () => THERE,
    configSyncSyncNow: () => {
      throw new Error('CONFIG_SYNC_QUOTA: full');
    },
  });
  const { now, type, configure } = await open();
  type({ backupPassword: 'correct horse' });
  await configure();
  expect(now()).toMatchObject({
    error: 'CONFIG_SYNC_QUOTA: full',
    answer: undefined,
    busy: undefined,
    passwords: { backupPassword: 'correct horse' },
  });
  // The state has no device label, yet one is sent: an empty label is replaced by a default text.
  expect(sent('configSyncConfigure')).toMatchObject([
    [{ deviceLabel: 'This device', includeSecrets: false, backupPassword: 'correct horse' }],
  ]);
  // The state is asked for once when the pane opens and once more after the failure.
  expect(sent('configSyncGetState')).toHaveLength(2);
});

it('no longer shows why a run has failed once another one went well by itself', async () => {
  const lastError = 'CONFIG_SYNC_NETWORK: no way there';
  const { open, push, script } = await openPage({
    configSyncSyncNow: () => {
      // Changed just before the failure, so a state read afterwards carries the same lastError as
      // the thrown error.
      script.configSyncGetState = () => ({ ...THERE, status: 'offline', lastError });
      throw new Error(lastError);
    },
  });
  const { now, syncNow } = await open();
  await syncNow();
  expect(now().error).toBe(lastError);
  // This state has no lastError, which is what takes the error away although the user did nothing.
  push('configSyncChanged', THERE);
  expect(now().error).toBeUndefined();
});

it('gives a project all folders that were chosen, and asks for them when it is approved', async () => {
  const folders = ['/work/a', '', '/work/b'];
  const { open, sent, script } = await openPage({
    configSyncMapProject: () => THERE,
    projectPickFolders: () => ({ folders: [], canceled: true }),
  });
  const { now, approve } = await open();
  // The mappingKey is what gets sent as logicalId, not the id of the approval.
  const project = { id: 'p', label: 'P', reason: 'mapping', digest: 'd', mappingKey: 'k' } as const;
  await approve(project);
  // A cancelled choice of folders sends nothing and is no error either.
  expect(sent('configSyncMapProject')).toEqual([]);
  expect(now().error).toBeUndefined();
  script.projectPickFolders = () => ({ folders, canceled: false });
  await approve(project);
  // Two of the three entries are sent in paths, and path repeats the first of them.
  expect(sent('configSyncMapProject')).toEqual([
    [{ logicalId: 'k', path: '/work/a', paths: ['/work/a', '/work/b'] }],
  ]);
});

it('pauses while a run goes on, which stays what the user waits for', async () => {
  const run = signal();
  const { open, push } = await openPage({
    configSyncPause: () => ({ ...THERE, paused: true }),
    configSyncSyncNow: async () => {
      await run.told;
      return { ...THERE, paused: true };
    },
  });
  const { now, syncNow, pause } = await open();
  // Not awaited, because the run must still be open when the pause is asked for and answered.
  const done = syncNow();
  push('configSyncProgress', { phase: 'upload' });
  await pause(true);
  // The pause has finished, but it must not clear the busy mark or the progress of the run.
  expect(now()).toMatchObject({
    busy: 'sync',
    progress: { phase: 'upload' },
    state: { paused: true },
  });
  run.tell();
  await done;
  expect(now()).toMatchObject({ busy: undefined, progress: undefined });
});
