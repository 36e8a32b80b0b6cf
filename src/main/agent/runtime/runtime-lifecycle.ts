import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type ChildKind,
  type ChildrenState,
  detectRuntimeArch,
  isUnrecoverableHostFailure,
  type RuntimeArch,
  RuntimeSupervisor,
  type RuntimeSupervisorEvent,
  type StoreDamage,
  storeDamageOf,
} from '#main/children';
import { type MainEvents, syncPluginDisplayLocale } from '#main/core';
import { APP_NAME, APP_VERSION, PROTOCOL_VERSION } from '#shared/app';
import { CodedError, messageOf } from '#shared/errors';
import type { HostStatus } from '#shared/ipc';
import { bootStatus, failureOf } from './host-status.ts';
import { createRestore, type RestoreOptions } from './restore.ts';
import { startWatchdog, WATCHDOG_TIMEOUT_MS } from './watchdog.ts';

export interface RuntimeLifecycleOptions extends RestoreOptions {
  state: ChildrenState;
  dataDir: string;
  events: Pick<MainEvents, 'backends' | 'plugins'>;
  /** Each starts a child and makes its client the current one, or fails and leaves none. */
  startHost(): Promise<void>;
  startSidecar(): Promise<void>;
  /** Starts the sidecar's program ahead, so that it is ready by the time that it is needed. */
  prepareSidecar(): void;
  /** Saves what can be read of a damaged store, and sets that aside. Needs host-core away. */
  renewStore(): Promise<void>;
  drainApprovedPlanExecutions(): Promise<void>;
  /** Sets up what a development build talks to, once host-core can keep it. Never fails. */
  provideService(): Promise<void>;
  isQuitting(): boolean;
  getDisplayLocale(): string;
}

/** After too many restarts in a row, the pause before the next ones. */
const RETRY_AFTER_FATAL_MS = 180_000;

/** Brings host-core and the agent sidecar up, watches both, and announces how they are. */
export interface RuntimeLifecycle {
  /** The way out of a damaged store, at the user's wish. */
  renewStore(): Promise<void>;
  /** Brings back a child that has died. Done when it is up again, or lost for good. */
  superviseRestart(kind: ChildKind): Promise<void>;
  /** Starts at once what could not be started so far. Done when it is up, or has failed again. */
  retryStart(): Promise<void>;
  /** The status after the start; a failure that was made good meanwhile is none. */
  bootHostStatus(bootError?: unknown): HostStatus;
  /** Settles once all is up, which may be long after a boot that failed. */
  whenBooted(): Promise<void>;
  /** Fails when host-core or the sidecar cannot be started; all else is logged. */
  bootBackends(): Promise<void>;
}

