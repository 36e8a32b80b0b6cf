import { type JsonRecord, record, recordsOf } from '#shared/values';
import { mcpError } from './transport.ts';

/** A tool as its server describes it. */
export interface McpToolInfo {
  name: string;
  description?: string;
  /** JSON schema of the arguments, not looked into. */
  inputSchema?: unknown;
}

const MAX_TOOL_PAGES = 100;
const MAX_MCP_TOOLS_PER_SERVER = 2048;
/**
 * Characters of all tools together, as JSON. They go along with each prompt, and hardly any model
 * could read more.
 */
const MAX_LENGTH = 512 * 1024;

type Ask = (params: JsonRecord, timeoutMs: number) => Promise<unknown>;

export interface ToolListLimits {
  connectTimeoutMs: number;
  /** For all pages together. */
  discoveryTimeoutMs: number;
}

function toolsOn(page: JsonRecord | undefined): McpToolInfo[] {
  return recordsOf(page?.tools).flatMap(({ name, description, inputSchema }) => {
    const plain = typeof name === 'string' ? name.trim() : '';
    if (plain === '') return [];
    return {
      name: plain,
      ...(typeof description === 'string' && { description }),
      ...(inputSchema !== undefined && { inputSchema }),
    };
  });
}

/** All pages of a server's tools. A server that goes on without end gives none. */
export async function listTools(
  ask: Ask,
  { connectTimeoutMs, discoveryTimeoutMs }: ToolListLimits,
): Promise<McpToolInfo[]> {
  const end = Date.now() + discoveryTimeoutMs;
  const tools: McpToolInfo[] = [];
  const seen = new Set<string>();
  const soFar = () => `(${tools.length} tools so far)`;
  let cursor: string | undefined;
  let length = 0;
  for (let page = 0; ; page += 1) {
    if (page === MAX_TOOL_PAGES) {
      throw mcpError(
        'LIMIT_EXCEEDED',
        `mcp tools/list exceeded ${MAX_TOOL_PAGES} pages ${soFar()}`,
      );
    }
    const leftMs = end - Date.now();
    if (leftMs <= 0) {
      throw mcpError('TIMEOUT', `mcp tools/list did not finish inside its budget ${soFar()}`);
    }
    const answer = record(await ask(cursor ? { cursor } : {}, Math.min(connectTimeoutMs, leftMs)));
    const found = toolsOn(answer);
    tools.push(...found);
    if (tools.length > MAX_MCP_TOOLS_PER_SERVER) {
      throw mcpError(
        'LIMIT_EXCEEDED',
        `mcp server advertises more than ${MAX_MCP_TOOLS_PER_SERVER} tools`,
      );
    }
    length += JSON.stringify(found).length;
    if (length > MAX_LENGTH) {
      throw mcpError(
        'LIMIT_EXCEEDED',
        `mcp server describes its tools in more than ${MAX_LENGTH} characters`,
      );
    }
    const next = answer?.nextCursor;
    if (next === undefined || next === null || next === '') return tools;
    if (typeof next !== 'string') {
      throw mcpError('INVALID_RESPONSE', 'mcp server returned a non-string tools/list cursor');
    }
    if (seen.has(next)) {
      throw mcpError('INVALID_RESPONSE', 'mcp server repeated a tools/list cursor');
    }
    seen.add(next);
    cursor = next;
  }
}
