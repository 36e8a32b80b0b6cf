import { CodedError } from '#shared/errors';
import type { JsonRecord } from '#shared/values';

/** Carries the messages of one session. It knows nothing of what they say. */
export interface McpTransport {
  /** Settles when the message is on its way (a program), or answered (over the network). */
  send(message: JsonRecord, timeoutMs: number, signal?: AbortSignal): Promise<void>;
  /** Settles when nothing of it is left. Never fails. */
  close(): Promise<void>;
}

export interface McpTransportHandlers {
  onMessage(message: unknown): void;
  /** The session is over, and why. Called once, and not for `close`. */
  onClose(reason: string): void;
}

export const MCP_PROTOCOL_VERSION = '2025-06-18';

/** The parameters of "initialize", the first request to every server. */
export const MCP_INITIALIZE_PARAMS = {
  protocolVersion: MCP_PROTOCOL_VERSION,
  capabilities: {},
  clientInfo: { name: 'Wexa-Desktop', version: '1' },
};

/**
 * The failures of servers have codes of their own beside the common ones: "UNAVAILABLE",
 * "HTTP_ERROR", "HTTP_REDIRECT", "INVALID_RESPONSE" and "MCP_ERROR".
 */
export const mcpError = (code: string, message: string, data?: unknown) =>
  new CodedError(code, message, data);
