/*
 * Finds a free loopback port by listening on port 0 and reading which one the system chose.
 */
import { createServer } from 'node:net';
import { CodedError } from '#shared/errors';

export const forwardFailed = (message: string) => new CodedError('REMOTE_FORWARD_FAILED', message);

/** A port of this machine that nobody uses just now. */
export function reserveLocalPort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = createServer().unref();
    server.on('error', reject);
    server.listen(0, '127.0.0.1', () => {
      const address = server.address();
      const port = typeof address === 'object' && address ? address.port : 0;
      // Answers only after closing, so that ssh can bind the port; from then on nothing holds it.
      server.close(() => {
        if (port) resolve(port);
        else reject(forwardFailed('could not reserve a loopback port'));
      });
    });
  });
}
