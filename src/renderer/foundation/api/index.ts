import type { RequestAnswer, RequestArgs } from '#shared/ipc';
import { windowBridge } from '../bridge.ts';
import { extensionRequests } from './extensions.ts';
import { type Described, invoke as send, type TypedKey } from './invoke.ts';
import { plainRequests } from './plain.ts';
import { subscriptions } from './pushes.ts';
import { sessionRequests } from './sessions.ts';
import { workspaceRequests } from './workspace.ts';

/** Sends a request that its area has described, and answers what came back. */
export const invoke = send as <Key extends TypedKey>(
  key: Key,
  ...args: RequestArgs<Key>
) => Promise<RequestAnswer<Key>>;

const members = {
  ...plainRequests,
  ...sessionRequests,
  ...workspaceRequests,
  ...extensionRequests,
  ...subscriptions,
  /** null when no file of this machine lies behind what was dropped or pasted. */
  getDroppedFilePath: (file: unknown): string | null =>
    windowBridge()?.getDroppedFilePath?.(file) ?? null,
};

/**
 * Everything that pages ask of the main process and hear from it. Each member stands alone: nothing
 * is kept, repeated or timed here. Requests fail with an `IpcError`; subscriptions answer a
 * function that ends them.
 */
export const api: Described<typeof members> = members;
