/*
 * Maps one JSON-RPC method and its params to a reply, whatever transport brought the request. The
 * tools are indexed by name once, when the protocol is created, and no state is kept between
 * requests. A tool that throws still gives an ordinary result, marked as an error, whereas an
 * unknown tool or method gives an RPC error.
 */
import { type JsonRecord, trimmed } from '#shared/values';
import { errorInfo, toolResult } from './results.ts';
import type { ControlTool } from './tools.ts';

/** The protocol's versions that are spoken, the preferred one first. */
export const MCP_COMPATIBLE_PROTOCOL_VERSIONS: readonly string[] = ['2025-06-18', '2025-03-26'];

export const MCP_SERVER_NAME = 'wexa-desktop';

const INSTRUCTIONS =
  'Local Wexa-Desktop control plane. Named tools cover project/session/Agent/workspace. Dangerous operations, including session/configure permissionMode, require confirm=true. confirm is an agent acknowledgement, not a desktop user prompt. Poll wexa_session_get or wexa_agent_status for turn progress; this server does not stream SSE.';

export interface RpcReply {
  jsonrpc: '2.0';
  id: unknown;
  result?: unknown;
  error?: { code: number; message: string; data?: unknown };
}

const RPC_CODES = {
  unreadable: -32700,
  invalid: -32600,
  unknownMethod: -32601,
  unknownTool: -32602,
  internal: -32603,
};

/**
 * An undefined id becomes null, because JSON would otherwise drop the member. The same goes for
 * `data`, which is added only when it is given.
 */
export const rpcError = (
  id: unknown,
  reason: keyof typeof RPC_CODES,
  message: string,
  data?: unknown,
): RpcReply => ({
  jsonrpc: '2.0',
  id: id ?? null,
  error: { code: RPC_CODES[reason], message, ...(data !== undefined && { data }) },
});

/** Answers a request, whatever has carried it here; nothing where the client expects none. */
export type AnswerRequest = (
  id: unknown,
  method: string,
  params: JsonRecord,
) => Promise<RpcReply | undefined>;

export function createProtocol(options: {
  tools: readonly ControlTool[];
  version: string;
}): AnswerRequest {
  const tools = new Map(options.tools.map((tool) => [tool.name, tool]));
  // Everything except `execute` is sent to clients, so a member added to ControlTool is published
  // by tools/list as well.
  const toolsList = options.tools.map(({ execute: _, ...tool }) => tool);

  function initialize({ protocolVersion }: JsonRecord) {
    // A version that is missing or not in the list gets the preferred one: '2025-03-26' is echoed,
    // '2024-01-01' is answered with '2025-06-18'.
    const wanted = trimmed(protocolVersion) ?? '';
    return {
      protocolVersion: MCP_COMPATIBLE_PROTOCOL_VERSIONS.includes(wanted)
        ? wanted
        : MCP_COMPATIBLE_PROTOCOL_VERSIONS[0],
      capabilities: { tools: { listChanged: false } },
      serverInfo: { name: MCP_SERVER_NAME, version: options.version },
      instructions: INSTRUCTIONS,
    };
  }

  /** A failure is a result, too: the agent behind the client is to read it. */
  async function call(tool: ControlTool, input: unknown) {
    try {
      // The await has to stay inside the try: a promise returned as it is would reject past the
      // catch and reach the caller as a failure.
      return toolResult(await tool.execute(input ?? {}));
    } catch (error) {
      return toolResult({ ok: false, error: errorInfo(error) }, true);
    }
  }

  return async (id, method, params) => {
    const reply = (result: unknown): RpcReply => ({ jsonrpc: '2.0', id, result });
    switch (method) {
      case 'initialize':
        return reply(initialize(params));
      // A notification expects no answer, and undefined tells the caller that there is none to
      // send.
      case 'notifications/initialized':
        return undefined;
      case 'ping':
      case 'logging/setLevel':
        return reply({});
      case 'tools/list':
        return reply({ tools: toolsList });
      case 'resources/list':
        return reply({ resources: [] });
      case 'tools/call': {
        const name = typeof params.name === 'string' ? params.name : '';
        const tool = tools.get(name);
        return tool
          ? reply(await call(tool, params.arguments))
          : rpcError(id, 'unknownTool', `unknown tool: ${name}`);
      }
      case '':
        return rpcError(id, 'invalid', 'method is required');
      default:
        return rpcError(id, 'unknownMethod', `method not found: ${method}`);
    }
  };
}
