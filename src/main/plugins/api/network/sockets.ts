/*
 * Opens web sockets for plugins, sends on them, closes them, and passes on what they bring as
 * events. The connections of all plugins share one map; a plugin names its own by id, and the run
 * stored with it decides whether it may. Each run has one queue of events for all its sockets,
 * whose size makes its connections rest, refuses new ones or ends one. A connection leaves the map
 * through `release`, be it for a failure, a close or the end of the plugin.
 */
import type { Dispatcher } from 'undici';
import { MAX_PLUGIN_MESSAGE_BYTES } from '#main/network';
import { CodedError, messageOf, stableCode } from '#shared/errors';
import { loggableUrl } from '#shared/network';
import { record, stringOf } from '#shared/values';
import type { LoadedPlugin } from '../../process/loaded-plugin.ts';
import { apiError, invalid, notFound } from '../api-error.ts';
import type { Handlers, HostCall } from '../handler.ts';
import { assertEgress, headersOf } from './domains.ts';
import { openSocket, type Socket } from './socket.ts';
import { createSocketEvents, type SocketEvents } from './socket-events.ts';

const MAX_SOCKETS_PER_PLUGIN = 4;
/**
 * For what one socket still has to send, not for the plugin as a whole.
 */
const MAX_BUFFERED_BYTES = 4 * 1024 * 1024;
/** A plugin's connections rest while more than this waits for it. */
const MANY_WAITING_BYTES = 16 * 1024 * 1024;
/** A connection ends with more: what was read before it rests can unpack to a thousand times its size. */
const MAX_WAITING_BYTES = 64 * 1024 * 1024;
const DEFAULT_CONNECT_TIMEOUT_MS = 10_000;
/** How long the other side may take to say goodbye, too. */
const GOODBYE_MS = 5000;

