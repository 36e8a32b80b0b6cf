import { type KeyValuePair, pairsToRecord, recordToPairs } from '#renderer/kit';
import type { McpServerRecord } from '#shared/host';
import type { ActivationScope } from '#shared/projects';
import type { TextKey } from '#shared/texts';
import { joinCommandArgs, splitCommandArgs } from './command-args.ts';

/** A server as its form has it: with the fields of both transports, so that one can go back. */
export interface McpServerDraft {
  id: string;
  label: string;
  description: string;
  transport: 'stdio' | 'http';
  command: string;
  /** All of them on one line. */
  args: string;
  env: KeyValuePair[];
  url: string;
  headers: KeyValuePair[];
  enabled: boolean;
}

export const emptyMcpDraft: McpServerDraft = {
  id: '',
  label: '',
  description: '',
  transport: 'stdio',
  command: 'npx',
  args: '',
  env: [],
  url: '',
  headers: [],
  enabled: true,
};

export function mcpDraftFromRecord(server: McpServerRecord): McpServerDraft {
  const { id, label, description = '', transport, enabled } = server;
  const common = {
    ...emptyMcpDraft,
    id,
    label,
    description,
    transport,
    enabled: enabled === true,
  };
  return server.transport === 'http'
    ? { ...common, command: '', url: server.url, headers: recordToPairs(server.headers) }
    : {
        ...common,
        command: server.command,
        args: joinCommandArgs(server.args ?? []),
        env: recordToPairs(server.env),
      };
}

/**
 * The server as it is saved, with the fields of its own transport only. `before` is what it was
 * when the form was opened: a line of arguments that nobody has touched stands for just those.
 */
export function mcpDraftToRecord(
  draft: McpServerDraft,
  scope: ActivationScope,
  before?: McpServerRecord,
): McpServerRecord {
  const id = draft.id.trim();
  const description = draft.description.trim();
  const common = {
    id,
    label: draft.label.trim() || id,
    ...(description && { description }),
    enabled: draft.enabled,
    scope,
  };
  const stored = before?.transport === 'stdio' ? (before.args ?? []) : [];
  return draft.transport === 'http'
    ? {
        ...common,
        transport: 'http',
        url: draft.url.trim(),
        headers: pairsToRecord(draft.headers),
      }
    : {
        ...common,
        transport: 'stdio',
        command: draft.command.trim(),
        args: draft.args === joinCommandArgs(stored) ? stored : splitCommandArgs(draft.args),
        env: pairsToRecord(draft.env),
      };
}

export const MCP_LAUNCHER_PRESETS = ['npx', 'uvx'] as const;
export type McpLauncher = (typeof MCP_LAUNCHER_PRESETS)[number] | 'custom';

export const launcherPreset = (command: string): McpLauncher =>
  MCP_LAUNCHER_PRESETS.find((launcher) => launcher === command.trim().toLowerCase()) ?? 'custom';

/** The id that a name suggests; empty where it would not begin with a letter. */
export function mcpIdFromName(name: string): string {
  const plain = name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-');
  const id = plain.replace(/^-+|(?<!-)-+$/g, '').slice(0, 64);
  return /^[a-z]/.test(id) ? id : '';
}

/** The first fault that keeps the server from being saved. */
export function validateMcpDraft(draft: McpServerDraft): TextKey | undefined {
  const [id, url] = [draft.id.trim(), draft.url.trim()];
  if (!id) return 'extensions.mcp.errorId';
  if (!/^[a-z][\w-]{0,63}$/i.test(id)) return 'extensions.mcp.errorIdShape';
  if (draft.transport === 'stdio') {
    if (!draft.command.trim()) return 'extensions.mcp.errorCommand';
    return draft.command.includes('..') ? 'extensions.mcp.errorCommandDots' : undefined;
  }
  if (!url) return 'extensions.mcp.errorUrl';
  const protocol = URL.parse(url)?.protocol;
  if (!protocol) return 'extensions.mcp.errorUrlShape';
  return /^https?:$/.test(protocol) ? undefined : 'extensions.mcp.errorUrlScheme';
}

/** Whether others could read what is sent there: not encrypted, and not on this machine. */
export function isInsecureHttpUrl(address: string): boolean {
  const url = URL.parse(address.trim());
  if (url?.protocol !== 'http:') return false;
  const host = url.hostname.replace(/^\[|\]$/g, '').toLowerCase();
  return host !== 'localhost' && host !== '::1' && !/^127(?:\.\d{1,3}){3}$/.test(host);
}
