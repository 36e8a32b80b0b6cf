/*
 * Runs the lifecycle of the two child processes, host-core and sidecar, on a fake clock and checks
 * how it boots, restarts, retries and gives up. `setUp` wires it to fake starts that write their
 * name to a shared `log`, as do the callbacks for the later work, so the log shows the order of
 * everything. A test queues errors in `failures`, calls `boot`, and moves the clock to let delayed
 * restarts happen. `statuses` collects what the lifecycle reports meanwhile.
 */
import { tmpdir } from 'node:os';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AgentSidecar, ChildrenState, HostProcess } from '#main/children';
import { createBackends, createMainEvents } from '#main/core';
import { createRuntimeLifecycle, type RuntimeLifecycleOptions } from './runtime-lifecycle.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * The values reappear in the log, as in `network direct` and `workspace /project`. Those entries
 * therefore prove that host-core was up and was asked.
 */
const ANSWERS: Record<string, unknown> = {
  'settings.get': { networkProxy: { mode: 'direct' } },
  'workspace.get': { workspace: { path: '/project' } },
};

/** A client that answers as above; `dispose` and `killForRestart` are watched. */
function fakeChild() {
  return {
    call: vi.fn(async (method: string): Promise<unknown> => ANSWERS[method] ?? { ok: true }),
    lastHeardAt: vi.fn(() => 0),
    killForRestart: vi.fn(),
    dispose: vi.fn(async () => {}),
    setHost: vi.fn(),
  };
}

/** A start that succeeds, unless `failures` holds an error for it; "crash" dies by itself. */
function setUp(overrides: Partial<RuntimeLifecycleOptions> = {}) {
  const state: ChildrenState = { host: null, sidecar: null };
  const log: string[] = [];
  const statuses: unknown[] = [];
  const events = createMainEvents();
  events.backends.event((status) => statuses.push(status));
  // Each start takes one entry from the front, and an empty list means success. `['crash', new
  // Error('again')]` thus makes the third start the first good one.
  const failures: Record<'host' | 'sidecar', ('crash' | Error)[]> = { host: [], sidecar: [] };

  const startChild = (kind: 'host' | 'sidecar') => async () => {
    log.push(kind);
    const failure = failures[kind].shift();
    // A crash reports itself to the supervisor before the start fails, so the lifecycle hears of
    // one death twice. A plain error is only a failed start. `lifecycle` is declared further down,
    // which works because no start runs before it has been assigned.
    if (failure === 'crash') void lifecycle.superviseRestart(kind);
    if (failure) throw failure === 'crash' ? new Error(`${kind} exited`) : failure;
    // The new child goes into the same `state` that the lifecycle and `createBackends` were given,
    // so both find it there.
    Object.assign(state, { [kind]: fakeChild() as unknown as HostProcess & AgentSidecar });
  };

  const lifecycle = createRuntimeLifecycle({
    state,
    backends: createBackends(state),
    dataDir: tmpdir(),
    logger: { app: () => {} },
    events,
    startHost: startChild('host'),
    startSidecar: startChild('sidecar'),
    prepareSidecar: () => {},
    renewStore: async () => void log.push('renewal'),
    drainApprovedPlanExecutions: async () => void log.push('plans'),
    applyNetworkProxyFromAppSettings: async ({ networkProxy }) =>
      void log.push(`network ${networkProxy?.mode}`),
    setCurrentWorkspacePath: (path) => log.push(`workspace ${path}`),
    listPlugins: async () => void log.push('plugins'),
    refreshUserMcp: async () => log.push('mcp'),
    isQuitting: () => false,
    getDisplayLocale: () => 'de',
    provideService: async () => {},
    ...overrides,
  });

  /** Boots on the fake clock; answers the error of a boot that fails. */
  const boot = async () => {
    // Tells a boot that never settles from one that succeeds, which answers `undefined`.
    let outcome: unknown = 'pending';
    lifecycle.bootBackends().then(
      () => {
        outcome = undefined;
      },
      (error) => {
        outcome = error;
      },
    );
    // The ten seconds should count from a boot that has begun, so the first log entry is awaited
    // before the clock is moved.
    await vi.waitFor(() => expect(log).not.toEqual([]));
    await vi.advanceTimersByTimeAsync(10_000);
    return outcome;
  };
  return { lifecycle, state, log, statuses, failures, boot };
}

/**
 * What follows once both children are up, in this order. The network is not part of it, because it
 * is set between the two starts.
 */
const REST = ['workspace /project', 'plugins', 'mcp', 'plans'];

