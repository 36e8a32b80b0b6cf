import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A request to the model, as far as tests look at it. */
export interface ModelCall {
  headers: Record<string, string | string[] | undefined>;
  body: {
    model: string;
    messages: {
      role: string;
      content: unknown;
      tool_calls?: { id: string; function: { name: string; arguments: string } }[];
      tool_call_id?: string;
      reasoning_content?: string;
    }[];
    tools?: { function: { name: string } }[];
    [member: string]: unknown;
  };
}

/** One answer of the model: it writes to the open response, and ends it unless it wants to hang. */
export type ModelAnswer = (response: ServerResponse, call: ModelCall) => void | Promise<void>;

export interface ScriptedModel {
  baseUrl: string;
  calls: ModelCall[];
  /** Answers that are given in this order, one a request. */
  script(...answers: ModelAnswer[]): void;
  /** Drops the calls and what is left of the script. */
  forget(): void;
  close(): Promise<void>;
}

const chunk = (delta: object, finish: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason: finish }],
});

export function send(response: ServerResponse, ...events: unknown[]): void {
  if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' });
  for (const event of events) {
    response.write(`data: ${typeof event === 'string' ? event : JSON.stringify(event)}\n\n`);
  }
}

export const piece = (text: string) => chunk({ content: text });
export const thought = (text: string) => chunk({ reasoning_content: text });

export const usage = (prompt: number, completion: number, more: object = {}) => ({
  choices: [],
  usage: { prompt_tokens: prompt, completion_tokens: completion, ...more },
});

/** A whole reply of text, in pieces. */
export function says(...texts: string[]): ModelAnswer {
  return (response) => {
    send(response, ...texts.map(piece), chunk({}, 'stop'), usage(10, 5), '[DONE]');
    response.end();
  };
}

/** A reply that calls tools, all at once. */
export function callsTools(...tools: { name: string; args?: object | string }[]): ModelAnswer {
  return (response) => {
    for (const [index, { name, args = {} }] of tools.entries()) {
      const text = typeof args === 'string' ? args : JSON.stringify(args);
      const half = Math.ceil(text.length / 2);
      send(
        response,
        chunk({ tool_calls: [{ index, id: `c${index}`, function: { name, arguments: '' } }] }),
        chunk({ tool_calls: [{ index, function: { arguments: text.slice(0, half) } }] }),
        chunk({ tool_calls: [{ index, function: { arguments: text.slice(half) } }] }),
      );
    }
    send(response, chunk({}, 'tool_calls'), usage(10, 5), '[DONE]');
    response.end();
  };
}

export function refuses(
  status: number,
  error: object,
  headers: Record<string, string> = {},
): ModelAnswer {
  return (response) => {
    response.writeHead(status, { 'content-type': 'application/json', ...headers });
    response.end(JSON.stringify({ error }));
  };
}

/** An OpenAI-style service on loopback that says what it is told to. */
export async function startScriptedModel(): Promise<ScriptedModel> {
  const calls: ModelCall[] = [];
  const answers: ModelAnswer[] = [];
  const server = createServer(async (request, response) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part);
    const call = { headers: request.headers, body: JSON.parse(Buffer.concat(parts).toString()) };
    calls.push(call);
    const answer = answers.shift() ?? refuses(500, { message: 'The script has ended' });
    await answer(response, call);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    calls,
    script: (...next) => void answers.push(...next),
    forget() {
      calls.length = 0;
      answers.length = 0;
    },
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
