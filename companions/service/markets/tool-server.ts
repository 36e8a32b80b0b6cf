/*
 * Answers single JSON-RPC messages over HTTP on behalf of a list of tools. The body is checked
 * against a schema, turned into a result by its method name and sent back under the id it came
 * with. A tool adds its description to the listing and its run function to a call.
 */
import * as z from 'zod';
import { type Exchange, readJson, sendJson } from '../http.ts';

export interface ServedTool {
  name: string;
  description: string;
  /** The names of its arguments, which are texts, with what they are for. */
  takes: Record<string, string>;
  run(given: Record<string, string>): string | Promise<string>;
}

const message = z.object({
  id: z.union([z.number(), z.string()]).optional(),
  method: z.string(),
  params: z
    .object({
      name: z.string().optional(),
      arguments: z.record(z.string(), z.unknown()).optional(),
    })
    .optional(),
});

const described = ({ name, description, takes }: ServedTool) => ({
  name,
  description,
  inputSchema: {
    type: 'object',
    properties: Object.fromEntries(
      Object.entries(takes).map(([key, text]) => [key, { type: 'string', description: text }]),
    ),
    required: Object.keys(takes),
  },
});

async function resultOf(
  { method, params = {} }: z.output<typeof message>,
  tools: readonly ServedTool[],
): Promise<unknown> {
  if (method === 'initialize') {
    return { protocolVersion: '2025-06-18', capabilities: { tools: {} } };
  }
  if (method === 'tools/list') return { tools: tools.map(described) };
  // Other methods match no tool here, so they get an empty result, just as a call of an unknown
  // name does.
  const tool = tools.find(({ name }) => method === 'tools/call' && name === params.name);
  if (!tool) return {};
  // Only declared arguments reach the tool, each as a string: 5 becomes "5", and a missing one
  // becomes "".
  const given = Object.keys(tool.takes).map((key) => [key, String(params.arguments?.[key] ?? '')]);
  return { content: [{ type: 'text', text: await tool.run(Object.fromEntries(given)) }] };
}

/** Answers one message to an MCP server that has these tools. */
export async function serveTools(
  { request, response }: Exchange,
  tools: readonly ServedTool[],
): Promise<void> {
  const asked = message.parse(await readJson(request));
  // A message without an id expects no result: it gets 202 and its method is not looked at.
  if (asked.id === undefined) response.writeHead(202).end();
  else
    sendJson(response, 200, { jsonrpc: '2.0', id: asked.id, result: await resultOf(asked, tools) });
}
