import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { runBootProbe, runSupervisionProbe, walkTerminalRoad } from '../../probes/index.ts';
import type { DesktopApplication } from './application.ts';
import type { BootReport } from './start-up.ts';

const PROBE_DELAY_MS = 800;

/** A run that needs nobody: it does its work once the application is up, and quits. */
type Automation = (application: DesktopApplication, report: BootReport) => Promise<void>;

const print = (line: string) => console.log(line);

const probeBoot: Automation = async (_application, report) => {
  await wait(PROBE_DELAY_MS);
  runBootProbe({ report, print });
};

const probeSupervision: Automation = ({ getHost, logger }) =>
  runSupervisionProbe({
    getHost,
    print,
    log: (message) => logger.app('runtime', 'info', message),
  });

const terminalRoad: Automation = async (application) => {
  const { state, dataDir, invokeInternal, events } = application;
  if (!state.mainWindow) return;
  await walkTerminalRoad({
    folder: join(dataDir, 'terminal'),
    page: state.mainWindow.page,
    createSession: (request) => invokeInternal('sessionCreate', request),
    prompt: (request) => invokeInternal('agentPrompt', request),
    resolvePermission: (request) => invokeInternal('toolResolvePermission', request),
    show: (selectSessionId, projectPath) =>
      events.sessions.emit({ reason: 'terminal', selectSessionId, projectPath }),
    onAgentEvent: (listener) => events.agent.event(({ envelope }) => listener(envelope)),
    print,
  });
};

/** What the environment asks for; nothing for an application that a person uses. */
export function automationOf(env: NodeJS.ProcessEnv): Automation | undefined {
  if (env.WEXA_DESKTOP_BOOT_PROBE === '1') return probeBoot;
  if (env.WEXA_DESKTOP_SUPERVISION_PROBE === '1') return probeSupervision;
  return env.TESSARY_TERMINAL_ROAD === '1' ? terminalRoad : undefined;
}
