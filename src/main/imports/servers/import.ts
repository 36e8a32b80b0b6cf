import { homedir } from 'node:os';
import process from 'node:process';
import type { Logger } from '#main/log';
import { targetLine } from '#shared/catalogues';
import type { HostClient } from '#shared/host';
import type { ImportCounts, McpImportCandidate, RequestAnswer } from '#shared/ipc';
import { LatestScan } from '../latest-scan.ts';
import { type ServerDraft, type ServerScanOptions, scanExternalMcp } from './scan.ts';

export interface ServerImportOptions extends Partial<ServerScanOptions> {
  logger: Pick<Logger, 'app'>;
}

/** The page's view of a server. Addresses and arguments may hold keys, but also say what it is. */
function candidateOf({ server, label, foreignAddress, ...found }: ServerDraft): McpImportCandidate {
  const { description } = server ?? {};
  return {
    ...found,
    label,
    ...(description && { description }),
    transport: server?.transport ?? (foreignAddress ? 'http' : 'stdio'),
    target: server ? targetLine(server) : (foreignAddress ?? ''),
    ...(foreignAddress && { isForeign: true as const }),
  };
}

/** Takes over the MCP servers that other tools are set up with. */
export function createServerImport({
  logger,
  home = homedir(),
  env = process.env,
  platform = process.platform,
}: ServerImportOptions) {
  const latest = new LatestScan<ServerDraft>('server', 'plugin', logger);

  const readKnown = async (host: HostClient) =>
    new Set((await host.call('mcp.list')).servers.map(({ id }) => id));

  return {
    /** Without host-core, nothing counts as known. */
    async scan(
      host: HostClient | null,
      projectPath?: string,
    ): Promise<RequestAnswer<'mcpImportScan'>> {
      const { items, problems } = await scanExternalMcp({ home, env, platform }, projectPath);
      const known = await (host && readKnown(host).catch(() => undefined));
      const servers = latest.replace(items).map((draft) => ({
        ...candidateOf(draft),
        ...(known?.has(draft.externalId) && { isKnown: true as const }),
      }));
      return { servers, problems };
    },

    /** A server whose name the user has given to another one stays behind. */
    async run(host: HostClient, selections: unknown): Promise<ImportCounts> {
      const known = await readKnown(host);
      return latest.run(selections, {
        nameOf: ({ label }) => label,
        async take({ server, foreignAddress }) {
          if (foreignAddress) throw new Error(`${foreignAddress} is no address of HTTP`);
          if (!server) throw new Error('It names neither a program nor an address');
          if (known.has(server.id)) return false;
          known.add(server.id);
          await host.call('mcp.upsert', { server });
          return true;
        },
      });
    },
  };
}
