import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { chmod, readFile, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import process from 'node:process';
import { inTime } from '#main/core';
import type { Logger } from '#main/log';
import { replaceFile } from '#node/files';
import { messageOf } from '#shared/errors';
import type { DesktopControl } from '../control.ts';
import { CONTROL_OPERATION_SPECS } from '../operations.ts';
import { createEndpoint } from './endpoint.ts';
import { createProtocol, MCP_SERVER_NAME } from './protocol.ts';
import { createControlTools } from './tools.ts';

const DEFAULT_HOST = '127.0.0.1';
const DEFAULT_PORT = 37_123;

/** How long a client may keep the server from closing. */
const SHUTDOWN_CLOSE_MS = 1000;

/** Only the user themselves may read these. */
const PRIVATE = 0o600;

/** The connection's address and token, as "mcp-control.json" has them for clients. */
export interface McpControlConnectionInfo {
  active: boolean;
  serverName: string;
  protocol: 'streamable-http';
  url: string;
  token: string;
  pid: number;
  startedAt: string;
}

export interface McpControlServer {
  readonly connectionInfo: McpControlConnectionInfo;
  /** Closes all connections. What clients have asked for runs to its end. */
  dispose(): Promise<void>;
}

export interface McpControlServerOptions {
  dataDir: string;
  desktopControl: DesktopControl;
  /** The application's. */
  version: string;
  /** 0 for any that is free. */
  port?: number;
  logger: Pick<Logger, 'app'>;
}

async function writePrivate(path: string, text: string): Promise<void> {
  // A file that is there keeps its mode when it is replaced.
  await chmod(path, PRIVATE).catch(() => {});
  await replaceFile(path, text, PRIVATE);
}

const infoFile = (dataDir: string) => join(dataDir, 'mcp-control.json');
const tokenFile = (dataDir: string) => join(dataDir, 'mcp-control.token');

/** The same token in every run, so that clients need no new one. */
async function loadToken(dataDir: string): Promise<string> {
  const path = tokenFile(dataDir);
  const stored = (await readFile(path, 'utf8').catch(() => '')).trim();
  if (/^[\da-f]{64}$/i.test(stored)) {
    await chmod(path, PRIVATE).catch(() => {});
    return stored;
  }
  const token = randomBytes(32).toString('hex');
  await writePrivate(path, `${token}\n`);
  return token;
}

/**
 * Takes back what a run has told that did not come to its end, before clients send their token to
 * whoever has its port now. Answers whether there was something to take back.
 */
export async function retireMcpControlServer(dataDir: string): Promise<boolean> {
  const path = infoFile(dataDir);
  const text = await readFile(path, 'utf8').catch(() => '');
  if (!/"active": *true/.test(text)) return false;
  await writePrivate(path, text.replace(/("active": *)true/, '$1false'));
  return true;
}

/**
 * Lets agents on this machine drive the application, as far as they can read the data folder: there,
 * "mcp-control.json" says where the server listens, and with which token.
 */
export async function startMcpControlServer(
  options: McpControlServerOptions,
): Promise<McpControlServer> {
  const { dataDir, desktopControl, version, port: requestedPort = DEFAULT_PORT, logger } = options;
  const wasLeft = await retireMcpControlServer(dataDir);
  if (!Number.isInteger(requestedPort) || requestedPort < 0 || requestedPort > 65_535) {
    throw new Error('invalid MCP control port');
  }
  const token = await loadToken(dataDir);
  const answer = createProtocol({ tools: createControlTools(desktopControl), version });
  const server = createServer({ requireHostHeader: false }, createEndpoint({ token, answer }));
  server.listen(requestedPort, DEFAULT_HOST);
  await once(server, 'listening').catch(async (error) => {
    // Clients may have sent the token there since the last run: it opens nothing any more.
    if (wasLeft && error.code === 'EADDRINUSE') await rm(tokenFile(dataDir), { force: true });
    throw error;
  });

  const { port } = server.address() as AddressInfo;
  const connectionInfo: McpControlConnectionInfo = {
    active: true,
    serverName: MCP_SERVER_NAME,
    protocol: 'streamable-http',
    url: `http://${DEFAULT_HOST}:${port}/mcp`,
    token,
    pid: process.pid,
    startedAt: new Date().toISOString(),
  };
  const write = (active: boolean) =>
    writePrivate(infoFile(dataDir), `${JSON.stringify({ ...connectionInfo, active }, null, 2)}\n`);
  async function close(): Promise<void> {
    const closed = once(server, 'close');
    server.close();
    server.closeAllConnections();
    await inTime(closed, SHUTDOWN_CLOSE_MS);
  }

  await write(true).catch(async (error) => {
    await close();
    throw error;
  });
  server.on('error', (error) => {
    const data = messageOf(error);
    logger.app('runtime', 'warn', 'MCP control server took no connection', { data });
  });
  const data = { url: connectionInfo.url, port, operationCount: CONTROL_OPERATION_SPECS.length };
  logger.app('runtime', 'info', 'MCP control server listening', { data });
  return {
    connectionInfo,
    async dispose() {
      await close();
      await write(false);
    },
  };
}
