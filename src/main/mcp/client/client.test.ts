import { afterEach, describe, expect, it, vi } from 'vitest';
import { type Habit, type McpWebServer, mcpProgram, startMcpWebServer } from '#test/mcp-server';
import { createMcpServerClient, type McpAuditEntry, type McpServerClient } from './client.ts';

const open: { close(): void }[] = [];
const ending = <Thing extends { close(): void }>(thing: Thing) => {
  open.push(thing);
  return thing;
};
afterEach(() => {
  for (const thing of open.splice(0)) thing.close();
});

function startProgram(habits: Habit[] = [], options = {}) {
  const audit: McpAuditEntry[] = [];
  const client = ending(
    createMcpServerClient({
      server: { id: 'files', ...mcpProgram(...habits) },
      commandPolicy: 'trusted',
      audit: (entry) => audit.push(entry),
      ...options,
    }),
  );
  return { client, audit };
}

const connectTo = ({ url }: McpWebServer, values = {}) =>
  ending(createMcpServerClient({ server: { id: 'web', transport: 'http', url }, values }));

const saying = (text: string) => ({ content: [{ type: 'text', text }] });
const textOf = (result: unknown) => (result as ReturnType<typeof saying>).content[0]?.text ?? '';

describe('a server, whichever way it is reached', () => {
  const ways: [string, () => Promise<McpServerClient>][] = [
    ['a program', async () => startProgram().client],
    ['a program that prints rubbish', async () => startProgram(['babbles']).client],
    ['a program that answers twice', async () => startProgram(['repeats']).client],
    ['an address', async () => connectTo(ending(await startMcpWebServer()))],
    [
      'an address that answers twice',
      async () => connectTo(ending(await startMcpWebServer(['repeats']))),
    ],
    [
      'an address that leaves its streams open',
      async () => connectTo(ending(await startMcpWebServer(['streams']))),
    ],
  ];

  it.each(ways)('%s lists its tools and runs them', async (_, start) => {
    const client = await start();
    const [tools, again] = await Promise.all([client.connect(), client.connect()]);
    const inputSchema = { type: 'object' };
    expect(tools.slice(0, 2)).toEqual([
      { name: 'echo', description: 'Says it again', inputSchema },
      { name: 'fail', inputSchema },
    ]);
    expect(tools).toHaveLength(6);
    expect(again).toBe(tools);
    const texts = ['a', 'b\n', 'ü'.repeat(100_000)];
    const results = texts.map((text) => client.callTool('echo', { text }));
    expect(await Promise.all(results)).toEqual(texts.map(saying));
    await expect(client.callTool('fail')).rejects.toMatchObject({
      errorCode: 'TOOL_FAILED',
      message: 'no such file',
    });
    // Programs say at the end what went wrong.
    const output = `${'ok\n'.repeat(1000)}FAILED: sum`;
    await expect(client.callTool('fail', { text: output })).rejects.toThrow(output);
    await client.ping();
  });
});

