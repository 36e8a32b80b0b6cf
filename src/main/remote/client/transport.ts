import type { Duplex } from 'node:stream';
import { WebSocket } from 'ws';
import { connectSealed } from '#node/sealed-lines';
import { CodedError, messageOf } from '#shared/errors';
import { RACP_WS_SUBPROTOCOL } from '#shared/racp';

/** One open connection to a remote host. Each handler can be set once. */
export interface RacpTransport {
  send(frame: string): void;
  close(code?: number, reason?: string): void;
  onMessage(handler: (frame: string) => void): void;
  onClose(handler: (end: { code: number; reason: string }) => void): void;
  onError(handler: (error: Error) => void): void;
  /** How long ago the last piece came of a message that is not whole yet; nothing without one. */
  receivingFor(): number | undefined;
}

export interface WsTransportOptions {
  url: string;
  token: string;
  /**
   * Whether the program there is known to answer on sealed lines. One that is not may be older, and
   * gets the token in the clear when it doesn't.
   */
  mustSeal?: boolean;
  /** The program there has answered on a sealed line. */
  onSealed?(): void;
  connectTimeoutMs?: number;
}

const SIGN_OF_LIFE_MS = 20_000;
/**
 * A line that is given up stays so until the next start, and one that was cut without a word may
 * take two minutes to come back: that is how long ssh may wait before it sends again.
 */
const MAX_UNANSWERED = 6;

/** As much as one text can hold. */
const MAX_FRAME_BYTES = 512 * 1024 * 1024;

export function isLoopbackAddress(address: string | undefined): boolean {
  const plain = (address ?? '').replace(/^::ffff:/, '');
  return plain === '::1' || /^127\.\d+\.\d+\.\d+$/.test(plain);
}

const failed = (message: string, code = 'REMOTE_CONNECTION_FAILED') =>
  new CodedError(code, message);

/** Keeps tokens off the net: only this machine may be spoken to without encryption. */
function assertSafe(url: string): void {
  const { protocol, hostname } = new URL(url);
  if (protocol !== 'ws:' && protocol !== 'wss:') {
    throw failed('RACP endpoint must be ws:// or wss://');
  }
  if (protocol === 'ws:' && hostname !== 'localhost' && !isLoopbackAddress(hostname)) {
    throw failed('plain ws:// is accepted only on loopback');
  }
}

/** Ends a connection that does not answer any more. */
function watchOver(socket: WebSocket): void {
  let unanswered = 0;
  socket.on('pong', () => {
    unanswered = 0;
  });
  const timer = setInterval(() => {
    if (unanswered >= MAX_UNANSWERED) return socket.terminate();
    unanswered += 1;
    socket.ping();
  }, SIGN_OF_LIFE_MS).unref();
  socket.on('close', () => clearInterval(timer));
}

/** Call it before the socket opens. Answers how long ago a piece of an unfinished message came. */
function followPieces(socket: WebSocket): RacpTransport['receivingFor'] {
  let lastPiece: number | undefined;
  // This listener is the line's first, so a whole message is told after its last piece.
  socket.once('upgrade', ({ socket: line }) => {
    line.on('data', () => {
      lastPiece = performance.now();
    });
  });
  const end = () => {
    lastPiece = undefined;
  };
  // A sign of life is no part of an answer.
  socket.on('message', end).on('pong', end);
  return () => lastPiece && performance.now() - lastPiece;
}

function racpTransportOver(
  socket: WebSocket,
  receivingFor: RacpTransport['receivingFor'],
): RacpTransport {
  return {
    receivingFor,
    send: (frame) => socket.send(frame),
    close: (code = 1000, reason) => socket.close(code, reason),
    onMessage(handler) {
      socket.on('message', (data, isBinary) => {
        if (!isBinary) handler(data.toString());
      });
    },
    onClose(handler) {
      socket.on('close', (code, reason) => handler({ code, reason: reason.toString() }));
    },
    onError: (handler) => void socket.on('error', handler),
  };
}

/** Opens a web socket anew at every call. Fails before anything is sent for an unsafe address. */
export function wsClientTransport(options: WsTransportOptions) {
  const { url, token, mustSeal = false, onSealed, connectTimeoutMs = 10_000 } = options;

  async function open(createConnection?: () => Duplex): Promise<RacpTransport> {
    const socket = new WebSocket(url, RACP_WS_SUBPROTOCOL, {
      headers: { Authorization: `Bearer ${token}` },
      handshakeTimeout: connectTimeoutMs,
      // A transcript comes in one piece.
      maxPayload: MAX_FRAME_BYTES,
      ...(createConnection && { createConnection }),
    });
    const receivingFor = followPieces(socket);
    await new Promise<void>((resolve, reject) => {
      socket.once('open', resolve);
      // Stays for what a socket still reports that was torn down below.
      socket.on('error', (error) => reject(failed(error.message)));
      socket.once('unexpected-response', (_request, { statusCode }) => {
        const isRefused = statusCode === 401 || statusCode === 403;
        const code = isRefused ? 'REMOTE_AUTH_FAILED' : undefined;
        reject(failed(`upgrade refused: ${statusCode}`, code));
        socket.terminate();
      });
    });
    watchOver(socket);
    return racpTransportOver(socket, receivingFor);
  }

  /** Nothing when somebody is there who doesn't seal lines, and may do without. */
  async function openSealed(): Promise<RacpTransport | undefined> {
    const { hostname, port } = new URL(url);
    const to = { host: hostname.replace(/^\[|\]$/g, ''), port: Number(port) || 80 };
    let isSealed = false;
    try {
      return await open(() =>
        connectSealed(to, token).once('secureConnect', () => {
          isSealed = true;
          onSealed?.();
        }),
      );
    } catch (error) {
      const message = messageOf(error);
      if (isSealed || /ECONNREFUSED/.test(message)) throw error;
      if (!mustSeal) return undefined;
      throw /unknown psk identity/.test(message) ? failed(message, 'REMOTE_AUTH_FAILED') : error;
    }
  }

  return async (): Promise<RacpTransport> => {
    assertSafe(url);
    // The other way to keep a token off the net brings certificates of its own.
    const isPlain = new URL(url).protocol === 'ws:';
    return (isPlain && (await openSealed())) || open();
  };
}
