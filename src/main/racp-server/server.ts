import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { WebSocketServer } from 'ws';
import { headerOf, isLocalRequest, type SendToRenderer } from '#main/core';
import { EventStream } from '#main/turn-queue';
import { acceptSealed } from '#node/sealed-lines';
import type { AgentEventEnvelope, AgentEventType } from '#shared/chat';
import { RACP_WS_PATH, RACP_WS_SUBPROTOCOL } from '#shared/racp';
import { type Admission, type ConnectionOptions, serveConnection } from './connection.ts';
import type { PairedDevices } from './devices.ts';
import {
  createMethods,
  createPlanTeller,
  createSessionDescriber,
  type MethodOptions,
} from './methods.ts';
import { createSessionNews, publishAgentEvent } from './news.ts';

/** A prompt is a text, and nobody types more. */
const MAX_MESSAGE_BYTES = 16 * 1024 * 1024;
/** Less is not worth the time that it takes to compress. */
const COMPRESSED_FROM_BYTES = 4096;

export interface RacpServerOptions extends Omit<MethodOptions, 'sessions'> {
  /** When 0, the one of the last run, or else any free one. */
  port: number;
  devices: PairedDevices;
  host: Omit<ConnectionOptions['host'], 'id'>;
}

/** The other end of a desktop that works with this machine's sessions. */
export interface RacpServer {
  port: number;
  /** Takes what a page would be told. */
  push: SendToRenderer;
  dispose(): Promise<void>;
}

const REASONS = {
  401: 'Unauthorized',
  403: 'Forbidden',
  404: 'Not Found',
  426: 'Upgrade Required',
};

function refuse(socket: Duplex, status: keyof typeof REASONS): void {
  socket.on('error', () => {});
  socket.end(
    `HTTP/1.1 ${status} ${REASONS[status]}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`,
  );
}

/** After these, a session stands otherwise in the list. */
const CHANGES: readonly AgentEventType[] = ['agent_start', 'agent_end', 'error', 'planning_state'];

/** Serves paired desktops on this machine's own address. Refuses all others before any message. */
export async function createRacpServer(options: RacpServerOptions): Promise<RacpServer> {
  const { agentHost, invoke, devices, log } = options;
  const hostEvents = new EventStream(devices.hostId + Date.now().toString(36));
  const sessions = createSessionNews({
    events: hostEvents,
    read: async () =>
      (await invoke('sessionList')).sessions.filter(({ source }) => source === 'desktop'),
    describe: createSessionDescriber(options),
  });
  const methods = createMethods({ ...options, sessions });
  const tellPlans = createPlanTeller(options);

  function admit(request: IncomingMessage): Admission | keyof typeof REASONS {
    if (!isLocalRequest(request)) return 403;
    if (request.url?.split('?')[0] !== RACP_WS_PATH) return 404;
    const token = /^Bearer (.+)$/.exec(headerOf(request, 'authorization') ?? '')?.[1];
    if (!token) return 401;
    const principal = devices.find(token);
    if (principal) return { principal };
    return devices.isPairingToken(token) ? { pair: (label) => devices.pair(token, label) } : 401;
  }

  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    handleProtocols: (offered) => offered.has(RACP_WS_SUBPROTOCOL) && RACP_WS_SUBPROTOCOL,
    perMessageDeflate: {
      threshold: COMPRESSED_FROM_BYTES,
      zlibDeflateOptions: { level: 4 },
      // Otherwise each message builds on the one before, and all are compressed, however short.
      serverNoContextTakeover: true,
      clientNoContextTakeover: true,
    },
  });
  const server = createServer((_request, response) => {
    response.writeHead(426, { connection: 'close' }).end();
  });
  server.on('upgrade', (request, socket, head) => {
    const admission = admit(request);
    if (typeof admission === 'number') return refuse(socket, admission);
    const offered = headerOf(request, 'sec-websocket-protocol')?.split(/\s*,\s*/) ?? [];
    if (!offered.includes(RACP_WS_SUBPROTOCOL)) return refuse(socket, 426);
    sockets.handleUpgrade(request, socket, head, (webSocket) =>
      serveConnection({
        socket: webSocket,
        admission,
        methods,
        agentHost,
        hostEvents,
        host: { id: devices.hostId, ...options.host },
        log,
      }),
    );
  });
  const entrance = acceptSealed(server, devices.digests);
  const listen = (port: number) =>
    new Promise<void>((resolve, reject) => {
      entrance.once('error', reject);
      entrance.listen(port, '127.0.0.1', () => {
        entrance.off('error', reject);
        resolve();
      });
    });
  await listen(options.port || devices.port).catch((error) => {
    if (options.port) throw error;
    return listen(0);
  });
  const { port } = entrance.address() as AddressInfo;
  await devices.notePort(port);

  return {
    port,

    push(key, payload) {
      // An answered plan changes its session, too.
      if (key === 'sessionsChanged' || key === 'plansChanged') sessions.changed();
      if (key !== 'agentMessage') return;
      const envelope = payload as AgentEventEnvelope;
      const { event, sessionId } = envelope;
      if (event.type === 'planning_state' && event.state === 'awaiting_approval') {
        // The file that holds the plan can't be read from another machine.
        tellPlans(sessionId).catch(() => publishAgentEvent(agentHost, envelope));
      } else publishAgentEvent(agentHost, envelope);
      if (!envelope.parentToolCallId && CHANGES.includes(event.type)) sessions.changed();
    },

    async dispose() {
      for (const client of sockets.clients) client.close(1001, 'the host ends');
      entrance.close();
      server.closeAllConnections();
    },
  };
}
