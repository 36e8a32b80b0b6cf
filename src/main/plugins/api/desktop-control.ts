/*
 * Lets plugins list the desktop operations and invoke them. An invocation is checked for its
 * shape, copied through JSON, checked for inherited permissions and rated for risk; a dangerous
 * one also needs confirm=true and the user's yes before it reaches the control. The steps after
 * the copy use the copy alone, so what is judged, shown and run is the same.
 */
import type { DesktopControl } from '#main/control';
import { stableCode } from '#shared/errors';
import { record, textOf, trimmed } from '#shared/values';
import { apiError, denied } from './api-error.ts';
import type { PluginConsent } from './consent.ts';
import type { Handlers, HostCall } from './handler.ts';

export interface DesktopControlHandlerOptions {
  desktopControl: DesktopControl;
  consent: Pick<PluginConsent, 'confirmDesktopControl'>;
}

/** A new session can be allowed what another one is only by that one's own tool. */
function assertOwnPermissions({ tool }: HostCall, [options]: unknown[]): void {
  // Null becomes undefined here and means no inheritance. Other values, even an empty string or a
  // number, go on to the comparison.
  const parent = record(options)?.inheritPermissionFromSessionId ?? undefined;
  if (parent === undefined) return;
  const current = trimmed(tool?.sessionId);
  // Without the first condition, a call outside a session and a parent that trims to undefined
  // would count as equal, and the check would pass.
  if (current !== undefined && trimmed(parent) === current) return;
  throw denied('permission inheritance must name the current parent session');
}

/**
 * The arguments as outside agents send them, too. Plugins could send things that are judged or shown
 * otherwise than an operation reads them, such as a list that also has members with names.
 */
function plain(args: unknown[]): unknown[] {
  try {
    // Throws on cycles and BigInts. Other values change silently: [undefined] becomes [null], and
    // an object with toJSON becomes what that returns.
    return JSON.parse(JSON.stringify(args));
  } catch {
    throw apiError('INVALID_PARAMS', 'desktop.invoke args must be JSON');
  }
}

export function createDesktopControlHandlers(
  options: DesktopControlHandlerOptions,
): Handlers<'desktop'> {
  const { desktopControl, consent } = options;

  return {
    'desktop.listOperations'({ audit }) {
      const { operations } = desktopControl;
      audit({ ok: true, count: operations.length });
      // Copies three fields by name, so whatever else an operation holds does not reach the
      // plugin.
      return operations.map(({ id, description, risk }) => ({ id, description, risk }));
    },

    async 'desktop.invoke'(call, request = {}) {
      const input = record(request);
      if (!input) throw apiError('INVALID_PARAMS', 'desktop.invoke input must be an object');
      const { args: given = [], confirm } = input;
      const operation = textOf(input.operation);
      if (!Array.isArray(given)) {
        throw apiError('INVALID_PARAMS', 'desktop.invoke args must be an array');
      }
      const args = plain(given);
      // Comes before the risk and the question, so neither confirm=true nor the user's yes can get
      // past it.
      if (operation === 'session/create') assertOwnPermissions(call, args);

      const { run, tool, signal, audit } = call;
      const risk = desktopControl.riskOf(operation, args);
      const facts = { operation, ...(risk && { risk }) };
      if (risk === 'dangerous') {
        // Only the boolean counts; the string 'true' is refused.
        if (confirm !== true) {
          throw apiError('CONFIRMATION_REQUIRED', `confirm=true is required for ${operation}`);
        }
        // An operation that is not in the list is still asked about, with an empty description.
        const known = desktopControl.operations.find(({ id }) => id === operation);
        const { description = '' } = known ?? {};
        if (!(await consent.confirmDesktopControl(call, { operation, description, args }))) {
          // Recorded here because the try below covers only the invocation itself.
          audit({ ...facts, ok: false, errorCode: 'PERMISSION_DENIED' });
          throw denied(`user declined ${operation}`);
        }
        // The user may have taken longer than the tool that asked.
        signal.throwIfAborted();
      }
      try {
        const answer = await desktopControl.invoke({
          operation,
          args,
          confirm: confirm === true,
          source: 'plugin',
          pluginContext: {
            pluginId: run.id,
            ...(tool && { invocationId: tool.id }),
            ...(tool?.sessionId && { sessionId: tool.sessionId }),
            ...(tool?.turnId && { turnId: tool.turnId }),
          },
          signal,
        });
        audit({ ...facts, ok: true });
        return answer;
      } catch (error) {
        // The fallback code is for the audit only; the plugin gets the error as it was thrown.
        audit({ ...facts, ok: false, errorCode: stableCode(error) ?? 'INTERNAL' });
        throw error;
      }
    },
  };
}
