import type { AppError } from '#shared/errors';
import {
  IPC,
  type IpcResult,
  type RequestAnswer,
  type RequestArgs,
  type RequestKey,
} from '#shared/ipc';
import { windowBridge } from '../bridge.ts';

/** Why the main process has refused a request. Callers compare `code`, never the message. */
export class IpcError extends Error {
  readonly code: string;
  readonly details: unknown;

  constructor({ code, message, details }: AppError) {
    super(message);
    this.name = 'IpcError';
    this.code = code;
    this.details = details;
  }
}

type PlainInvoke = (channel: string, ...args: unknown[]) => Promise<IpcResult>;

/** Sends a request, and answers what came back or fails with an `IpcError`. */
export async function invoke<Key extends RequestKey>(
  key: Key,
  ...args: RequestArgs<Key>
): Promise<RequestAnswer<Key>> {
  const bridge = windowBridge();
  if (!bridge?.invoke) throw new Error('wexaDesktop preload bridge unavailable');
  const result = await (bridge.invoke as PlainInvoke)(IPC.invoke[key], ...args);
  if (!result.ok) throw new IpcError(result.error);
  return result.data as RequestAnswer<Key>;
}
