import { join } from 'node:path';
import { parse as parseToml } from 'smol-toml';
import { mcpImportId, readForeignServer } from '#main/mcp';
import type { McpServerRecord } from '#shared/host';
import type { ImportSelection, McpImportCandidate } from '#shared/ipc';
import { type JsonRecord, record, trimmed } from '#shared/values';
import { type Findings, joinFindings, problemOf, readWhole } from '../findings.ts';
import { parseJsonDocument } from '../models/drafts.ts';

/** A server that another tool is set up with. */
export interface ServerDraft extends ImportSelection {
  source: McpImportCandidate['source'];
  /** The file that it stands in. */
  path: string;
  label: string;
  /** With the values of its variables and headers; missing for an entry that can't be started. */
  server?: McpServerRecord;
  /** The address of an entry that is reached in another way than over HTTP. */
  foreignAddress?: string;
}

export interface ServerScanOptions {
  home: string;
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
}

/** The tool keeps all that it knows of the user's projects in this file, too. */
const MAX_BYTES = 64 * 1024 * 1024;

interface Place {
  source: ServerDraft['source'];
  /** The first of them that exists counts. */
  paths: string[];
  /** The member that holds the servers by their names. */
  member: 'mcpServers' | 'mcp_servers' | 'mcp';
}

function places({ home, env, platform }: ServerScanOptions, projectPath?: string): Place[] {
  const config = trimmed(env.XDG_CONFIG_HOME) ?? join(home, '.config');
  const applications =
    platform === 'darwin'
      ? join(home, 'Library', 'Application Support')
      : platform === 'win32'
        ? (trimmed(env.APPDATA) ?? join(home, 'AppData', 'Roaming'))
        : config;
  const place = (source: Place['source'], member: Place['member'], ...paths: string[]) => ({
    source,
    member,
    paths,
  });
  return [
    place(
      'claude-desktop',
      'mcpServers',
      join(applications, 'Claude', 'claude_desktop_config.json'),
    ),
    // Of two servers with one name, the settings have the last word.
    place('claude-code', 'mcpServers', join(home, '.claude', 'settings.json')),
    place('claude-code', 'mcpServers', join(home, '.claude.json')),
    place('cursor-global', 'mcpServers', join(home, '.cursor', 'mcp.json')),
    place(
      'opencode',
      'mcp',
      ...['opencode.json', 'opencode.jsonc'].map((name) => join(config, 'opencode', name)),
      join(home, '.opencode.json'),
    ),
    place('codex', 'mcp_servers', join(home, '.codex', 'config.toml')),
    ...(projectPath
      ? [place('cursor-project', 'mcpServers', join(projectPath, '.cursor', 'mcp.json'))]
      : []),
  ];
}

function parse(path: string, text: string): JsonRecord {
  if (path.endsWith('.toml')) return parseToml(text);
  const root = record(parseJsonDocument(text));
  if (!root) throw new Error('It holds no JSON object');
  return root;
}

/** The entry in the words of the other tools: this one has program and arguments in one list. */
function plainEntry(source: Place['source'], entry: JsonRecord): JsonRecord {
  if (source !== 'opencode') return entry;
  const { type: _, command, environment, ...rest } = entry;
  const [program, ...args] = Array.isArray(command) ? command : [command];
  return {
    env: environment,
    ...rest,
    command: program,
    ...(Array.isArray(command) && { args }),
    ...(entry.type === 'remote' && { type: 'http' }),
  };
}

function draftOf(
  { source, path }: Pick<ServerDraft, 'source' | 'path'>,
  [name, entry]: [string, JsonRecord],
  index: number,
): ServerDraft {
  const externalId = mcpImportId(name, index);
  const label = trimmed(entry.label) ?? trimmed(entry.name) ?? (name.trim() || externalId);
  const read = readForeignServer(externalId, { ...plainEntry(source, entry), label });
  const found = { source, externalId, path, label };
  if (typeof read === 'string') return found;
  if (read.transport === 'http' && !/^https?:/i.test(read.url)) {
    return { ...found, foreignAddress: read.url };
  }
  const isOff = entry.disabled === true || entry.enabled === false;
  return { ...found, server: { ...read, enabled: !isOff } };
}

async function readPlace({ source, paths, member }: Place): Promise<Findings<ServerDraft>> {
  for (const path of paths) {
    try {
      const servers = record(parse(path, await readWhole(path, MAX_BYTES))[member]) ?? {};
      const entries = Object.entries(servers).flatMap(([name, value]): [string, JsonRecord][] => {
        const entry = record(value);
        return entry ? [[name, entry]] : [];
      });
      const items = entries.map((entry, index) => draftOf({ source, path }, entry, index));
      return { items, problems: [] };
    } catch (error) {
      const problems = problemOf(path, error);
      if (problems.length > 0) return { items: [], problems };
    }
  }
  return { items: [], problems: [] };
}

/** The servers of all tools, in one order. Of a tool's own, each name counts once. */
export const scanExternalMcp = async (options: ServerScanOptions, projectPath?: string) =>
  joinFindings(await Promise.all(places(options, projectPath).map(readPlace)));
