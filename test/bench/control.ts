// How long an outside agent waits for a call of the control server, beside the protocol's official
// server with the same operation behind it. The official client asks both.
import { randomUUID } from 'node:crypto';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { compare } from '#test/compare';
import { startTestControlServer } from '#test/control-server';
import { fetchPackages } from '#test/fetched-packages';
import { temporaryFolder } from '#test/host-core';

/**
 * One measurement covers this many calls in a row, so a single call takes a five-hundredth of it.
 */
const CALLS = 500;

/** As much of the official packages as is used here. */
type Made<Thing> = new (...options: unknown[]) => Thing;
interface OfficialServer {
  registerTool(name: string, description: object, run: () => Promise<unknown>): void;
  connect(transport: unknown): Promise<void>;
}
interface ServerTransport {
  handleRequest: RequestListener;
}
interface OfficialClient {
  connect(transport: unknown): Promise<void>;
  listTools(): Promise<{ tools: unknown[] }>;
  callTool(call: { name: string; arguments: object }): Promise<{ isError?: boolean }>;
  close(): Promise<void>;
}

const packages = fetchPackages('@modelcontextprotocol/sdk@1.32.3');
const load = (file: string) => import(packages.path(`@modelcontextprotocol/sdk/dist/esm/${file}`));
/**
 * Importing a path that is computed gives no types, so each class gets its small interface here. A
 * member used below has to be listed there first.
 */
const { McpServer }: { McpServer: Made<OfficialServer> } = await load('server/mcp.js');
const { StreamableHTTPServerTransport }: { StreamableHTTPServerTransport: Made<ServerTransport> } =
  await load('server/streamableHttp.js');
const { Client }: { Client: Made<OfficialClient> } = await load('client/index.js');
const { StreamableHTTPClientTransport }: { StreamableHTTPClientTransport: Made<unknown> } =
  await load('client/streamableHttp.js');

/** What the operation behind both answers: so many sessions. */
const sessionsOf = (count: number) => ({
  sessions: Array.from({ length: count }, (_, number) => ({
    id: randomUUID(),
    title: `Session ${number}`,
    projectPath: '/home/somebody/project',
    mode: 'agent',
    permissionMode: 'ask',
    updatedAt: new Date().toISOString(),
  })),
});
/**
 * Both servers read this variable anew at every call. Assigning it changes what both list, without
 * a restart or a new connection.
 */
let answer = sessionsOf(0);

async function startOfficial(): Promise<string> {
  const server = new McpServer({ name: 'bench', version: '1' });
  // The list goes out twice, as text and as structured content, and is turned into text at every
  // call, so the cost of a call grows with the number of sessions.
  server.registerTool('wexa_session_list', { description: 'List.' }, async () => ({
    content: [{ type: 'text', text: JSON.stringify(answer) }],
    structuredContent: answer,
  }));
  // With a generator for ids the transport keeps a session, and this one transport serves the
  // single client that connects. Answers come as plain JSON instead of an event stream.
  const transport = new StreamableHTTPServerTransport({
    sessionIdGenerator: randomUUID,
    enableJsonResponse: true,
  });
  // Comes before the web server listens, so that the first request already finds the tool.
  await server.connect(transport);
  const web = createServer((request, response) => transport.handleRequest(request, response));
  await new Promise<void>((resolve) => web.listen(0, '127.0.0.1', resolve));
  // The port was left to the system, and is known only once the server listens.
  return `http://127.0.0.1:${(web.address() as AddressInfo).port}/mcp`;
}

async function connect(url: string, token = ''): Promise<OfficialClient> {
  const client = new Client({ name: 'bench', version: '1' });
  // Goes along with every request of the client. The official server as set up here does not look
  // at it.
  const requestInit = { headers: { authorization: `Bearer ${token}` } };
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit }));
  return client;
}

/**
 * Each call waits for the one before, so this measures waiting, not how much a server can do at
 * once.
 */
async function callOften(client: OfficialClient): Promise<void> {
  for (let call = 0; call < CALLS; call += 1) {
    const { isError } = await client.callTool({ name: 'wexa_session_list', arguments: {} });
    // A tool that fails still answers, with this mark, and the promise does not reject. Without
    // the check, quick failures would pass for quick calls.
    if (isError) throw new Error('the call failed');
  }
}

const folder = temporaryFolder();
const ours = await startTestControlServer(folder.path, () => answer);
const official = await connect(await startOfficial());
const client = await connect(ours.connectionInfo.url, ours.connectionInfo.token);
for (const count of [1, 100, 1000]) {
  // Set before the comparison, so both servers list the very same sessions with the same ids.
  answer = sessionsOf(count);
  // A list of 1000 makes every round slow, so it gets five rounds. The shorter lists leave the
  // number to `compare`.
  await compare(
    `${CALLS} calls that list ${count} sessions`,
    {
      'the official server': () => callOften(official),
      ours: () => callOften(client),
    },
    count > 100 ? 5 : undefined,
  );
}
await Promise.all([official.close(), client.close()]);
await ours.dispose();
folder.remove();
packages.remove();
// The web server of the official side is still listening and would keep the process alive.
process.exit();
