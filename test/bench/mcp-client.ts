// How long it takes to connect a server, list its tools and call one a thousand times, beside the
// protocol's official client.
import { createMcpServerClient, type McpClientOptions } from '#main/mcp';
import { compare } from '#test/compare';
import { fetchPackages } from '#test/fetched-packages';
import { mcpProgram, startMcpWebServer } from '#test/mcp-server';

const CALLS = 1000;

/** As much of the official client as is used here. */
interface OfficialClient {
  connect(transport: unknown): Promise<void>;
  listTools(): Promise<unknown>;
  callTool(call: { name: string; arguments: object }): Promise<unknown>;
  close(): Promise<void>;
}
type Made<Thing> = new (...options: unknown[]) => Thing;

/**
 * The packages are fetched first, because the dynamic imports below read their modules from that
 * folder. The types of what they export are therefore stated by hand.
 */
const packages = fetchPackages('@modelcontextprotocol/sdk@1.32.3');
const load = (file: string) => import(packages.path(`@modelcontextprotocol/sdk/dist/esm/${file}`));
const { Client }: { Client: Made<OfficialClient> } = await load('client/index.js');
const { StdioClientTransport }: { StdioClientTransport: Made<unknown> } =
  await load('client/stdio.js');
const { StreamableHTTPClientTransport }: { StreamableHTTPClientTransport: Made<unknown> } =
  await load('client/streamableHttp.js');

/**
 * One run is a whole life of a client: connect, list, the calls strictly one after another, then a
 * close that is waited for. The transport must be new for each run.
 */
async function useOfficial(transport: unknown): Promise<void> {
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(transport);
  await client.listTools();
  for (let call = 0; call < CALLS; call += 1) {
    await client.callTool({ name: 'echo', arguments: { text: 'hello' } });
  }
  await client.close();
}

async function useOurs(server: McpClientOptions['server']): Promise<void> {
  const client = createMcpServerClient({ server, commandPolicy: 'trusted' });
  await client.connect();
  for (let call = 0; call < CALLS; call += 1) await client.callTool('echo', { text: 'hello' });
  // The run ends once the close has been started, as its promise is not waited for.
  void client.close();
}

const program = mcpProgram();
const work = `handshake, list and ${CALLS} calls`;
// Both ways make their client inside the callback, so starting the program and shaking hands count
// in every run.
await compare(`${work} of a program`, {
  'the official client': () => useOfficial(new StdioClientTransport(program)),
  ours: () => useOurs({ id: 'bench', ...program }),
});
// The first round starts a server without habits, the second passes the habit and names it in the
// title.
for (const habit of [undefined, 'streams-shortly'] as const) {
  const server = await startMcpWebServer(habit ? [habit] : []);
  const { url } = server;
  await compare(`${work} over HTTP${habit ? ', answered by events' : ''}`, {
    'the official client': () => useOfficial(new StreamableHTTPClientTransport(new URL(url))),
    ours: () => useOurs({ id: 'bench', transport: 'http', url }),
  });
  // Each round has a server of its own, so it is closed before the next one starts.
  server.close();
}
packages.remove();
