/*
 * Answers two requests of the renderer: running an extension's command in a session, which the
 * sidecar does, and passing the user's answer to an open question on to the bridge.
 */
import type { Backends, IpcRegistrar } from '#main/core';
import { CodedError } from '#shared/errors';
import { trimmed } from '#shared/values';
import type { AgentExtensionBridge } from './bridge.ts';

export interface ExtensionRequestOptions {
  registrar: Pick<IpcRegistrar, 'handle'>;
  backends: Pick<Backends, 'sidecar'>;
  agentExtensions: Pick<AgentExtensionBridge, 'respond'>;
}

export function registerAgentExtensionIpc(options: ExtensionRequestOptions): void {
  const { registrar, backends, agentExtensions } = options;
  const { handle } = registrar;

  handle('extensionsCommandRun', async (request) => {
    const sessionId = trimmed(request?.sessionId);
    // Drops one leading slash, so "/ship" and "ship" are the same command; a lone "/" leaves
    // nothing and is refused.
    const name = trimmed(request?.name)?.replace(/^\//, '');
    if (!sessionId || !name) {
      throw new CodedError('INVALID_ARGUMENT', 'session and command name required');
    }
    const args = typeof request.args === 'string' ? request.args : '';
    const params = { sessionId, name, args };
    const { handled } = await backends.sidecar().call('extensions.command.run', params);
    if (handled) return { ok: true };
    throw new CodedError('NOT_FOUND', `command "/${name}" is not registered in this session`);
  });

  // A question that is already over gives `ok: false` instead of an error.
  handle('extensionsUiRespond', ({ promptId, value }) => ({
    ok: agentExtensions.respond(promptId, value),
  }));
}
