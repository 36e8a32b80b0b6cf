import type { AppearanceState, Backends, Ends, MainEvents, SendToRenderer } from '#main/core';
import type { Logger } from '#main/log';
import {
  createMcpSignIn,
  createUserMcpRuntime,
  type McpSignIn,
  readServiceKey,
  renderSignInPage,
  type UserMcpRuntime,
} from '#main/mcp';
import type { Network } from '#main/network';
import { resolveLocale } from '#shared/locales';

export interface McpOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  state: Pick<AppearanceState, 'updaterLocale'>;
  network: Pick<Network, 'allowInsecureUserEndpointsEnabled'>;
  safeOpenExternal(address: unknown): Promise<void>;
  sendToRenderer: SendToRenderer;
  events: Pick<MainEvents, 'plugins'>;
  ends: Ends;
}

/** The user's MCP servers, and the sign-in to those that want one: each works with the other. */
export function composeMcp(options: McpOptions): { userMcp: UserMcpRuntime; mcpSignIn: McpSignIn } {
  const { backends, logger, state, network, sendToRenderer, events, ends } = options;
  const userMcp = createUserMcpRuntime({
    logger,
    readToken: (server) => mcpSignIn.readToken(server),
    readServiceKey: () => readServiceKey(backends),
    onLateFailure: (pluginId) => events.plugins.emit({ reason: 'mcp', pluginId }),
  });
  const mcpSignIn = createMcpSignIn({
    backends,
    logger,
    allowInsecureUserEndpointsEnabled: network.allowInsecureUserEndpointsEnabled,
    openExternal: options.safeOpenExternal,
    renderPage: (isSignedIn, message) =>
      renderSignInPage(resolveLocale(state.updaterLocale), isSignedIn, message),
    emit: (event) => sendToRenderer('mcpOauth', event),
    async onSignedIn(server) {
      const status = await userMcp.test(server);
      events.plugins.emit({ reason: 'mcp', pluginId: server.id });
      return status;
    },
  });
  ends.add('withdrawing from the desktop', () => mcpSignIn.dispose());
  ends.add('ending the back ends', () => userMcp.disposeAll());
  return { userMcp, mcpSignIn };
}