describe('a server that fails', () => {
  it('dies in a call: the call says why, and the next one starts it anew', async () => {
    const { client, audit } = startProgram();
    await expect(client.callTool('die')).rejects.toMatchObject({
      errorCode: 'UNAVAILABLE',
      message: 'mcp server exited with code 3: out of cheese',
    });
    expect(client.getTools()).toBeUndefined();
    expect(await client.callTool('echo', { text: 'back' })).toEqual(saying('back'));
    expect(audit.map(({ api, ok, tool }) => [api, ok, tool])).toEqual([
      ['plugin.mcp.connect', true, undefined],
      ['plugin.mcp.call', false, 'die'],
      ['plugin.mcp.connect', true, undefined],
      ['plugin.mcp.call', true, 'echo'],
    ]);
  });

  it.each([
    ["import('no-such-package')", "Cannot find package 'no-such-package'"],
    ["console.log('Run me with --key'); process.exit(1)", 'Run me with --key'],
    [
      "console.error('Reason', 'Advice. '.repeat(500), 'Last words'); process.exit(1)",
      /: Reason Advice.*….*Last words$/,
    ],
  ])('cannot start, and says why: %s', async (script, reason) => {
    const program = {
      transport: 'stdio',
      command: process.execPath,
      args: ['-e', script],
    } as const;
    const { client } = startProgram([], { server: { id: 'broken', ...program } });
    const { message } = await client.connect().catch((error) => error);
    expect(message).toMatch(reason);
    expect(message.length).toBeLessThan(500);
  });

  it.each([
    ['text/event-stream', '', 'mcp server did not answer'],
    ['application/json', '{"id":null,"error":{"message":"Parse error"}}', 'Parse error'],
  ])('ends its reply without an answer (%s)', async (type, body, message) => {
    const server = await startMcpWebServer([], (_, response) => {
      response.writeHead(200, { 'content-type': type }).end(body);
      return true;
    });
    await expect(connectTo(ending(server)).connect()).rejects.toThrow(message);
  });

  it('floods: it is ended, whatever it still prints', async () => {
    const { client } = startProgram(['floods']);
    await expect(client.callTool('echo')).rejects.toThrow('mcp server sent an oversized message');
  });

  it('sends more than anybody wants to read: the call fails, and others go on', async () => {
    const server = ending(
      await startMcpWebServer([], (request, response) => {
        if (request.headers['x-flood'] === undefined) return false;
        const flood = (error?: Error | null) =>
          error || response.write('x'.repeat(1024 * 1024), flood);
        flood();
        return true;
      }),
    );
    const flooding = connectTo(server, { 'x-flood': 'yes' });
    await expect(flooding.connect()).rejects.toMatchObject({ errorCode: 'LIMIT_EXCEEDED' });
    expect(await connectTo(server).connect()).toHaveLength(6);
  });

  it('hangs in its handshake: the connection fails in time', async () => {
    const { client } = startProgram(['silent'], { connectTimeoutMs: 300 });
    await expect(client.callTool('echo')).rejects.toMatchObject({
      errorCode: 'TIMEOUT',
      message: 'mcp initialize timed out after 300ms',
    });
  });

  it('does not exist', async () => {
    const server = { id: 'x', transport: 'stdio', command: 'no-such-program' } as const;
    const client = ending(createMcpServerClient({ server }));
    await expect(client.connect()).rejects.toThrow(
      'command not found: no-such-program. Install it or add it to PATH.',
    );
  });

  it('forgets its session: the call is asked again in a new one', async () => {
    const server = ending(await startMcpWebServer());
    const client = connectTo(server);
    await client.connect();
    server.forgetSessions();
    const results = ['a', 'b'].map((text) => client.callTool('echo', { text }));
    expect(await Promise.all(results)).toEqual([saying('a'), saying('b')]);
    const handshakes = server.requests.filter(({ message }) => message.method === 'initialize');
    expect(handshakes).toHaveLength(2);
  });
});

describe('a cancelled call', () => {
  it('ends at once and tells the server, which goes on for others', async () => {
    const { client } = startProgram();
    await client.connect();
    const stop = new AbortController();
    const call = client.callTool('hang', {}, stop.signal);
    await client.ping();
    stop.abort();
    await expect(call).rejects.toMatchObject({ errorCode: 'TOOL_ABORTED' });
    const told = textOf(await client.callTool('cancelled'));
    expect(JSON.parse(told)).toEqual([{ requestId: expect.any(Number), reason: 'cancelled' }]);
  });

  it('while it connects leaves the connection to others', async () => {
    const { client } = startProgram();
    const stop = new AbortController();
    const call = client.callTool('echo', {}, stop.signal);
    stop.abort();
    await expect(call).rejects.toMatchObject({ errorCode: 'TOOL_ABORTED' });
    expect(await client.connect()).toHaveLength(6);
  });
});

describe('what a server learns', () => {
  afterEach(() => void vi.unstubAllEnvs());

  it('of the environment is what it needs, and its own variables', async () => {
    vi.stubEnv('SOME_API_KEY', 'secret');
    vi.stubEnv('HTTPS_PROXY', 'http://user:secret@proxy');
    const { client } = startProgram([], { values: { TOKEN: 'own' }, pluginId: 'notes' });
    const environment = textOf(await client.callTool('environment'));
    expect(environment).not.toContain('secret');
    expect(JSON.parse(environment)).toMatchObject({
      TOKEN: 'own',
      WEXA_PLUGIN_ID: 'notes',
      ...(process.env.HOME && { HOME: process.env.HOME }),
    });
  });

  it('over HTTP is when its session ends', async () => {
    const server = ending(await startMcpWebServer());
    const client = connectTo(server);
    await client.connect();
    await client.close();
    expect(server.ended).toEqual(['session 1']);
  });

  it('of headers and session stays with it after a redirect', async () => {
    const elsewhere = ending(await startMcpWebServer());
    let redirects = false;
    const server = ending(
      await startMcpWebServer([], (_, response) => {
        if (redirects) response.writeHead(307, { location: elsewhere.url }).end();
        return redirects;
      }),
    );
    const client = connectTo(server, { authorization: 'Bearer secret' });
    await client.connect();
    expect(server.requests.at(-1)?.headers).toMatchObject({
      authorization: 'Bearer secret',
      'mcp-session-id': 'session 1',
    });
    redirects = true;
    await client.callTool('echo').catch(() => {});
    expect(elsewhere.requests.length).toBeGreaterThan(0);
    for (const { headers } of elsewhere.requests) {
      expect(headers).not.toHaveProperty('authorization');
      expect(headers).not.toHaveProperty('mcp-session-id');
    }
  });
});
