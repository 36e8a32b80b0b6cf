import { homedir, hostname } from 'node:os';
import process from 'node:process';
import { gatherWords, type SendToRenderer } from '#main/core';
import { hasServiceKey, provideServiceKey } from '#main/providers';
import { createRacpServer, openPairedDevices, type RacpServer } from '#main/racp-server';
import { APP_VERSION } from '#shared/app';
import { CodedError, messageOf } from '#shared/errors';
import type { Foundation } from '../foundation.ts';
import { buildParts, type Parts, type WithoutWindow } from '../parts.ts';
import { registerIpcHandlers } from '../requests.ts';
import { registerShutdownHandlers } from '../shutdown.ts';
import { startBackends } from '../start-up.ts';
import { type Answer, doErrands, type Errand } from './errands.ts';

/** Quitting must take less than the ten seconds after which the next program starts. */
const QUIT_MS = 9000;

/** The desktop has words of its own for a missing key, and shows this below them, to be copied. */
const ENTER_KEY = 'node ~/.wexa-desktop/wexa-host/current/wexa-host.js --key';

/** A key is enough, whoever has entered it. It can be replaced, but nobody takes it away. */
const account: WithoutWindow['account'] = ({ host }) => {
  let hasKey = false;
  return {
    async assertChatAccount() {
      hasKey ||= await hasServiceKey(host());
      if (!hasKey) throw new CodedError('REMOTE_KEY_MISSING', ENTER_KEY);
      return () => {};
    },
    prepare() {},
  };
};

export interface RemoteHost {
  run(errand: Errand): Promise<Answer>;
  /** Ends all in order. */
  quit(): void;
}

/** A desktop can't make the first session, so there always is one. */
async function ensureSession({ invokeInternal }: Pick<Parts, 'invokeInternal'>): Promise<void> {
  const { sessions } = await invokeInternal('sessionList');
  if (sessions.some(({ source }) => source === 'desktop')) return;
  await invokeInternal('sessionCreate', { projectPath: homedir() });
}

/** The provider of this machine that has the model, for whoever knows only the model's name. */
async function findProvider({ backends }: Pick<Parts, 'backends'>, modelId: string) {
  const { providers } = await backends.host().call('providers.list');
  const provider = providers.find(
    ({ enabled, models }) => enabled && models.some(({ id }) => id === modelId),
  );
  if (provider) return provider.id;
  throw new CodedError('MODEL_NOT_CONFIGURED', `that machine has no model "${modelId}"`);
}

/** Starts the back ends and the server. Fails when one of them can't start. */
export async function openRemoteHost(
  foundation: Foundation,
  { port }: { port: number },
): Promise<RemoteHost> {
  const { shell, env, dataDir, logger } = foundation;
  let server: RacpServer | undefined;
  const push: SendToRenderer = (key, payload) => server?.push(key, payload);
  const parts = buildParts(foundation, { sendToRenderer: gatherWords(push), account });
  const { state, backends, ends, turns, invokeInternal } = parts;

  const endInOrder = registerShutdownHandlers({
    application: shell.application,
    state,
    hasSingleInstanceLock: true,
    env,
    logger,
    confirmQuitDialog: async () => true,
    showQuestions() {},
    restoreMainWindow() {},
    ends,
  });
  const quit = () => {
    setTimeout(() => process.exit(1), QUIT_MS).unref();
    endInOrder();
  };
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.on(signal, quit);
  // The end of the login that has started it is not its own.
  process.on('SIGHUP', () => {});
  ends.add('withdrawing from the desktop', () => server?.dispose());

  registerIpcHandlers(foundation, parts);
  const { bootBackends } = turns.runtime;
  const error = await startBackends({ state, logger, bootBackends });
  if (error !== undefined) throw error;
  await ensureSession(parts);

  const devices = await openPairedDevices(dataDir);
  server = await createRacpServer({
    port,
    devices,
    host: { name: hostname(), version: APP_VERSION },
    agentHost: turns.agentHostBridge.agentHost,
    invoke: invokeInternal,
    catchUp: turns.pageCatchUp,
    coordination: turns.coordination,
    assertCanPrompt: parts.account.assertChatAccount,
    findProvider: (modelId) => findProvider(parts, modelId),
    ensureSession: () => ensureSession(parts),
    log: (message, data) => logger.app('runtime', 'warn', message, { data }),
  });
  const ready = {
    hostId: devices.hostId,
    host: hostname(),
    port: server.port,
    version: APP_VERSION,
  };

  async function run({ key, pairingLifetimeMs }: Errand): Promise<Answer> {
    if (key !== undefined) {
      await provideServiceKey(backends.host(), key).catch((error) => {
        logger.app('provider', 'warn', 'an API key was refused', { data: messageOf(error) });
        throw error;
      });
    }
    return {
      ready,
      ...(key !== undefined && { isKeyStored: true }),
      ...(pairingLifetimeMs && { pairing: devices.offerPairing(pairingLifetimeMs) }),
    };
  }
  doErrands(foundation, () => state.quitting, run);
  return { run, quit };
}
