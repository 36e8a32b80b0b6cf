import { connect, createServer } from 'node:net';
import { CodedError } from '#shared/errors';

const RETRY_MS = 150;

export const forwardFailed = (message: string) => new CodedError('REMOTE_FORWARD_FAILED', message);

/** A port of this machine that nobody uses just now. */
export function reserveLocalPort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer().unref();
    server.on('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      const port = typeof address === 'object' && address ? address.port : 0;
      server.close(() => {
        if (port) resolve(port);
        else reject(forwardFailed('could not reserve a loopback port'));
      });
    });
  });
}

const accepts = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1');
    const end = (isOpen: boolean) => {
      socket.destroy();
      resolve(isOpen);
    };
    socket.on('connect', () => end(true)).on('error', () => end(false));
  });

/** Settles once somebody accepts connections on the port. */
export async function waitForLoopbackConnect(
  port: number,
  timeoutMs: number,
  cancel?: AbortSignal,
): Promise<void> {
  const where = `port forward on 127.0.0.1:${port}`;
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const isOpen = await accepts(port);
    if (cancel?.aborted) throw forwardFailed(`${where} was cancelled`);
    if (isOpen) return;
    if (Date.now() >= deadline) throw forwardFailed(`${where} never became reachable`);
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}
