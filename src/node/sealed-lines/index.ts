import { createHash } from 'node:crypto';
import type { Server as HttpServer } from 'node:http';
import { createServer, type Server } from 'node:net';
import { connect, createServer as createTlsServer, type TLSSocket } from 'node:tls';

// A port tells nothing of who listens there: on a machine with several users, it can be anybody.
// On a sealed line, both ends have proved that they know a token before either of them says it.

/** Certificates have no part in it, and what was said can't be read with a token that leaks later. */
const SEAL = {
  ciphers: 'ECDHE-PSK-CHACHA20-POLY1305',
  minVersion: 'TLSv1.2',
  maxVersion: 'TLSv1.2',
} as const;

/** With this byte begins whoever wants a sealed line, and no request in the clear. */
const HANDSHAKE = 22;
const FIRST_BYTE_MS = 10_000;

/** What is kept of a token: whoever knows it can check the token, but not say it. */
export const digestOfToken = (token: string) => createHash('sha256').update(token).digest('hex');

/** Names a token to the other end without telling anything of it. */
const nameOf = (digest: string) => createHash('sha256').update(`line ${digest}`).digest('hex');

const keyOf = (digest: string) => Buffer.from(digest, 'hex');

/** Fails unless the other end knows the token. */
export const connectSealed = (to: { host: string; port: number }, token: string): TLSSocket =>
  connect({
    ...SEAL,
    ...to,
    pskCallback() {
      const digest = digestOfToken(token);
      return { identity: nameOf(digest), psk: keyOf(digest) };
    },
    checkServerIdentity: () => undefined,
  });

/**
 * Lets connections come to the server over lines that are sealed with one of the tokens, and in the
 * clear as older programs do. Listens once it is told where.
 */
export function acceptSealed(server: HttpServer, digests: () => readonly string[]): Server {
  const sealed = createTlsServer(
    {
      ...SEAL,
      pskCallback(_socket, name) {
        const digest = digests().find((known) => nameOf(known) === name);
        return digest === undefined ? null : keyOf(digest);
      },
    },
    (socket) => server.emit('connection', socket),
  );
  return createServer({ noDelay: true }, (socket) => {
    socket.on('error', () => {});
    const timer = setTimeout(() => socket.destroy(), FIRST_BYTE_MS);
    socket.once('close', () => clearTimeout(timer));
    socket.once('data', (first) => {
      clearTimeout(timer);
      socket.pause();
      socket.unshift(first);
      (first[0] === HANDSHAKE ? sealed : server).emit('connection', socket);
      process.nextTick(() => socket.resume());
    });
  });
}