export function createRuntimeLifecycle(options: RuntimeLifecycleOptions): RuntimeLifecycle {
  const { state, logger, events, isQuitting } = options;
  const restore = createRestore(options);
  const stopWatchdog: Partial<Record<ChildKind, () => void>> = {};

  /** The children that the supervisor is bringing back. */
  const supervised = new Set<ChildKind>();
  /** Called when it has done so, or has given up for the time being. */
  const waiting: Record<ChildKind, (() => void)[]> = { host: [], sidecar: [] };

  let boot: Promise<void> | undefined;
  let isBooted = false;
  let tellBooted = () => {};
  const booted = new Promise<void>((resolve) => {
    tellBooted = resolve;
  });
  let arch: RuntimeArch | undefined;
  /** Why host-core does not start, when the user can do something about it. */
  let damage: StoreDamage | null = null;
  let renewal: Promise<void> | undefined;

  /** A restart can fail after its child was up. Two of a kind must not run side by side. */
  async function makeRoom(kind: ChildKind): Promise<void> {
    const child = state[kind];
    state[kind] = null;
    await child?.dispose();
  }

  const start: Record<ChildKind, () => Promise<void>> = {
    async host() {
      await makeRoom('host');
      await options.startHost().catch((error) => {
        damage = storeDamageOf(error);
        throw error;
      });
      const { host, sidecar } = state;
      if (!host) return;
      sidecar?.setHost(host);
      await syncPluginDisplayLocale(host, options.getDisplayLocale());
    },
    async sidecar() {
      await makeRoom('sidecar');
      await options.startSidecar();
    },
  };

  function watch(kind: ChildKind): void {
    stopWatchdog[kind]?.();
    stopWatchdog[kind] = startWatchdog({
      getChild: () => state[kind],
      ping: () =>
        kind === 'host'
          ? state.host?.call('app.health', undefined, WATCHDOG_TIMEOUT_MS)
          : state.sidecar?.call('sidecar.health', undefined, WATCHDOG_TIMEOUT_MS),
      isQuitting,
      onHang: (failures, error) =>
        logger.app('runtime', 'error', `${kind} is unresponsive; restarting it`, {
          code: 'HOST_UNAVAILABLE',
          data: { failures, error: messageOf(error) },
        }),
    });
  }

  function reportFatal(kind: ChildKind, message: string, failure: Partial<HostStatus> = {}): void {
    logger.app('runtime', 'error', message, { code: 'HOST_UNAVAILABLE', data: failure });
    events.backends.emit({ ok: false, component: kind, fatal: true, ...failure });
  }

  function handleRestart(event: RuntimeSupervisorEvent): void {
    const { kind, phase } = event;
    if (phase === 'restarted' || phase === 'fatal') {
      for (const wake of waiting[kind].splice(0)) wake();
    }
    if (phase === 'restarted') {
      logger.app('runtime', 'warn', `${kind} restarted after crash`);
      watch(kind);
      events.backends.emit({ ok: true, component: kind, restarted: true });
      events.plugins.emit({ reason: 'hostRestart' });
    } else if (phase === 'restart_failed') {
      logger.app('runtime', 'error', `${kind} restart failed`, { data: messageOf(event.error) });
    } else if (phase === 'fatal' && event.reason === 'limit') {
      const failure = event.error ? failureOf(event.error) : {};
      reportFatal(kind, `${kind} restart limit reached; will retry after a slow backoff`, failure);
    } else if (phase === 'fatal') {
      const failure = failureOf(event.error);
      const cause =
        (failure.schema && 'local data schema is newer than this build') ??
        (failure.damage && 'local data is damaged') ??
        'linux glibc is below the packaged host floor';
      reportFatal(kind, cause, failure);
    }
  }

  const supervisor = new RuntimeSupervisor({
    start,
    afterRestart: () => options.drainApprovedPlanExecutions(),
    isUnrecoverable: isUnrecoverableHostFailure,
    isShuttingDown: isQuitting,
    retryAfterFatalMs: RETRY_AFTER_FATAL_MS,
    onEvent: handleRestart,
  });

  async function superviseRestart(kind: ChildKind): Promise<void> {
    supervised.add(kind);
    await supervisor.superviseRestart(kind);
    supervised.delete(kind);
    resumeBoot();
  }

  /** Done when the supervisor has the child up again, or has given up for the time being. */
  const untilTried = (kind: ChildKind) =>
    new Promise<void>((resolve) => waiting[kind].push(resolve));

  /** The first start of a child. When that fails, what the supervisor makes of it counts. */
  async function bringUp(kind: ChildKind): Promise<void> {
    if (state[kind]) return;
    try {
      await start[kind]();
    } catch (error) {
      if (isUnrecoverableHostFailure(error) || isQuitting()) throw error;
      const tried = untilTried(kind);
      if (!supervised.has(kind)) void superviseRestart(kind);
      await tried;
      if (!state[kind]) throw error;
    }
  }

  async function runBoot(): Promise<void> {
    options.prepareSidecar();
    await bringUp('host');
    await restore.restoreNetwork();
    await bringUp('sidecar');
    await restore.restoreProject();
    // Prompts that have waited start with the drain, and need it.
    await options.provideService();
    await options.drainApprovedPlanExecutions().catch((error) => {
      const data = messageOf(error);
      logger.app('runtime', 'warn', 'queued approved plan drain failed', { data });
    });
    watch('host');
    watch('sidecar');
    isBooted = true;
    tellBooted();
  }

  function startBoot(): Promise<void> {
    boot ??= runBoot().finally(() => {
      boot = undefined;
    });
    return boot;
  }

  /** Never fails: what comes of it is announced. */
  async function bootAgain(): Promise<void> {
    try {
      await startBoot();
      events.backends.emit(bootHostStatus());
    } catch (error) {
      logger.app('runtime', 'error', 'backend boot failed', { data: messageOf(error) });
    }
  }

  /** A boot that has failed goes on as soon as the supervisor has the children running. */
  function resumeBoot(): void {
    if (isBooted || boot || supervised.size > 0 || !state.host || isQuitting()) return;
    void bootAgain();
  }

  /** Whether the build is native to the processor; looked up once. */
  function runtimeArch(): RuntimeArch {
    if (!arch) {
      arch = detectRuntimeArch();
      if (arch.mismatch) {
        logger.app('lifecycle', 'warn', 'build is not native to this cpu', { data: arch });
      }
    }
    return arch;
  }

  function bootHostStatus(bootError?: unknown): HostStatus {
    return bootStatus(isBooted ? undefined : bootError, runtimeArch());
  }

  async function renew({ file, reason }: StoreDamage): Promise<void> {
    // The host-core that found the damage is started once more, and looks through the file again.
    if (supervised.has('host')) await untilTried('host');
    if (state.host) return;
    logger.app('runtime', 'warn', 'a damaged store is renewed', { data: { file, reason } });
    await options.renewStore();
    damage = null;
    if (isBooted) return superviseRestart('host');
    await startBoot();
    events.backends.emit(bootHostStatus());
  }

  return {
    async renewStore(): Promise<void> {
      if (!renewal) {
        if (!damage) throw new CodedError('CONFLICT', 'the store is not damaged');
        renewal = renew(damage).finally(() => {
          renewal = undefined;
        });
      }
      await renewal;
    },

    superviseRestart,

    async retryStart(): Promise<void> {
      const tried = Promise.all([...supervised].map(untilTried));
      supervisor.retryNow();
      await tried;
      // The supervisor alone tries a child that is still down again, after its pause.
      const isUp = [...supervised].every((kind) => state[kind]);
      if (isUp && !isBooted && !isQuitting()) await bootAgain();
    },

    bootHostStatus,

    whenBooted: () => booted,

    async bootBackends(): Promise<void> {
      await mkdir(join(options.dataDir, 'logs'), { recursive: true });
      logger.app('lifecycle', 'info', `app boot ${APP_NAME} ${APP_VERSION}`, {
        data: { protocolVersion: PROTOCOL_VERSION },
      });
      await startBoot();
    },
  };
}
