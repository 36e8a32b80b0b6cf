/*
 * Starts the MCP control server if the environment holds exactly "1" for it, and otherwise retires
 * it for the data folder. Nobody waits for the start, so a failure is only logged.
 */
import { retireMcpControlServer, startMcpControlServer } from '#main/control';
import { APP_VERSION } from '#shared/app';
import { messageOf } from '#shared/errors';
import type { Foundation } from './foundation.ts';
import type { Parts } from './parts.ts';

/** Lets outside agents in, where the user's environment asks for it. Without a server, all else runs. */
export function openControlServer(
  { env, dataDir, logger }: Foundation,
  { desktopControl, ends }: Pick<Parts, 'desktopControl' | 'ends'>,
): void {
  if (env.WEXA_DESKTOP_MCP_CONTROL !== '1') {
    retireMcpControlServer(dataDir).catch(() => {});
    return;
  }
  const port = env.WEXA_DESKTOP_MCP_PORT ? Number(env.WEXA_DESKTOP_MCP_PORT) : undefined;
  const starting = startMcpControlServer({
    dataDir,
    desktopControl,
    version: APP_VERSION,
    port,
    logger,
  });
  starting.catch((error) => {
    const data = messageOf(error);
    logger.app('runtime', 'error', 'MCP control server failed to start', { data });
  });
  // Waits for a start that is still under way, so a server that comes up late is disposed too. A
  // failed start leaves nothing to dispose.
  ends.add('withdrawing from the desktop', () =>
    starting.then(
      (server) => server.dispose(),
      () => {},
    ),
  );
}
