/*
 * Decides after a crash whether and when a plugin with services is loaded again. superviseCrash
 * reports the failure, counts the attempt and sets a timer that calls load through
 * restartAfterCrash. Once the services run again, scheduleHealthyReset has to be called, or the
 * count is never cleared by time. All of this works on one record per plugin, which holds the
 * count and both timers; cancel drops it.
 */
import { existsSync } from 'node:fs';
import { messageOf, stableCode } from '#shared/errors';
import type { Audit } from '../api/audit.ts';
import type { LoadedPlugin } from './loaded-plugin.ts';
import { declaredServices, type Services } from './services.ts';

const SERVICE_RESTART_BASE_MS = 1000;
/**
 * With five attempts the longest delay is 16 seconds, so this cap takes effect only if the limit
 * is raised: a sixth would wait 30 instead of 32.
 */
const SERVICE_RESTART_MAX_DELAY_MS = 30_000;
const MAX_SERVICE_RESTARTS = 5;
/** A plugin that has run for so long begins to count anew. */
const SERVICE_HEALTHY_MS = 60_000;

interface PluginRestartRecord {
  /**
   * Counts a restart as soon as its crash is handled, before the delay has passed.
   */
  attempts: number;
  restart?: NodeJS.Timeout;
  healthy?: NodeJS.Timeout;
}

export interface CrashRestartsOptions {
  services: Pick<Services, 'fail'>;
  audit: Audit;
  /** Runs the plugin anew, unless it runs already. */
  load(former: LoadedPlugin): Promise<unknown>;
}

/** Brings plugins with resident services back after a crash, later each time, and not for ever. */
export interface CrashRestarts {
  /** How often the plugin was started again so far. */
  count(pluginId: string): number;
  superviseCrash(run: LoadedPlugin, exitLabel: string): void;
  /** The services of the new run have been started. */
  scheduleHealthyReset(pluginId: string): void;
  cancel(pluginId: string): void;
  cancelAll(): void;
}

export function createCrashRestarts(options: CrashRestartsOptions): CrashRestarts {
  const { services, audit } = options;
  const records = new Map<string, PluginRestartRecord>();

  // A failed load is reported to the services and the audit, and schedules no further attempt
  // here.
  async function restartAfterCrash(run: LoadedPlugin, attempt: number): Promise<void> {
    // The plugin's folder may have been removed during the delay.
    if (!existsSync(run.path)) return;
    const entry = { pluginId: run.id, api: 'plugin.service.restart', attempt };
    try {
      await options.load(run);
      audit({ ...entry, ok: true });
    } catch (error) {
      const message = messageOf(error);
      services.fail(run.manifest, attempt, message);
      const errorCode = stableCode(error) ?? 'PLUGIN_LOAD_FAILED';
      audit({ ...entry, ok: false, errorCode, message });
    }
  }

  // Drops the count along with the timers, so a later crash starts again at one second.
  function cancel(pluginId: string): void {
    const record = records.get(pluginId);
    clearTimeout(record?.restart);
    clearTimeout(record?.healthy);
    records.delete(pluginId);
  }

  return {
    count: (pluginId) => records.get(pluginId)?.attempts ?? 0,

    superviseCrash(run, exitLabel) {
      const { id: pluginId, manifest } = run;
      const used = declaredServices(manifest);
      if (used.length === 0) return;
      const record = records.get(pluginId) ?? { attempts: 0 };
      // Otherwise the timer of the run that just ended could delete the record during the delay,
      // and the count would be lost.
      clearTimeout(record.healthy);
      services.fail(manifest, record.attempts, `plugin host process exited (${exitLabel})`);
      const mayRestart =
        run.permissions.has('background.service') &&
        used.some(({ autoRestart }) => autoRestart !== false);
      // A new record is stored only below this point, so a plugin that may not restart leaves none
      // behind.
      if (!mayRestart) return;

      record.attempts += 1;
      records.set(pluginId, record);
      const { attempts: attempt } = record;
      // The sixth crash ends here. Its record stays, so further crashes are refused too until the
      // record is dropped.
      if (attempt > MAX_SERVICE_RESTARTS) {
        services.fail(manifest, MAX_SERVICE_RESTARTS, 'restart limit reached');
        const limit = { errorCode: 'LIMIT_EXCEEDED', attempts: MAX_SERVICE_RESTARTS };
        return audit({ pluginId, api: 'plugin.service.restart', ok: false, ...limit });
      }
      // Doubles from one second: attempts 1 to 5 wait 1, 2, 4, 8 and 16 seconds.
      const delayMs = Math.min(
        SERVICE_RESTART_BASE_MS * 2 ** (attempt - 1),
        SERVICE_RESTART_MAX_DELAY_MS,
      );
      audit({ pluginId, api: 'plugin.service.restart.scheduled', ok: true, attempt, delayMs });
      record.restart = setTimeout(() => void restartAfterCrash(run, attempt), delayMs);
    },

    scheduleHealthyReset(pluginId) {
      const record = records.get(pluginId);
      // A plugin without a counted crash has nothing to reset.
      if (!record) return;
      clearTimeout(record.healthy);
      // Calling this again starts the minute anew. The timer does not keep the application's
      // process alive.
      record.healthy = setTimeout(() => records.delete(pluginId), SERVICE_HEALTHY_MS).unref();
    },

    cancel,
    cancelAll() {
      for (const pluginId of [...records.keys()]) cancel(pluginId);
    },
  };
}
