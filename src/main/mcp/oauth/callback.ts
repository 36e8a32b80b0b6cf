import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { messageOf } from '#shared/errors';

/** Renders the page that the browser shows when it comes back. */
export type CallbackPage = (isSignedIn: boolean, message?: string) => string;

/** A failure of which the page tells in its own words. */
export class CallbackError extends Error {
  constructor(
    message: string,
    readonly status: number,
    readonly pageText = message,
  ) {
    super(message);
  }
}

/** Waits on this computer for the browser to come back from a sign-in. */
export interface Callback {
  redirectUri: string;
  /**
   * Settles once the browser has come back with this state and `take` has done its work. The page
   * says what came of it. Others who call are turned away.
   */
  answer(
    state: string,
    take: (params: URLSearchParams) => Promise<void>,
    signal: AbortSignal,
  ): Promise<void>;
  close(): void;
}

const loopbackRedirectUri = (port: number) => `http://127.0.0.1:${port}/callback`;

async function listen(server: Server, port: number): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve();
    });
  });
}

/**
 * Listens on the port that an earlier sign-in has used, if it is free: the service may know only that
 * one.
 */
export async function openCallback(
  preferredPort: number | undefined,
  renderHtml: CallbackPage,
): Promise<Callback> {
  let waiting: { state: string; come(params: URLSearchParams): Promise<void> } | undefined;
  let hasCome = false;

  const server = createServer(async (request, response) => {
    const answer = (status: number, page: string) =>
      response
        .writeHead(status, { 'content-type': 'text/html; charset=utf-8', connection: 'close' })
        .end(page);
    const asked = URL.parse(request.url ?? '/', 'http://127.0.0.1');
    if (asked?.pathname !== '/callback') {
      response.writeHead(404, { 'content-type': 'text/plain' }).end('Not Found');
    } else if (hasCome) answer(409, renderHtml(false, 'Authorization already completed'));
    else if (!waiting) answer(503, renderHtml(false, 'Authorization is not ready'));
    else if (asked.searchParams.get('state') !== waiting.state) {
      answer(400, renderHtml(false, 'Invalid OAuth callback state'));
    } else {
      hasCome = true;
      try {
        await waiting.come(asked.searchParams);
        answer(200, renderHtml(true));
      } catch (error) {
        const { status, pageText } =
          error instanceof CallbackError ? error : new CallbackError(messageOf(error), 500);
        answer(status, renderHtml(false, pageText));
      }
    }
  });

  try {
    await listen(server, preferredPort ?? 0);
  } catch (error) {
    if (!preferredPort || (error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    await listen(server, 0);
  }
  return {
    redirectUri: loopbackRedirectUri((server.address() as AddressInfo).port),
    answer: (state, take, signal) =>
      new Promise((resolve, reject) => {
        const stop = () => reject(signal.reason);
        signal.addEventListener('abort', stop, { once: true });
        if (signal.aborted) stop();
        server.on('error', reject);
        waiting = {
          state,
          async come(params) {
            const taken = take(params);
            taken.then(resolve, reject);
            await taken;
          },
        };
      }),
    close() {
      server.close();
      server.closeIdleConnections();
    },
  };
}
