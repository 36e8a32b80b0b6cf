import { join } from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import type { ApplicationLifecycleState } from '#main/core';
import type { WindowCapture } from '#main/shell';
import {
  runBootProbe,
  runCaptureProbe,
  runPlanUiProbe,
  runSupervisionProbe,
  walkTerminalRoad,
} from '../../probes/index.ts';
import type { DesktopApplication } from './application.ts';
import type { BootReport } from './start-up.ts';

const PROBE_DELAY_MS = 800;
/** How long the page may take to do as it is told. */
const PAGE_TIMEOUT_MS = 3000;

/** A run that needs nobody: it does its work once the application is up, and quits. */
type Automation = (application: DesktopApplication, report: BootReport) => Promise<void>;

const print = (line: string) => console.log(line);

const probeBoot: Automation = async (_application, report) => {
  await wait(PROBE_DELAY_MS);
  runBootProbe({ report, print });
};

const probeSupervision: Automation = ({ children, logger }) =>
  runSupervisionProbe({
    getHost: () => children.host,
    print,
    log: (message) => logger.app('runtime', 'info', message),
  });

/** Does nothing after a start that has failed: there is nobody to keep the plan. */
const probePlanApproval: Automation = async (application, { hostStatus }) => {
  const { state, dataDir, children, invokeInternal, events } = application;
  if (!hostStatus.ok || !state.mainWindow || !children.host) return;
  await runPlanUiProbe({
    folder: join(dataDir, 'plan-ui'),
    page: state.mainWindow.page,
    host: children.host,
    createSession: (request) => invokeInternal('sessionCreate', request),
    show: (selectSessionId, projectPath) =>
      events.sessions.emit({ reason: 'probe', selectSessionId, projectPath }),
    print,
  });
};

const terminalRoad: Automation = async (application) => {
  const { state, dataDir, invokeInternal, events, workspace } = application;
  if (!state.mainWindow) return;
  const project = workspace.currentWorkspacePath();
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
  // The sample is no project to come back to.
  events.sessions.emit({ reason: 'terminal', projectPath: project });
  const deadline = Date.now() + PAGE_TIMEOUT_MS;
  while (workspace.currentWorkspacePath() !== project && Date.now() < deadline) await wait(50);
};

/** Pictures of the window in several sizes; nothing where nobody wants them. */
export function captureOf(
  env: NodeJS.ProcessEnv,
  {
    dataDir,
    state,
    quit,
  }: { dataDir: string; state: Pick<ApplicationLifecycleState, 'applicationBooted'>; quit(): void },
): WindowCapture | undefined {
  if (env.WEXA_DESKTOP_CAPTURE !== '1') return undefined;
  return async (run) => {
    try {
      while (!state.applicationBooted) await wait(50);
      await runCaptureProbe({ ...run, folder: join(dataDir, 'capture'), print });
    } catch (error) {
      console.error(error);
      process.exitCode = 1;
    }
    quit();
  };
}

/** The automation that the environment asks for; nothing when a person uses the application. */
export function automationOf(env: NodeJS.ProcessEnv): Automation | undefined {
  if (env.WEXA_DESKTOP_BOOT_PROBE === '1') return probeBoot;
  if (env.WEXA_DESKTOP_SUPERVISION_PROBE === '1') return probeSupervision;
  if (env.WEXA_DESKTOP_PLAN_UI_PROBE === '1') return probePlanApproval;
  return env.TESSARY_TERMINAL_ROAD === '1' ? terminalRoad : undefined;
}
