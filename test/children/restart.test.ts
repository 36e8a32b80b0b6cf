/*
 * Joins the runtime lifecycle to a real host-core and to the built sidecar, and checks how they
 * come back after a kill, a hang or a damaged store. setUp gives each test a data folder of its
 * own and records the status events of the back ends. Control runs in a circle: the host runtime
 * reports a loss to the lifecycle, which starts a host again through that runtime's startHost.
 */
import { mkdirSync, statSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createRuntimeLifecycle } from '#main/agent';
import { AgentSidecar, type ChildrenState, createHostRuntime } from '#main/children';
import { createBackends, createMainEvents } from '#main/core';
import { freeze } from '#test/frozen-programs';
import { startHostCore, temporaryFolder } from '#test/host-core';
import { loneHostRuntime } from '#test/lone-host-runtime';

/**
 * This is the built program, so a build must have put it there before the tests run.
 */
const SIDECAR = fileURLToPath(new URL('../../dist/companions/agent-sidecar.mjs', import.meta.url));

/** Both back ends in a folder of their own, as yet unstarted. */
function setUp() {
  const { path: dataDir, remove } = temporaryFolder();
  const state: ChildrenState = { host: null, sidecar: null };
  const statuses: unknown[] = [];
  const events = createMainEvents();
  // Listens before anything starts, so the list holds every status from the boot on.
  events.backends.event((status) => statuses.push(status));
  let isQuitting = false;
  onTestFinished(async () => {
    // Must be set before the disposal, or the end of host-core could be met with a restart.
    isQuitting = true;
    await Promise.all([state.host?.dispose(), state.sidecar?.dispose()]);
    // The folder goes last, since host-core keeps its store there until it has ended.
    remove();
  });

  const common = {
    ...loneHostRuntime(state, dataDir),
    // A function, so that both users see the value of the moment and not the one from setUp.
    isQuitting: () => isQuitting,
    events,
  };
  const { startHost, renewStore } = createHostRuntime({
    ...common,
    // The lifecycle is declared below and needs startHost from here. The arrow function looks it
    // up only when a restart is due; naming its method directly would throw at this point.
    superviseRestart: (kind) => lifecycle.superviseRestart(kind),
  });
  const lifecycle = createRuntimeLifecycle({
    ...common,
    state,
    backends: createBackends(state),
    startHost,
    renewStore,
    async startSidecar() {
      const sidecar = new AgentSidecar({
        launch: { command: process.execPath, args: [SIDECAR] },
        onStderr: () => {},
      });
      // Stored before it is configured, so the cleanup reaches it even when the configuration
      // fails.
      state.sidecar = sidecar;
      if (state.host) sidecar.setHost(state.host);
      await sidecar.call('sidecar.configure', { dataDir, networkProxy: { mode: 'direct' } });
    },
    // From here on the steps do nothing, as these tests are only about the two processes and the
    // store.
    prepareSidecar: () => {},
    drainApprovedPlanExecutions: async () => {},
    applyNetworkProxyFromAppSettings: async () => {},
    setCurrentWorkspacePath: () => {},
    listPlugins: async () => {},
    refreshUserMcp: async () => {},
    getDisplayLocale: () => 'en',
    provideService: async () => {},
  });
  return { dataDir, state, statuses, lifecycle };
}

it('brings a killed host-core back with its sessions, for the same sidecar', async () => {
  const { state, statuses, lifecycle } = setUp();
  await lifecycle.bootBackends();
  // Keeps the first clients, because the state will hold another host after the restart.
  const { host, sidecar } = state;
  const created = await host?.call('session.create', { title: 'Kept', mode: 'agent' });
  host?.killForRestart();
  await vi.waitFor(() => expect(statuses).toHaveLength(2));
  expect(statuses).toEqual([
    { ok: false, component: 'host', restarting: true },
    { ok: true, component: 'host', restarted: true },
  ]);
  // A new client serves the session that the old one stored, so the session came back from the
  // data folder.
  expect(state.host).not.toBe(host);
  const id = created?.session.id ?? '';
  expect(await state.host?.call('session.get', { id })).toMatchObject({
    session: { title: 'Kept' },
  });
  // The sidecar wasn't started again, and it still answers.
  expect(state.sidecar).toBe(sidecar);
  expect(await sidecar?.call('sidecar.health')).toMatchObject({ ok: true });
});

it('starts with another host-core when the first one hangs', async () => {
  const { state, statuses, lifecycle } = setUp();
  const boot = lifecycle.bootBackends();
  // The boot isn't awaited, so that host-core can be frozen while it starts. The short interval
  // helps to catch it early.
  await vi.waitFor(() => expect(freeze('host-core')).toBe(true), { interval: 5 });
  const hanging = state.host;
  await boot;
  expect(state.host).not.toBe(hanging);
  expect(statuses.at(-1)).toEqual({ ok: true, component: 'host', restarted: true });
});

it('names a damaged store, and goes on with what it can save of it', async () => {
  const { dataDir, state, statuses, lifecycle } = setUp();
  const file = join(dataDir, 'host-core.sqlite');
  // A host-core outside the lifecycle writes the store and ends before the cut, so nothing is
  // still writing to the file.
  const host = await startHostCore(dataDir);
  await host.call('session.create', { title: 'Kept', mode: 'agent' });
  await host.end();
  // Cuts the last 8192 bytes off the database, so that it opens as a damaged one.
  truncateSync(file, statSync(file).size - 8192);

  // The failure is kept as a value, because bootHostStatus turns it into the status that the page
  // gets.
  const failure = await lifecycle.bootBackends().catch((error) => error);
  const damage = { file, reason: 'database disk image is malformed' };
  expect(lifecycle.bootHostStatus(failure)).toMatchObject({ message: 'STORE_DAMAGED', damage });
  await vi.waitFor(() => expect(statuses.at(-1)).toMatchObject({ fatal: true, damage }));
  await lifecycle.renewStore();
  expect(statuses.at(-1)).toMatchObject({ ok: true });
  // The session outlived the damage, so the renewed store was filled from the old one and didn't
  // start empty.
  expect(await state.host?.call('session.list')).toMatchObject({ sessions: [{ title: 'Kept' }] });
});

it('says which file keeps host-core from starting', async () => {
  const { dataDir, lifecycle } = setUp();
  const file = join(dataDir, 'host-core.sqlite');
  // A folder in the place of the database can't be opened as a file.
  mkdirSync(file);
  const failure = await lifecycle.bootBackends().catch((error) => error);
  expect(lifecycle.bootHostStatus(failure).message).toContain(file);
});
