// Holds the control server against the protocol's conformance suite, as far as it speaks the protocol.
import { createServer, request } from 'node:http';
import type { AddressInfo } from 'node:net';
import process from 'node:process';
import { startTestControlServer } from '#test/control-server';
import { temporaryFolder } from '#test/host-core';
import { runSuite } from './suite.ts';

/** The others want prompts, resources and streams, and tools of the suite's own. */
const SCENARIOS = [
  'server-initialize',
  'ping',
  'logging-set-level',
  'tools-list',
  'resources-list',
  'dns-rebinding-protection',
];

const folder = temporaryFolder();
const server = await startTestControlServer(folder.path, () => ({}));

/** The suite can't send a token, so this passes its requests on with one. */
const relay = createServer((asked, answered) => {
  const authorization = `Bearer ${server.connectionInfo.token}`;
  const { method, headers } = asked;
  const passed = request(server.connectionInfo.url, {
    method,
    headers: { ...headers, authorization },
  });
  passed.on('response', (response) => {
    answered.writeHead(response.statusCode ?? 500, response.headers);
    response.pipe(answered);
  });
  asked.pipe(passed);
});
await new Promise<void>((resolve) => relay.listen(0, '127.0.0.1', resolve));

const url = `http://127.0.0.1:${(relay.address() as AddressInfo).port}/mcp`;
for (const scenario of SCENARIOS) {
  const status = await runSuite('server', '--url', url, '--scenario', scenario);
  if (status !== 0) process.exitCode = status;
}
relay.closeAllConnections();
relay.close();
await server.dispose();
folder.remove();
