/*
 * Gives host-core a set of collaborators that mostly do nothing or answer with nothing, so that it
 * can run on its own. The contributions, events and session projects are real ones, made anew by
 * each call; two runtimes share only the `state` that the caller passes to both.
 */
import { fileURLToPath } from 'node:url';
import type { ChildrenState, HostRuntimeOptions } from '#main/children';
import { createContributions } from '#main/contributions';
import { createMainEvents, createSessionProjects } from '#main/core';

/**
 * Resolved from this module and not from the working directory, so a test may be started anywhere.
 */
const programPath = fileURLToPath(new URL('../../dist/main', import.meta.url));

/** The collaborators of host-core in a desktop without sessions, plugins and window. */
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
    // These two say yes to everything, so neither of them holds back a plugin or a turn.
    pluginActiveInProject: () => true,
    isTurnDispatchable: () => true,
    events: createMainEvents(),
    sendToRenderer: () => {},
    emitAgentEvent: () => {},
    findToolCall: () => undefined,
    explainArguments: ({ argsPreview }) => argsPreview,
    togglePluginLauncher: async () => {},
    fileFetches: { start: async () => {}, stop: () => {} },
    proxyFor: async () => undefined,
    runningTurns: () => [],
    onHandshake: () => {},
    superviseRestart: async () => {},
    isQuitting: () => false,
  };
}
