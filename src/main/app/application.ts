import { join } from 'node:path';
import process from 'node:process';
import { AgentSidecar, HostProcess } from '#main/children';
import {
  createMainProcessState,
  createRegistrar,
  createSendToRenderer,
  resolveDataDir,
} from '#main/core';
import { ignoreBrokenStdio, installMainProcessErrorHandlers, Logger } from '#main/log';
import type { Shell } from '#platform';
import { APP_NAME, LOCALE_ARGUMENT } from '#shared/app';
import { developmentService, provideDevelopmentService } from './development-service.ts';
import { createPlainRoad } from './plain-road.ts';

export interface ApplicationOptions {
  shell: Shell;
  /** The folder of the bundled programs. */
  programs: string;
  env: NodeJS.ProcessEnv;
}

export async function startApplication({ shell, programs, env }: ApplicationOptions) {
  ignoreBrokenStdio();
  installMainProcessErrorHandlers();
  const { application } = shell;
  application.setName(APP_NAME);

  const dataDir = resolveDataDir({
    override: env.WEXA_DESKTOP_DATA_DIR,
    development: true,
    home: application.folder('home'),
  });
  application.setFolder('userData', join(dataDir, 'shell'));

  const logger = new Logger({ dataDir, minLevel: 'debug', mirrorConsole: false });
  const state = createMainProcessState(shell.theme.isDark);
  const sendToRenderer = createSendToRenderer({ state, observers: [] });

  let host: HostProcess | null = null;
  let sidecar: AgentSidecar | null = null;

  const road = createPlainRoad({
    dataDir,
    getHost: () => host,
    getSidecar: () => sidecar,
    emit: (envelope) => sendToRenderer('agentMessage', envelope),
  });
  const { registrar } = createRegistrar({
    requests: shell.requests,
    getMainWindow: () => state.mainWindow,
    getLauncherWindow: () => null,
    getRouter: () => null,
    observe: () => {},
  });
  road.register(registrar);

  async function startBackEnds() {
    const client = new HostProcess({
      binaryPath: join(programs, 'companions/host-core.mjs'),
      dataDir,
      onStderr: (text) => logger.child('host', text),
    });
    await client.handshake();
    host = client;
    client.onNotification((method, params) => {
      if (method !== 'permissions.request') return;
      sendToRenderer('agentMessage', {
        sessionId: params.sessionId,
        ts: Date.now(),
        event: { type: 'tool_permission_request', request: params },
      });
    });
    const service = developmentService(env);
    if (service) await provideDevelopmentService(client, service);

    const agent = new AgentSidecar({
      launch: { command: process.execPath, args: [join(programs, 'companions/agent-sidecar.mjs')] },
      onStderr: (text) => logger.child('agent', text),
    });
    agent.setHost(client);
    agent.onNotification((method, params) => {
      if (method === 'agent.event') road.observe(params).catch(console.error);
    });
    await agent.call('sidecar.configure', { dataDir, networkProxy: { mode: 'system' } });
    sidecar = agent;
  }

  function openWindow() {
    const window = shell.windows.create({
      title: APP_NAME,
      size: { width: 1200, height: 800 },
      minimumSize: { width: 1040, height: 700 },
      backgroundColor: '#faf8f2',
      page: {
        bridge: { path: join(programs, 'bridge/main-window.js') },
        arguments: [`${LOCALE_ARGUMENT}${application.locale}`],
      },
    });
    state.mainWindow = window;
    return window.page.loadFile(join(programs, 'renderer/index.html'));
  }

  application.onAllWindowsClosed(() => application.quit());
  application.onQuitRequested(() => {
    host?.dispose();
    sidecar?.dispose();
  });

  await application.whenReady();
  await Promise.all([startBackEnds(), openWindow()]);
}
