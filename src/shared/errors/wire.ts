import { record, stringOf } from '#shared/values';
import { CodedError, messageOf, stableCode } from './failure.ts';

/** The `error` member of a JSON-RPC answer. */
export interface RpcErrorObject {
  code: number;
  message: string;
  data?: unknown;
  /** Only beside `data` that is no record and so cannot carry the code itself. */
  errorCode?: string;
}

/** Any thrown value as a JSON-RPC error; the stable code travels inside `data`. */
export function rpcErrorToWire(error: unknown): RpcErrorObject {
  const fields = record(error);
  const code = typeof fields?.code === 'number' ? fields.code : -32000;
  const wire: RpcErrorObject = { code, message: messageOf(error) };
  const errorCode = stableCode(error);
  const data = fields?.data;
  const details = record(data);
  if (errorCode !== undefined && (data === undefined || details)) {
    wire.data = { ...details, errorCode };
  } else if (data !== undefined) {
    wire.data = data;
    if (errorCode !== undefined) wire.errorCode = errorCode;
  }
  return wire;
}

/** The error of a JSON-RPC answer, in the form that the rest of the process reads. */
export function rpcErrorFromWire(value: unknown): CodedError {
  const wire = record(value);
  const error = new CodedError(stableCode(value), stringOf(wire?.message), wire?.data);
  if (typeof wire?.code === 'number') error.code = wire.code;
  return error;
}
