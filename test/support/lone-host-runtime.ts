import { fileURLToPath } from 'node:url';
import type { ChildrenState, HostRuntimeOptions } from '#main/children';
import { createContributions } from '#main/contributions';
import { createMainEvents, createSessionProjects } from '#main/core';

const programPath = fileURLToPath(new URL('../../dist/main', import.meta.url));

/** What ties host-core to a desktop that has no sessions, no plugins and no window. */
export function loneHostRuntime(state: ChildrenState, dataDir = '/data'): HostRuntimeOptions {
  return {
    state,
    dataDir,
    folders: { resourcesPath: '/none', programPath },
    logger: { app: () => {}, child: () => {}, flushChild: () => {} },
    persistenceOutbox: { flush: async () => {} },
    sessionProjects: createSessionProjects({ getHost: () => null }),
    contributions: createContributions(),
    userMcp: { callTool: async () => 'done' },
    pluginActiveInProject: () => true,
    isTurnDispatchable: () => true,
    events: createMainEvents(),
    sendToRenderer: () => {},
    emitAgentEvent: () => {},
    findToolCall: () => undefined,
    togglePluginLauncher: async () => {},
    fileFetches: { start: async () => {}, stop: () => {} },
    runningTurns: () => [],
    onHandshake: () => {},
    superviseRestart: async () => {},
    isQuitting: () => false,
  };
}
