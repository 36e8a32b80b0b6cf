// The whole application on a desktop without a screen, as a program of its own: it does what its
// parent sends, tells it all that the agent does, and ends with it.
import type { ChildProcess } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { join } from 'node:path';
import process from 'node:process';
import { createMemoryShell } from '#platform/memory';
import type { AgentEventEnvelope } from '#shared/chat';
import { CodedError, type RpcErrorObject, rpcErrorToWire } from '#shared/errors';
import { IPC, type IpcResult, type RequestKey } from '#shared/ipc';
import { createApplication } from '../../src/main/composition/application.ts';

/**
 * A request for the main process or host-core. With `fromPage` the page really sends it: some
 * requests are for nobody else.
 */
export type Order = { id: number } & (
  | { request: RequestKey; args: unknown[]; fromPage?: true }
  | { host: string; params: unknown }
  | { quit: true }
);

/**
 * The parent tells these apart by the key they have. `answer` holds the id of the order, and
 * without an `error` it counts as a success, even when there is no result.
 */
export type News =
  | { ready: true }
  | { child: string; pid: number }
  | { event: AgentEventEnvelope }
  | { answer: number; result?: unknown; error?: RpcErrorObject };

const tell = (news: News) => void process.send?.(news);

// Node publishes here when it creates a child, so this must stand before the application starts
// any. A program that fails to start never emits 'spawn' and isn't told. The joined arguments
// contain the script's file name, by which the parent finds a program to kill.
subscribe('child_process', (message) => {
  const { process: child } = message as { process: ChildProcess };
  child.once('spawn', () => {
    const { pid, spawnargs } = child;
    if (pid) tell({ child: spawnargs.join(' '), pid });
  });
});

const shell = createMemoryShell({ endProcess: (code) => process.exit(code) });
const programs = join(process.cwd(), 'dist');
const application = createApplication({ shell, programs, env: process.env });
application.events.agent.event(({ envelope }) => tell({ event: envelope }));

const invoke = application.invokeInternal as (key: string, ...args: unknown[]) => Promise<unknown>;

async function askFromPage(request: RequestKey, args: unknown[]): Promise<unknown> {
  // Each value becomes JSON in the script's text: { a: 1 } and 'b' follow the channel as {"a":1},
  // "b". The page gets a failure as a value, which is thrown below so that both ways of asking
  // fail alike.
  const call = [IPC.invoke[request], ...args].map((value) => JSON.stringify(value)).join(', ');
  const { mainWindow } = application.state;
  const answer = (await mainWindow?.page.evaluate(`wexaDesktop.invoke(${call})`)) as IpcResult;
  if (!answer.ok) throw new CodedError(answer.error.code, answer.error.message);
  return answer.data;
}

async function carryOut(order: Order): Promise<unknown> {
  if ('request' in order) {
    const { request, args, fromPage } = order;
    return fromPage ? askFromPage(request, args) : invoke(request, ...args);
  }
  if ('quit' in order) return shell.application.quit();
  const host = application.children.host;
  if (!host) throw new Error('host-core is away');
  const call = host.call as unknown as (method: string, params: unknown) => Promise<unknown>;
  return call(order.host, order.params);
}

process.on('disconnect', () => process.exit(1));
process.on('message', (order: Order) => {
  // Orders don't wait for each other. A quick one can be answered before an earlier slow one,
  // hence the id.
  carryOut(order).then(
    (result) => tell({ answer: order.id, result }),
    (error) => tell({ answer: order.id, error: rpcErrorToWire(error) }),
  );
});

// Comes last, when the listeners for children, events and orders are in place.
await application.start(() => tell({ ready: true }));
