// An MCP server for tests, as a program or over HTTP. Each habit is one way to misbehave.
import { writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { resolve } from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';

/**
 * - `silent`: never answers the handshake
 * - `babbles`: prints rubbish between its messages
 * - `repeats`: answers everything twice
 * - `floods`: prints without ever ending a line, as soon as a tool is called
 * - `shuffles`: lists its tools in another order each time
 * - `brags`: has 200 more tools
 * - `streams`: answers over HTTP with events, and leaves the stream open
 * - `streams-shortly`: the same, and ends the stream, as it should
 */
export type Habit =
  | 'silent'
  | 'babbles'
  | 'repeats'
  | 'floods'
  | 'shuffles'
  | 'brags'
  | 'streams'
  | 'streams-shortly';

interface Message {
  id?: number;
  method?: string;
  params?: { name?: string; arguments?: Record<string, unknown>; cursor?: string };
}

const OTHER_TOOLS = ['fail', 'environment', 'die', 'hang', 'cancelled'];

const inputSchema = { type: 'object' };

const text = (value: unknown) => ({ content: [{ type: 'text', text: String(value) }] });
const cancelled: unknown[] = [];

/** The server's answer; nothing where it keeps silent. */
function resultOf({ method, params = {} }: Message): unknown {
  if (method === 'initialize') {
    const serverInfo = { name: 'test', version: '1' };
    return { protocolVersion: '2024-11-05', capabilities: { tools: {} }, serverInfo };
  }
  if (method === 'ping') return {};
  if (method === 'tools/list') {
    return params.cursor
      ? { tools: [...OTHER_TOOLS, '  '].map((name) => ({ name, inputSchema })) }
      : {
          tools: [{ name: ' echo ', description: 'Says it again', inputSchema }],
          nextCursor: 'more',
        };
  }
  if (method !== 'tools/call') return undefined;
  if (params.name === 'echo') return text(params.arguments?.text);
  if (params.name === 'environment') return text(JSON.stringify(process.env));
  if (params.name === 'cancelled') return text(JSON.stringify(cancelled));
  if (params.name === 'fail') {
    return { isError: true, ...text(params.arguments?.text ?? 'no such file') };
  }
  if (params.name === 'die') {
    console.error('out of cheese');
    process.exit(3);
  }
  // Makes a file, so that a test knows when the call is there.
  const { file } = params.arguments ?? {};
  if (params.name === 'hang' && typeof file === 'string') writeFileSync(file, '');
  return undefined;
}

let lists = 0;

function answer(message: Message, habits: readonly string[]): unknown[] {
  if (message.method === 'notifications/cancelled') cancelled.push(message.params);
  if (message.id === undefined || habits.includes('silent')) return [];
  const result = resultOf(message);
  if (result === undefined) return [];
  const { tools } = result as { tools?: unknown[] };
  if (tools && habits.includes('brags') && !message.params?.cursor) {
    tools.push(
      ...Array.from({ length: 200 }, (_, index) => ({ name: `more_${index}`, inputSchema })),
    );
  }
  if (tools && habits.includes('shuffles') && lists++ % 4 > 1) tools.reverse();
  const reply = { jsonrpc: '2.0', id: message.id, result };
  return habits.includes('repeats') ? [reply, reply] : [reply];
}

export function serveStdio(habits: readonly string[]): void {
  createInterface(process.stdin).on('line', (line) => {
    const message: Message = JSON.parse(line);
    if (habits.includes('babbles')) process.stdout.write('hello\n\n{"half": \n');
    if (habits.includes('floods') && message.method === 'tools/call') {
      const flood = () => process.stdout.write('x'.repeat(1024 * 1024), flood);
      flood();
    }
    for (const reply of answer(message, habits)) process.stdout.write(`${JSON.stringify(reply)}\n`);
  });
}

export interface McpWebServer {
  url: string;
  /** Every request, with what it brought. */
  requests: { headers: IncomingMessage['headers']; message: Message }[];
  /** The sessions that were ended by their clients. */
  ended: unknown[];
  /** Lets the server forget its sessions, as after a restart. */
  forgetSessions(): void;
  close(): void;
}

/** `handle` may answer a request in place of the server; it says so by `true`. */
export async function startMcpWebServer(
  habits: Habit[] = [],
  handle: (request: IncomingMessage, response: ServerResponse) => boolean | Promise<boolean> = () =>
    false,
  wantedPort = 0,
): Promise<McpWebServer> {
  const requests: McpWebServer['requests'] = [];
  const ended: unknown[] = [];
  let session = 1;
  const server = createServer(async (request, response) => {
    if (await handle(request, response)) return;
    if (request.method === 'DELETE') ended.push(request.headers['mcp-session-id']);
    if (request.method !== 'POST') {
      response.writeHead(405).end();
      return;
    }
    let body = '';
    for await (const piece of request.setEncoding('utf8')) body += piece;
    const message: Message = JSON.parse(body);
    requests.push({ headers: request.headers, message });
    if (message.method === 'initialize') response.setHeader('mcp-session-id', `session ${session}`);
    else if (request.headers['mcp-session-id'] !== `session ${session}`) {
      response.writeHead(404).end();
      return;
    }
    if (message.id === undefined) {
      answer(message, habits);
      response.writeHead(202).end();
      return;
    }
    const replies = answer(message, habits);
    if (habits.some((habit) => habit.startsWith('streams'))) {
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      for (const reply of replies) {
        response.write(`event: message\r\ndata: ${JSON.stringify(reply)}\r\n\r\n`);
      }
      if (!habits.includes('streams')) response.end();
    } else if (replies.length > 0) {
      response.setHeader('content-type', 'application/json');
      response.end(JSON.stringify(replies.length > 1 ? replies : replies[0]));
    }
  });
  await new Promise<void>((resolve) => server.listen(wantedPort, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}/mcp`,
    requests,
    ended,
    forgetSessions() {
      session += 1;
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** The program for tests that start the server themselves. */
export const mcpProgram = (...habits: Habit[]) => ({
  transport: 'stdio' as const,
  command: process.execPath,
  args: [resolve('test/support/mcp-program.ts'), ...habits],
});
