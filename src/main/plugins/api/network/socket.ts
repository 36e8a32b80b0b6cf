import type { Duplex } from 'node:stream';
import { type Dispatcher, WebSocket } from 'undici';
import { reasonOf } from '#main/network';

export interface SocketRequest {
  url: string;
  headers: Headers;
  protocols: string[];
}

/** The events of a connection. None comes after `onClose`. */
export interface SocketEvents {
  onOpen(protocol: string): void;
  onMessage(data: string | Uint8Array): void;
  onError(message: string): void;
  onClose(code: number, reason: string): void;
}

/** A connection to a web socket. */
export interface Socket {
  send(data: string | Uint8Array<ArrayBuffer>): void;
  /** Says goodbye; fails for a code or a reason that none may use. */
  close(code: number | undefined, reason: string | undefined): void;
  /** Ends it at once. */
  terminate(): void;
  /** Leaves what comes with the server for a while. */
  setPaused(isPaused: boolean): void;
  /** Bytes that are still to be sent. */
  readonly waiting: number;
}

/** Connects on the way that the dispatcher knows. */
export function openSocket(
  request: SocketRequest,
  dispatcher: Dispatcher,
  events: SocketEvents,
): Socket {
  let connection: Duplex | undefined;
  let isPaused = false;
  let failure: unknown;

  // The client hands out neither its connection nor why there is none.
  const watch = (handler: Dispatcher.DispatchHandler): Dispatcher.DispatchHandler => ({
    onRequestStart: (...start) => handler.onRequestStart?.(...start),
    onRequestUpgrade(...upgrade) {
      connection = upgrade[3];
      // The client resumes it after each piece.
      const resume = connection.resume.bind(connection);
      connection.resume = () => (isPaused ? upgrade[3] : resume());
      handler.onRequestUpgrade?.(...upgrade);
    },
    onResponseStart: (...start) => handler.onResponseStart?.(...start),
    onResponseData: (...data) => handler.onResponseData?.(...data),
    onResponseEnd: (...end) => handler.onResponseEnd?.(...end),
    onResponseError(...error) {
      failure = error[1];
      handler.onResponseError?.(...error);
    },
  });
  const watched = dispatcher.compose(
    (dispatch) => (options, handler) => dispatch(options, watch(handler)),
  );

  const { url, headers, protocols } = request;
  const client = new WebSocket(url, { headers, protocols, dispatcher: watched });
  client.binaryType = 'arraybuffer';
  client.addEventListener('open', () => events.onOpen(client.protocol));
  client.addEventListener('message', ({ data }) =>
    events.onMessage(typeof data === 'string' ? data : new Uint8Array(data)),
  );
  client.addEventListener('error', ({ error }) =>
    events.onError(failure ? reasonOf(failure) : error?.message || 'the connection failed'),
  );
  client.addEventListener('close', ({ code, reason }) => events.onClose(code, reason));

  function setPaused(wanted: boolean): void {
    // A client that has said goodbye only waits for the answer.
    const isNext = wanted && client.readyState === WebSocket.OPEN;
    if (isNext === isPaused) return;
    isPaused = isNext;
    if (isPaused) connection?.pause();
    else connection?.resume();
  }

  return {
    send: (data) => client.send(data),
    close(code, reason) {
      client.close(code, reason);
      setPaused(false);
    },
    setPaused,
    terminate() {
      if (connection) connection.destroy();
      else client.close();
    },
    get waiting() {
      return client.bufferedAmount;
    },
  };
}
