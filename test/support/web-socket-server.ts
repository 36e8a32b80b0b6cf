/*
 * Runs a small WebSocket server on a free local port, speaking the protocol by hand on raw
 * sockets. An upgrade request is recorded in `seen` and its socket kept in `open` until it closes.
 * Incoming data then passes through `read`, and the reply through `frame`. Call it inside a
 * running test, because its cleanup is tied to that test's end.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';
import { onTestFinished } from 'vitest';

const CLOSE = 8;

function frame(kind: number, content: Buffer): Buffer {
  const head = Buffer.alloc(10);
  head[0] = 0x80 | kind;
  // 127 announces an eight-byte length, which fills the rest of the ten-byte head. Content under
  // 126 bytes puts its length straight into the second byte.
  head[1] = 127;
  head.writeBigUInt64BE(BigInt(content.length), 2);
  return content.length < 126
    ? Buffer.concat([Buffer.from([0x80 | kind, content.length]), content])
    : Buffer.concat([head, content]);
}

/** Reads short frames, which clients always mask. */
function* read(data: Buffer): Generator<{ kind: number; content: Buffer }> {
  for (let at = 0; at < data.length; ) {
    const [kind = 0, length = 0] = data.subarray(at);
    const mask = data.subarray(at + 2, at + 6);
    // The length byte also carries the mask bit, so 0x85 & 127 gives 5, and this frame ends 11
    // bytes after `at`.
    const end = at + 6 + (length & 127);
    const content = data.subarray(at + 6, end).map((byte, index) => byte ^ (mask[index % 4] ?? 0));
    yield { kind: kind & 15, content: Buffer.from(content) };
    at = end;
  }
}

/**
 * A web socket for short messages, which answers each with itself, and a number with so many bytes.
 * It never answers a handshake for "/silent", and no goodbye for "/rude".
 */
export async function startWebSocketServer() {
  const seen: IncomingMessage[] = [];
  const open = new Set<Duplex>();
  const server = createServer();
  server.on('upgrade', (request, socket) => {
    seen.push(request);
    open.add(socket);
    socket.on('close', () => open.delete(socket));
    // 'end' fires only while data flows, hence `resume`, even for "/silent". Without a listener,
    // 'error' would be thrown.
    socket
      .on('error', () => {})
      .on('end', () => socket.end())
      .resume();
    if (request.url === '/silent') return;
    const key = `${request.headers['sec-websocket-key']}258EAFA5-E914-47DA-95CA-C5AB0DC85B11`;
    const accept = createHash('sha1').update(key).digest('base64');
    const [protocol] = request.headers['sec-websocket-protocol']?.split(', ') ?? [];
    socket.write(
      [
        'HTTP/1.1 101 Switching Protocols',
        'Upgrade: websocket',
        'Connection: Upgrade',
        `Sec-WebSocket-Accept: ${accept}`,
        ...(protocol ? [`Sec-WebSocket-Protocol: ${protocol}`] : []),
        '\r\n',
      ].join('\r\n'),
    );
    socket.on('data', (data) => {
      for (const { kind, content } of read(data)) {
        // "300" gets 300 bytes; "hello" becomes NaN and is echoed.
        const size = Number(content);
        if (kind !== CLOSE) socket.write(frame(kind, size > 0 ? Buffer.alloc(size, 'x') : content));
        else if (request.url !== '/rude') socket.end(frame(CLOSE, content));
      }
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => {
    server.close();
    for (const socket of open) socket.destroy();
  });
  return { seen, open, port: (server.address() as AddressInfo).port };
}
