import type { Page } from '#platform';
import { CodedError } from '#shared/errors';
import { hostApiFacts, isHostApiName, type PluginPermission } from '#shared/plugins';
import { untilAborted } from '#shared/waiting';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import type { Audit } from './audit.ts';
import type { Handlers, HostCall, PluginToolInvocation } from './handler.ts';
import type { PluginToolInvocations } from './invocations.ts';

/** A call as it came: nothing of it was checked. */
export interface CallToPass {
  api: string;
  args: unknown[];
  /** Of the tool for which the plugin's code says that it calls. */
  invocationId?: unknown;
  page?: Page;
}

export interface GateOptions {
  api: Handlers;
  invocations: Pick<PluginToolInvocations, 'find'>;
  audit: Audit;
}

/** The one way from a plugin into the application. */
export type Gate = (run: LoadedPlugin, call: CallToPass) => unknown;

/** Writes refusals to the log, and makes what handlers learn of a call. */
export function createHostCalls(audit: Audit) {
  function refuse(run: LoadedPlugin, subject: string, errorCode: string, message: string): never {
    audit({ pluginId: run.id, api: subject, ok: false, errorCode });
    throw new CodedError(errorCode, message);
  }

  function assertPermission(run: LoadedPlugin, permission: PluginPermission): void {
    if (run.permissions.has(permission)) return;
    refuse(run, permission, 'PERMISSION_DENIED', `missing permission: ${permission}`);
  }

  return {
    refuse,
    assertPermission,
    callOf: (
      run: LoadedPlugin,
      name: string,
      { tool, page }: Pick<HostCall, 'tool' | 'page'>,
    ): HostCall => ({
      run,
      signal: tool?.signal ?? run.ended,
      tool,
      page,
      assertPermission: (permission) => assertPermission(run, permission),
      audit: (entry) => audit({ pluginId: run.id, api: name, ...entry }),
    }),
  };
}

/**
 * Decides by the name alone: whether it exists, whether the tool that it is called for still runs,
 * and whether the plugin has the permission. Arguments are looked at behind it.
 */
export function createGate({ api, invocations, audit }: GateOptions): Gate {
  const { refuse, assertPermission, callOf } = createHostCalls(audit);

  return (run, { api: name, args, invocationId, page }) => {
    if (run.state === 'gone') {
      throw new CodedError('PLUGIN_UNLOADED', 'Plugin host process is no longer active');
    }
    const tool: PluginToolInvocation | undefined =
      invocationId === undefined ? undefined : invocations.find(run, invocationId);
    if (!isHostApiName(name)) {
      return refuse(run, name, 'UNSUPPORTED', `host api not available: ${name}`);
    }
    const { permission } = hostApiFacts(name);
    if (permission) assertPermission(run, permission);

    const call = callOf(run, name, { tool, page });
    const result = api[name](call, ...args);
    return result instanceof Promise ? untilAborted(result, call.signal) : result;
  };
}