/** Of a sub-protocol: letters, digits and some signs, as in the name of a header. */
const TOKEN = /^[\w!#$%&'*+.^`|~-]+$/;

interface Entry {
  run: LoadedPlugin;
  socket: Socket;
}

export interface PluginSocketOptions {
  dispatcher: Dispatcher;
  connectTimeoutMs?: number;
}

/**
 * Limits are in bytes, not characters: "€" has length 1 but counts as 3.
 */
const sizeOf = (data: string | Uint8Array) =>
  typeof data === 'string' ? Buffer.byteLength(data) : data.byteLength;

function frameOf(given: unknown): string | Uint8Array<ArrayBuffer> {
  if (given instanceof Uint8Array) return new Uint8Array(given);
  if (given instanceof ArrayBuffer) return new Uint8Array(given);
  return stringOf(given);
}

/** Web sockets of plugins. What they bring reaches the plugin as events. */
export function createPluginSockets({
  dispatcher,
  connectTimeoutMs = DEFAULT_CONNECT_TIMEOUT_MS,
}: PluginSocketOptions): Pick<
  Handlers<'net'>,
  'net.websocket.connect' | 'net.websocket.send' | 'net.websocket.close'
> {
  /** All sockets, including those that are still connecting. */
  const entries = new Map<string, Entry>();
  // Weak, so that the queue of a run does not keep the run in memory after its end.
  const owners = new WeakMap<LoadedPlugin, SocketEvents>();
  let lastId = 0;

  // A list of its own, so callers may release entries while they go through it.
  const ownIds = (run: LoadedPlugin) => [...entries].filter(([, entry]) => entry.run === run);

  // The entry goes first, because ending the connection can bring a close event that leads here
  // again; that second call finds nothing and does nothing.
  function release(id: string): void {
    const entry = entries.get(id);
    entries.delete(id);
    entry?.socket.terminate();
  }

  function eventsOf(run: LoadedPlugin): SocketEvents {
    const known = owners.get(run);
    if (known) return known;
    const events = createSocketEvents(run, (size) => {
      // The queue is shared, so one busy socket makes all sockets of the run rest. This runs at
      // every change of the size; `setPaused` ignores a state that it already has.
      for (const [, { socket }] of ownIds(run)) socket.setPaused(size > MANY_WAITING_BYTES);
    });
    owners.set(run, events);
    // Registered together with the queue, thus once for a run, however many sockets it opens.
    const releaseAll = () => {
      for (const [id] of ownIds(run)) release(id);
    };
    run.ended.addEventListener('abort', releaseAll, { once: true });
    return events;
  }

  // An id of another plugin fails just as an unknown one does. A socket that is still connecting
  // is found, too.
  function entryOf({ run }: HostCall, socketId: unknown): Socket {
    const entry = entries.get(stringOf(socketId));
    if (entry?.run === run) return entry.socket;
    throw notFound(`no open socket for this plugin: ${stringOf(socketId)}`);
  }

  /** Answers the id once the connection stands. */
  function connect(run: LoadedPlugin, url: string, request: Record<string, unknown>) {
    // Connections that do not stand yet count as well, so many calls at once cannot get past the
    // limit.
    if (ownIds(run).length >= MAX_SOCKETS_PER_PLUGIN) {
      throw apiError(
        'LIMIT_EXCEEDED',
        `a plugin may hold at most ${MAX_SOCKETS_PER_PLUGIN} sockets`,
      );
    }
    const events = eventsOf(run);
    // Events of sockets that have closed still wait here, so closing and connecting again does not
    // make room.
    if (events.size > MAX_WAITING_BYTES) {
      throw apiError('LIMIT_EXCEEDED', 'the plugin has too much of its sockets still to read');
    }
    const given: unknown[] = Array.isArray(request.protocols) ? request.protocols : [];
    // Values that are no strings are dropped, but one bad string refuses the call: `['chat', 5]`
    // becomes `['chat']`, while `['a b']` fails for its space.
    const protocols = given.filter((protocol) => typeof protocol === 'string');
    if (!protocols.every((protocol) => TOKEN.test(protocol))) {
      throw invalid('protocols must be token strings');
    }
    lastId += 1;
    const socketId = `ws-${lastId}`;
    const wanted = typeof request.timeoutMs === 'number' ? request.timeoutMs : connectTimeoutMs;
    // A plugin can shorten the time but not extend it: with the default, 60,000 becomes 10,000 and
    // -5 becomes 0.
    const timeoutMs = Math.min(Math.max(wanted, 0), connectTimeoutMs);

    return new Promise<string>((resolve, reject) => {
      // Also the way out for a connection that stood: the promise is settled by then, so the
      // rejection has no effect and what remains is the release.
      const fail = (code: string, message: string) => {
        clearTimeout(timer);
        // Before the end of the connection brings failures of its own.
        reject(apiError(code, message));
        release(socketId);
      };
      const timer = setTimeout(
        () => fail('TIMEOUT', `connection timed out after ${timeoutMs}ms`),
        timeoutMs,
      ).unref();
      const tell = (type: 'open' | 'message' | 'close' | 'error', facts: object, size?: number) =>
        events.tell(`net:websocket:${type}`, { type, socketId, ...facts }, size);

      // What is thrown here, as for a header that is not valid, rejects the promise. The timer
      // then runs out without effect, as there is no entry yet.
      const socket = openSocket(
        { url, headers: headersOf(request.headers), protocols },
        dispatcher,
        {
          onOpen(protocol) {
            // Too late: the call has failed already.
            if (!entries.has(socketId)) return socket.terminate();
            clearTimeout(timer);
            resolve(socketId);
            tell('open', { protocol });
          },
          onMessage(data) {
            if (!entries.has(socketId)) return;
            tell('message', { data }, sizeOf(data));
            // The message that went over the limit is kept in the queue; it is the connection that
            // ends, so nothing more is added by it.
            if (events.size > MAX_WAITING_BYTES) release(socketId);
          },
          onError(message) {
            tell('error', { code: 'SOCKET_ERROR', message });
            fail('CONNECT_FAILED', message);
          },
          onClose(code, reason) {
            // Told before `fail` releases the entry. 1000 is the code of a normal end.
            tell('close', { code, reason, wasClean: code === 1000 });
            fail('CONNECT_FAILED', `socket closed before it opened (${code}: ${reason})`);
          },
        },
      );
      // In time for the handlers above, which look for the entry: the client reports its events
      // later, not while it is being made.
      entries.set(socketId, { run, socket });
    });
  }

  return {
    async 'net.websocket.connect'(call, given) {
      const request = record(given) ?? {};
      const url = stringOf(request.url);
      assertEgress(call, url, 'socket');
      try {
        const socketId = await connect(call.run, url, request);
        call.audit({ ok: true, url: loggableUrl(url), socketId });
        return { socketId };
      } catch (error) {
        const errorCode = stableCode(error) ?? 'CONNECT_FAILED';
        call.audit({ ok: false, url: loggableUrl(url), errorCode });
        // An error with a code passes unchanged; any other gets the code that was also audited.
        throw error instanceof CodedError ? error : apiError(errorCode, messageOf(error));
      }
    },

    'net.websocket.send'(call, given) {
      const { socketId, data } = record(given) ?? {};
      try {
        const socket = entryOf(call, socketId);
        const frame = frameOf(data);
        const size = sizeOf(frame);
        if (size > MAX_PLUGIN_MESSAGE_BYTES) {
          const limit = `the ${MAX_PLUGIN_MESSAGE_BYTES} byte limit`;
          throw apiError('LIMIT_EXCEEDED', `frame of ${size} bytes exceeds ${limit}`);
        }
        // What already waits counts too: with 3.5 MiB waiting, a frame of 0.5 MiB still fits and a
        // larger one is refused.
        if (socket.waiting + size > MAX_BUFFERED_BYTES) {
          throw apiError('LIMIT_EXCEEDED', 'send queue is full; wait for the socket to drain');
        }
        socket.send(frame);
        return { ok: true };
      } catch (error) {
        // Audits the refusals alone; a frame that was sent leaves no entry.
        call.audit({ ok: false, errorCode: stableCode(error) });
        throw error;
      }
    },

    'net.websocket.close'(call, given) {
      const { socketId, code, reason } = record(given) ?? {};
      try {
        const socket = entryOf(call, socketId);
        try {
          socket.close(
            typeof code === 'number' ? code : undefined,
            typeof reason === 'string' ? reason : undefined,
          );
        } catch (error) {
          throw notFound(messageOf(error));
        }
        // The entry stays until the close event, so the socket holds its place among the four
        // meanwhile. The timer does not keep the process alive.
        setTimeout(() => socket.terminate(), GOODBYE_MS).unref();
        call.audit({ ok: true, socketId });
        return { ok: true };
      } catch (error) {
        call.audit({ ok: false, errorCode: stableCode(error) });
        throw error;
      }
    },
  };
}
