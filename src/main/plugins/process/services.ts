/*
 * Starts, stops and reports the background services that plugin manifests declare, with the latest
 * state of each kept in one in-memory map. Starting and failing store a fresh state and pass it to
 * `onChange`; stopping removes the entry and sends out a last "stopped" state that is not stored.
 * The services themselves are reached by asking the plugin's run, one at a time in manifest order.
 * Since a run can end during such a wait, its state is checked again before a start goes on.
 */
import { messageOf, stableCode } from '#shared/errors';
import type { PluginServiceState } from '#shared/ipc';
import {
  CONTRIBUTION_KINDS,
  type PluginManifest,
  type PluginServiceContribution,
} from '#shared/plugins';
import { type Audit, createSkipped } from '../api/audit.ts';
import type { LoadedPlugin } from './loaded-plugin.ts';

const { taken: MAX_SERVICES_PER_PLUGIN } = CONTRIBUTION_KINDS.services;

export interface ServicesOptions {
  audit: Audit;
  onChange(state: PluginServiceState): void;
}

/**
 * Starting, stopping and failing all go through this cut, so a service beyond the limit never gets
 * a state.
 */
export const declaredServices = ({ contributes }: PluginManifest): PluginServiceContribution[] =>
  (contributes?.services ?? []).slice(0, MAX_SERVICES_PER_PLUGIN);

/** The resident services of all plugins: they run as long as the plugin does, without a page. */
export interface Services {
  /**
   * Starts the services one after the other. One that can't start stays "failed", and the plugin
   * runs on.
   */
  startServices(run: LoadedPlugin, restarts: number): Promise<void>;
  stopServices(run: LoadedPlugin): Promise<void>;
  /** Marks all that a plugin declares as failed. */
  fail(manifest: PluginManifest, restarts: number, message: string): void;
  /** By plugin, then by service. */
  getServiceStates(): PluginServiceState[];
  clear(): void;
}

export function createServices({ audit, onChange }: ServicesOptions): Services {
  const skipped = createSkipped(audit, 'services');
  const serviceStates = new Map<string, PluginServiceState>();
  const keyOf = (pluginId: string, serviceId: string) => `${pluginId}:${serviceId}`;

  function setServiceState(
    pluginId: string,
    { id, label }: PluginServiceContribution,
    news: Pick<PluginServiceState, 'state' | 'restarts' | 'message'>,
  ): void {
    // Built anew each time, so the message of an earlier failure is gone once the service starts
    // again.
    const state: PluginServiceState = {
      pluginId,
      serviceId: id,
      label: typeof label === 'string' && label ? label : id,
      ...news,
      updatedAt: Date.now(),
    };
    serviceStates.set(keyOf(pluginId, id), state);
    onChange(state);
  }

  async function startOne(run: LoadedPlugin, service: PluginServiceContribution, restarts: number) {
    const entry = { pluginId: run.id, api: 'plugin.service.start', serviceId: service.id };
    setServiceState(run.id, service, { state: 'starting', restarts });
    try {
      await run.ask('service.start', { id: service.id });
      // The run may have ended during the wait; "running" would then overwrite what was reported
      // at its end.
      if (run.state !== 'running') return;
      setServiceState(run.id, service, { state: 'running', restarts });
      audit({ ...entry, ok: true });
    } catch (error) {
      // A run that has ended has told of its services already.
      if (run.state !== 'running') return;
      const message = messageOf(error);
      setServiceState(run.id, service, { state: 'failed', restarts, message });
      const errorCode = stableCode(error) ?? 'SERVICE_START_FAILED';
      audit({ ...entry, ok: false, errorCode, message });
    }
  }

  return {
    async startServices(run, restarts) {
      const declared = run.manifest.contributes?.services ?? [];
      if (declared.length === 0) return;
      // Without the permission no state is set, so the services don't show up as failed; only the
      // skip is recorded.
      if (!run.permissions.has('background.service')) {
        return skipped(run, 'PERMISSION_DENIED', { count: declared.length });
      }
      // With a limit of 4 and 6 declared, 2 are reported as skipped and the first 4 still start.
      const excess = declared.length - MAX_SERVICES_PER_PLUGIN;
      if (excess > 0) skipped(run, 'LIMIT_EXCEEDED', { count: excess });
      for (const service of declaredServices(run.manifest)) {
        if (run.state !== 'running') return;
        await startOne(run, service, restarts);
      }
    },

    async stopServices(run) {
      for (const { id } of declaredServices(run.manifest)) {
        const key = keyOf(run.id, id);
        const state = serviceStates.get(key);
        // No entry means it was never started or is stopped already, so nothing is told twice.
        if (!state) continue;
        // A failed service is not asked to stop. A rejected request is swallowed so that the
        // remaining services still get their turn.
        if (state.state !== 'failed') await run.ask('service.stop', { id }).catch(() => {});
        serviceStates.delete(key);
        onChange({ ...state, state: 'stopped', updatedAt: Date.now() });
        audit({ pluginId: run.id, api: 'plugin.service.stop', ok: true, serviceId: id });
      }
    },

    fail(manifest, restarts, message) {
      for (const service of declaredServices(manifest)) {
        setServiceState(manifest.id, service, { state: 'failed', restarts, message });
      }
    },

    getServiceStates: () =>
      [...serviceStates.values()].sort(
        (one, other) =>
          one.pluginId.localeCompare(other.pluginId) ||
          one.serviceId.localeCompare(other.serviceId),
      ),
    // Empties the map without telling `onChange`.
    clear: () => serviceStates.clear(),
  };
}
