import process from 'node:process';
import { CodedError, ErrorCodes } from '#shared/errors';
import { STREAM_IDLE_TIMEOUT_MS } from '#shared/rpc';
import type { JsonRecord } from '#shared/values';
import { createModelClient } from './model/client.ts';
import { createNetwork } from './model/network.ts';
import { createPatience } from './model/retry.ts';
import { Connection } from './protocol/connection.ts';
import { createHostCall } from './protocol/host.ts';
import { createService } from './service.ts';
import { ToolOutput } from './tools/output.ts';

/** Tests let the waits pass faster. */
const speed = Number(process.env.AGENT_SIDECAR_SPEED) || 1;

const connection = new Connection({
  input: process.stdin,
  output: process.stdout,
  answer(method, params) {
    const handler = Object.hasOwn(service, method) && service[method as keyof typeof service];
    if (handler) return (handler as (params: JsonRecord) => unknown)(params);
    const error = new CodedError(ErrorCodes.METHOD_NOT_FOUND, `Unknown method: ${method}`);
    throw Object.assign(error, { code: -32601 });
  },
  notified(method, { method: event, params }) {
    if (method === 'host.notification') output.notified(event, params);
  },
  closed(reason) {
    if (reason) process.stderr.write(`${reason}\n`);
    process.exit(reason ? 1 : 0);
  },
});

const output = new ToolOutput();
const patience = createPatience({ idleMs: STREAM_IDLE_TIMEOUT_MS, speed });
const network = createNetwork();
const service = createService({
  connection,
  network,
  output,
  host: createHostCall(connection),
  model: createModelClient({ fetch: network.fetch, idleMs: patience.idleMs }),
  patience,
});
