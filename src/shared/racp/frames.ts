/*
 * Turns JSON texts into protocol frames and back, and carries failures across the connection. A
 * received text goes through `parseFrame` first; `isRequest` and `isResponse` then sort the
 * result, and what is neither is a notification. `errorFrame` and `errorFromObject` are the two
 * ends of one path, so their fields must change together.
 */
import { record } from '#shared/values';
import { RacpError, type RacpRemoteError } from './errors.ts';

/** One web socket message holds one of these as JSON. */
export type RacpFrame = RacpRequest | RacpNotification | RacpResponse;

export interface RacpRequest {
  jsonrpc: '2.0';
  id: string | number;
  method: string;
  params?: unknown;
}

export interface RacpNotification {
  jsonrpc: '2.0';
  id?: null;
  method: string;
  params?: unknown;
}

export interface RacpResponse {
  jsonrpc: '2.0';
  id: string | number;
  method?: undefined;
  result?: unknown;
  error?: RacpResponseError;
}

export interface RacpResponseError {
  code: number;
  message: string;
  data?: RacpRemoteError;
}

export const JSON_RPC_CODES = { methodNotFound: -32601, failed: -32000 } as const;

/** Nothing for what is no well-formed message. */
export function parseFrame(text: string): RacpFrame | undefined {
  let frame: Record<string, unknown> | undefined;
  try {
    frame = record(JSON.parse(text));
  } catch {
    return undefined;
  }
  if (frame?.jsonrpc !== '2.0') return undefined;
  const { id, method } = frame;
  // Tests for the presence of the key, not its value, since `"result": null` is a valid answer.
  const isAnswer =
    (typeof id === 'string' || typeof id === 'number') && ('result' in frame || 'error' in frame);
  // The cast checks nothing more: the shapes of `params`, `result` and `error` are still unproven.
  return typeof method === 'string' || isAnswer ? (frame as unknown as RacpFrame) : undefined;
}

export const encodeFrame = (frame: RacpFrame): string => JSON.stringify(frame);

/**
 * Compares with `undefined` and `null` so that the ids 0 and "" still make a request.
 */
export const isRequest = (frame: RacpFrame): frame is RacpRequest =>
  frame.method !== undefined && frame.id !== undefined && frame.id !== null;

export const isResponse = (frame: RacpFrame): frame is RacpResponse => frame.method === undefined;

/** The failure as the other side reads it. `traceId` names it in the log of this side. */
export function errorFrame(id: RacpRequest['id'], error: RacpError, traceId: string): RacpResponse {
  // The number is coarse; the exact code travels as text in `data.code`.
  const code =
    error.code === 'METHOD_NOT_FOUND' ? JSON_RPC_CODES.methodNotFound : JSON_RPC_CODES.failed;
  const data = error.toRemoteError(traceId);
  return { jsonrpc: '2.0', id, error: { code, message: error.message, data } };
}

/** The failure that the other side has answered. */
export function errorFromObject({ code, message, data }: RacpResponseError): RacpError {
  // Without a code in `data` only the number is left to go by: -32601 becomes "METHOD_NOT_FOUND",
  // any other number "INTERNAL".
  if (typeof data?.code !== 'string') {
    return new RacpError(
      code === JSON_RPC_CODES.methodNotFound ? 'METHOD_NOT_FOUND' : 'INTERNAL',
      message,
    );
  }
  const { retriable, traceId, details } = data;
  // An empty `data.message` gives way to the outer one. `RacpError` has no field for the trace id,
  // so it goes into `details`.
  return new RacpError(data.code, data.message || message, {
    retriable,
    details: { ...(details !== undefined && { details }), traceId },
  });
}
