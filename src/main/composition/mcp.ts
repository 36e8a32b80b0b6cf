/*
 * Joins the runtime for the user's MCP servers with the manager of their sign-ins. The runtime
 * asks the manager for access tokens, and the manager has the runtime test a server once its
 * sign-in succeeds. Both report changes as plugin events, and each is registered to end with the
 * application.
 */
import type {
  ApplicationAppearanceState,
  Backends,
  Ends,
  MainEvents,
  SendToRenderer,
} from '#main/core';
import type { Logger } from '#main/log';
import {
  createMcpOAuthManager,
  createUserMcpRuntime,
  type McpOAuthManager,
  marvaneCredential,
  renderSignInPage,
  type UserMcpRuntime,
} from '#main/mcp';
import type { Network } from '#main/network';
import { resolveLocale } from '#shared/locales';

export interface McpOptions {
  backends: Backends;
  logger: Pick<Logger, 'app'>;
  state: Pick<ApplicationAppearanceState, 'updaterLocale'>;
  network: Pick<Network, 'allowInsecureUserEndpointsEnabled'>;
  safeOpenExternal(address: unknown): Promise<void>;
  sendToRenderer: SendToRenderer;
  events: Pick<MainEvents, 'plugins'>;
  ends: Ends;
  countPluginTools(projectPath: string | null): number;
}

/** The user's MCP servers, and the sign-in to those that want one: each works with the other. */
export function composeMcp(options: McpOptions): {
  userMcp: UserMcpRuntime;
  mcpOAuth: McpOAuthManager;
} {
  const { backends, logger, state, network, sendToRenderer, events, ends } = options;
  const userMcp = createUserMcpRuntime({
    logger,
    readServers: async (projectPath) =>
      (await backends.host().call('mcp.active', { projectPath })).servers,
    // Refers to a constant that is declared further down. This works because it is read only when
    // a token is wanted; a call before that declaration has run would throw.
    getValidAccessToken: (server) => mcpOAuth.getValidAccessToken(server),
    marvaneCredential: () => marvaneCredential(backends.getHost),
    countPluginTools: options.countPluginTools,
    onLateChange: (pluginId) => events.plugins.emit({ reason: 'mcp', pluginId }),
  });
  const mcpOAuth = createMcpOAuthManager({
    backends,
    logger,
    allowInsecureUserEndpointsEnabled: network.allowInsecureUserEndpointsEnabled,
    openExternal: options.safeOpenExternal,
    // Reads the locale when the page is made, so a language chosen after the start is respected.
    renderHtml: (isSignedIn, message) =>
      renderSignInPage(resolveLocale(state.updaterLocale), isSignedIn, message),
    emit: (event) => sendToRenderer('mcpOauth', event),
    // The event follows the test, so listeners find its result already there. If the test rejects,
    // no event is sent.
    async onAuthorized(server) {
      const status = await userMcp.test(server);
      events.plugins.emit({ reason: 'mcp', pluginId: server.id });
      return status;
    },
  });
  ends.add('withdrawing from the desktop', () => mcpOAuth.disposeAll());
  ends.add('ending the back ends', () => userMcp.disposeAll());
  return { userMcp, mcpOAuth };
}
