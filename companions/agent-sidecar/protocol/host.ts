import { rpcTimeoutMs } from '#shared/rpc';
import type { HostProxyMethods, HostProxyRequest } from '#shared/sidecar';
import type { Connection } from './connection.ts';

/** The desktop gives up first and says why; this is only for a desktop that says nothing. */
const GRACE_MS = 5_000;

/** A question of an extension is open for five minutes. */
const UI_REQUEST_MS = 300_000;

const limitOf = (method: string, params: unknown) =>
  method === 'extensions.ui.request' ? UI_REQUEST_MS : rpcTimeoutMs(method, params);

/** Asks the desktop, which answers itself or hands the question on to host-core. */
export type HostCall = <Name extends keyof HostProxyMethods>(
  method: Name,
  params: Parameters<HostProxyMethods[Name]>[0],
  signal?: AbortSignal,
) => Promise<ReturnType<HostProxyMethods[Name]>>;

export function createHostCall(connection: Pick<Connection, 'request'>): HostCall {
  return async (method, params, signal) => {
    const request: HostProxyRequest = { method, params: params ?? {} };
    const answer = await connection.request('host.proxy', request, {
      timeoutMs: limitOf(method, params) + GRACE_MS,
      timeoutMessage: `parent host proxy RPC timeout: ${method}`,
      signal,
    });
    return answer as ReturnType<HostProxyMethods[typeof method]>;
  };
}
