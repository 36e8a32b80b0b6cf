import { setMaxListeners } from 'node:events';
import process from 'node:process';
import { CodedError, ErrorCodes } from '#shared/errors';
import { type JsonRecord, record } from '#shared/values';
import { createModelClient } from './model/client.ts';
import { createNetwork } from './model/network.ts';
import { createPatience } from './model/patience.ts';
import { createPictureFitting } from './pictures/fit.ts';
import { Connection } from './protocol/connection.ts';
import { createHostCall } from './protocol/host.ts';
import { createService } from './service.ts';
import { ToolOutput } from './tools/output.ts';

// Everything that a turn waits for listens to the one signal that ends it.
setMaxListeners(0);

process.stderr.on('error', () => undefined);

// A terminal tells all programs at once to end. This one is told by the main process, in its turn.
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});

// An error that got away from one session, or from an extension, must not end the others.
for (const stray of ['uncaughtException', 'unhandledRejection'] as const) {
  process.on(stray, (error) => {
    process.stderr.write(`${stray}: ${error instanceof Error ? error.stack : error}\n`);
  });
}

const { AGENT_SIDECAR_HASTE, AGENT_SIDECAR_IDLE_MS } = process.env;

const connection = new Connection({
  input: process.stdin,
  output: process.stdout,
  answer(method, params) {
    const handler = Object.hasOwn(handlers, method) && handlers[method as keyof typeof handlers];
    if (handler) return (handler as (params: JsonRecord) => unknown)(params);
    const error = new CodedError(ErrorCodes.METHOD_NOT_FOUND, `Unknown method: ${method}`);
    throw Object.assign(error, { code: -32601 });
  },
  notified(method, { method: event, params }) {
    if (method === 'host.notification') hostNotified(event, record(params) ?? {});
  },
  closed(reason) {
    if (reason) process.stderr.write(`${reason}\n`);
    process.exit(reason ? 1 : 0);
  },
});

const patience = createPatience({
  haste: Number(AGENT_SIDECAR_HASTE) || undefined,
  idleMs: Number(AGENT_SIDECAR_IDLE_MS) || undefined,
});
const network = createNetwork();
const { handlers, hostNotified } = createService({
  connection,
  network,
  output: new ToolOutput(),
  host: createHostCall(connection),
  model: createModelClient({
    fetch: network.fetch,
    idleMs: patience.idleMs,
    onToolsLeftOut: (tools) => connection.notify('tools.leftOut', { tools }),
  }),
  patience,
  fitPictures: createPictureFitting(new URL('./agent-sidecar-pictures.mjs', import.meta.url)),
});
