import { windowBridge } from '../bridge.ts';
import { extensionRequests } from './extensions.ts';
import { plainRequests } from './plain.ts';
import { subscriptions } from './pushes.ts';
import { sessionRequests } from './sessions.ts';
import { workspaceRequests } from './workspace.ts';

export { invoke } from './invoke.ts';

/**
 * Everything that pages ask of the main process and hear from it. Each member stands alone: nothing
 * is kept, repeated or timed here. Requests fail with an `IpcError`; subscriptions answer a
 * function that ends them.
 */
export const api = {
  ...plainRequests,
  ...sessionRequests,
  ...workspaceRequests,
  ...extensionRequests,
  ...subscriptions,
  /** null when no file of this machine lies behind what was dropped or pasted. */
  getDroppedFilePath: (file: unknown): string | null =>
    windowBridge()?.getDroppedFilePath?.(file) ?? null,
};