describe('the boot', () => {
  it('brings everything up in its order', async () => {
    const { lifecycle, state, log, boot } = setUp();
    expect(await boot()).toBeUndefined();
    expect(log).toEqual(['host', 'network direct', 'sidecar', ...REST]);
    expect(state.host?.call).toHaveBeenCalledWith('plugins.setLocale', { locale: 'de' });
    expect(lifecycle.bootHostStatus()).toMatchObject({ ok: true });
  });

  it.each(['host', 'sidecar'] as const)('goes on with a %s that died at first', async (kind) => {
    const { log, failures, boot } = setUp();
    failures[kind] = ['crash', new Error('again')];
    expect(await boot()).toBeUndefined();
    expect(log.filter((entry) => entry === kind)).toHaveLength(3);
    expect(log.slice(-REST.length)).toEqual(REST);
  });

  it('fails when host-core keeps dying, and is made good when it comes up later', async () => {
    const { lifecycle, log, statuses, failures, boot } = setUp();
    // These four crashes use up the boot's attempts. The boot then fails with a single fatal
    // status, and the sidecar is not started without a host-core.
    failures.host = ['crash', 'crash', 'crash', 'crash'];
    const error = await boot();
    expect(error).toMatchObject({ message: 'host exited' });
    const lost = { ok: false, component: 'host', fatal: true, message: 'host exited' };
    expect(lifecycle.bootHostStatus(error)).toMatchObject(lost);
    expect(statuses).toEqual([lost]);
    expect(log).not.toContain('sidecar');
    const booted = vi.fn();
    void lifecycle.whenBooted().then(booted);
    // Moves no time but lets pending promises run, so a `whenBooted` that had wrongly settled
    // would show.
    await vi.advanceTimersByTimeAsync(0);
    expect(booted).not.toHaveBeenCalled();

    // Long enough for a later restart, which finds no failure left. It has to make up for the
    // whole rest of the boot, from the sidecar to the plans.
    await vi.advanceTimersByTimeAsync(180_500);
    expect(booted).toHaveBeenCalledOnce();
    expect(log.slice(-REST.length - 1)).toEqual(['sidecar', ...REST]);
    expect(statuses.slice(1)).toEqual([
      { ok: true, component: 'host', restarted: true },
      lifecycle.bootHostStatus(error),
    ]);
    // The old boot error is passed in again, yet the answer is good: the present state outweighs
    // it.
    expect(lifecycle.bootHostStatus(error)).toMatchObject({ ok: true });
  });

  it.each(['host', 'sidecar'] as const)('tries a lost %s again when asked', async (kind) => {
    const { lifecycle, log, statuses, failures, boot } = setUp();
    // Four errors go to the boot and the fifth to the first start of the retry. Its second start
    // succeeds, hence the two log entries below.
    failures[kind] = Array.from({ length: 5 }, () => new Error('a full disk'));
    expect(await boot()).toMatchObject({ message: 'a full disk' });
    const retry = async () => {
      // Emptied in place, because the fake starts keep writing to this same array.
      log.length = 0;
      const retried = lifecycle.retryStart();
      await vi.advanceTimersByTimeAsync(10_000);
      await retried;
    };
    await retry();
    expect(log.filter((entry) => entry === kind)).toHaveLength(2);
    expect(log.slice(-REST.length)).toEqual(REST);
    expect(statuses.at(-1)).toEqual(lifecycle.bootHostStatus());
    // With everything up, another retry must start nothing and repeat none of the later work.
    await retry();
    expect(log).toEqual([]);
  });

  it.each(['host', 'sidecar'] as const)(
    'can be asked again when the %s still fails, and says why',
    async (kind) => {
      const { lifecycle, log, statuses, failures, boot } = setUp();
      // More errors than the boot and one retry can use up, so the first retry is sure to fail.
      failures[kind] = Array.from({ length: 50 }, () => new Error('a full disk'));
      await boot();
      const retry = async () => {
        const retried = vi.fn();
        void lifecycle.retryStart().then(retried);
        await vi.advanceTimersByTimeAsync(20_000);
        // `then` without a rejection handler shows that a failed retry still resolves. The failure
        // is told by the status alone, and the next retry is free to run.
        expect(retried).toHaveBeenCalled();
      };
      await retry();
      expect(statuses.at(-1)).toMatchObject({ fatal: true, message: 'a full disk' });
      failures[kind] = [];
      await retry();
      expect(log.slice(-REST.length)).toEqual(REST);
    },
  );

  it('fails at once on what no restart cures, and says why', async () => {
    const { lifecycle, log, failures, boot } = setUp();
    // The two versions are read out of the message text, so its wording matters. The log shows one
    // start only, since trying again would meet the same database.
    failures.host = [new Error('database schema version 12 is newer than supported 11')];
    expect(lifecycle.bootHostStatus(await boot())).toMatchObject({
      message: 'DB_SCHEMA_TOO_NEW',
      schema: { found: 12, supported: 11 },
    });
    expect(log).toEqual(['host']);
  });
});

