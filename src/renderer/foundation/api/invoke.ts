import type { AppError } from '#shared/errors';
import {
  IPC,
  type IpcResult,
  type RequestAnswer,
  type RequestArgs,
  type RequestContract,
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

/** A request that its area has described. */
export type TypedKey = keyof RequestContract & RequestKey;

/** The type of requests that are not described yet. No page can send one: see `Described`. */
interface Undescribed {
  readonly isDescribed: false;
}

/** The members of the API without those that send a request which is yet to be described. */
export type Described<Members> = {
  [Name in keyof Members as Members[Name] extends (...args: never[]) => Promise<Undescribed>
    ? never
    : Name]: Members[Name];
};

export type Arguments<Key extends RequestKey> = Key extends keyof RequestContract
  ? RequestArgs<Key>
  : unknown[];
export type Answer<Key extends RequestKey> = Key extends keyof RequestContract
  ? RequestAnswer<Key>
  : Undescribed;

type PlainInvoke = (channel: string, ...args: unknown[]) => Promise<IpcResult>;

/** Sends a request, and answers what came back or fails with an `IpcError`. */
export async function invoke<Key extends RequestKey>(
  key: Key,
  ...args: Arguments<Key>
): Promise<Answer<Key>> {
  const bridge = windowBridge();
  if (!bridge?.invoke) throw new Error('The window bridge wexaDesktop is unavailable');
  const result = await (bridge.invoke as PlainInvoke)(IPC.invoke[key], ...args);
  if (!result.ok) throw new IpcError(result.error);
  return result.data as Answer<Key>;
}