it('renews a damaged store when asked, and starts with it', async () => {
  const { lifecycle, log, failures, statuses, boot } = setUp();
  const damage = { file: '/data/host-core.sqlite', reason: 'malformed' };
  failures.host = [new Error(`the store "${damage.file}" is damaged: ${damage.reason}`)];
  expect(lifecycle.bootHostStatus(await boot())).toMatchObject({ fatal: true, damage });
  // Two requests at once share one renewal: the log has a single `renewal` between the failed
  // start and the good one. A third request, with no damage left, is refused as a conflict.
  await Promise.all([lifecycle.renewStore(), lifecycle.renewStore()]);
  expect(log.slice(0, 3)).toEqual(['host', 'renewal', 'host']);
  expect(statuses).toMatchObject([{ ok: true }]);
  await expect(lifecycle.renewStore()).rejects.toMatchObject({ errorCode: 'CONFLICT' });
});

it.each([
  ['damaged', 'renewal'],
  ['whole', 'network direct'],
])('renews no store that is just looked through again, and is found %s', async (found, next) => {
  const { lifecycle, log, failures, boot } = setUp();
  const damaged = new Error('the store "/data/host-core.sqlite" is damaged: malformed');
  // The second entry decides what the restart finds. With two errors the store is still damaged
  // and gets renewed; with one, host-core starts and the waiting request must leave the store
  // alone.
  failures.host = found === 'damaged' ? [damaged, damaged] : [damaged];
  await boot();
  void lifecycle.superviseRestart('host');
  // Called while the restart is still under way, so the damage known from the boot may be out of
  // date.
  const renewed = lifecycle.renewStore();
  await vi.advanceTimersByTimeAsync(10_000);
  await renewed;
  expect(log.filter((entry) => entry !== 'plans').slice(0, 3)).toEqual(['host', 'host', next]);
});

it('never runs two host-cores when the work after a restart fails', async () => {
  const drain = vi.fn(async () => {});
  const { lifecycle, state, statuses, boot } = setUp({ drainApprovedPlanExecutions: drain });
  await boot();
  const sidecar = state.sidecar;
  state.host = null;
  let leftOver: HostProcess | null = null;
  // Set after the boot, so it hits the first drain after the restart. It notes the host-core that
  // is up at that moment and then fails, which forces another start.
  drain.mockImplementationOnce(async () => {
    leftOver = state.host;
    throw new Error('no');
  });
  void lifecycle.superviseRestart('host');
  await vi.advanceTimersByTimeAsync(1500);
  expect(leftOver).toMatchObject({ dispose: expect.any(Function) });
  // The first replacement has to be disposed of before a second one takes its place. The cast is
  // needed because TypeScript doesn't see the assignment inside the callback and takes `leftOver`
  // for `null`.
  expect((leftOver as unknown as HostProcess).dispose).toHaveBeenCalledOnce();
  expect(state.host).not.toBe(leftOver);
  expect(sidecar?.setHost).toHaveBeenLastCalledWith(state.host);
  // Only the restart that held is reported, not the one whose later work failed.
  expect(statuses).toEqual([{ ok: true, component: 'host', restarted: true }]);
});

describe('the watchdog', () => {
  const hang = async (lastHeardAt: () => number) => {
    const { state, boot } = setUp();
    await boot();
    const sidecar = state.sidecar as unknown as ReturnType<typeof fakeChild>;
    sidecar.lastHeardAt.mockImplementation(lastHeardAt);
    sidecar.call.mockRejectedValue(new Error('sidecar RPC timeout: sidecar.health'));
    // Three spans of 45 seconds, 135 in all, give the health call time to fail three times. The
    // fake kill leaves the child in place, so the count shows whether it was hit once or not at
    // all.
    await vi.advanceTimersByTimeAsync(3 * 45_000);
    return sidecar.killForRestart.mock.calls.length;
  };

  it('kills a child that has not answered three times', async () => {
    expect(await hang(() => 0)).toBe(1);
  });

  it('leaves a child alone that is busy, and talks', async () => {
    // The health calls fail here too, but the child was heard from just now each time it is asked,
    // and that alone must spare it.
    expect(await hang(() => performance.now())).toBe(0);
  });
});
