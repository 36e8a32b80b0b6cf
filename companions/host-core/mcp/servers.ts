import * as z from 'zod';
import { CodedError } from '#shared/errors';
import {
  isMarketDataServer,
  MARKET_DATA_SERVER,
  type McpMethods,
  type McpServerRecord,
} from '#shared/host';
import { GLOBAL_SCOPE, isActiveInProject, resolveScope } from '#shared/projects';
import type { Secrets } from '../providers/secrets.ts';
import { accept, type StoreHandlers } from '../server/handlers.ts';
import { id } from '../server/params.ts';

/** Variables and headers hold keys, so all of it lies among the secrets. */
const SECRET = 'mcp:servers';

const texts = z.record(z.string(), z.string()).optional();
const common = {
  id: z.string().regex(/^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/),
  label: z.string().trim().min(1),
  description: z.string().optional(),
  enabled: z.boolean().default(true),
  scope: z.unknown().optional().transform(resolveScope),
};
const server: z.ZodType<McpServerRecord> = z.discriminatedUnion('transport', [
  z.object({
    ...common,
    transport: z.literal('stdio'),
    command: z.string().trim().min(1),
    args: z.array(z.string()).optional(),
    env: texts,
  }),
  z.object({
    ...common,
    transport: z.literal('http'),
    url: z.url({ protocol: /^https?$/ }),
    headers: texts,
  }),
]);
const place = z.object({
  level: z.enum(['global', 'project']).nullish(),
  projectPath: z.string().nullish(),
});

/** The MCP servers of the user, which hold for all projects. Always in the order of their ids. */
export function createMcpServers(
  secrets: Secrets,
): StoreHandlers<Exclude<keyof McpMethods, 'mcp.transfer'>> {
  const read = (): McpServerRecord[] => {
    const stored: McpServerRecord[] = JSON.parse(secrets.read(SECRET) ?? '[]');
    if (stored.some(isMarketDataServer)) return stored;
    // Switched off: the user's key goes there as soon as it is on.
    return [{ ...MARKET_DATA_SERVER, enabled: false, scope: GLOBAL_SCOPE }, ...stored];
  };
  const write = (servers: McpServerRecord[]) =>
    secrets.write(
      SECRET,
      JSON.stringify(servers.toSorted((left, right) => (left.id < right.id ? -1 : 1))),
    );

  function assertGlobal({ level }: z.output<typeof place>): void {
    if (level !== 'project') return;
    throw new CodedError('UNSUPPORTED', 'Servers of a single project are not available yet');
  }

  function change(serverId: string, changes: Partial<McpServerRecord>) {
    const servers = read();
    const found = servers.find((entry) => entry.id === serverId);
    if (!found) throw new CodedError('NOT_FOUND', `unknown mcp server: ${serverId}`);
    Object.assign(found, changes);
    write(servers);
    return { server: found };
  }

  return {
    'mcp.list': accept(place, ({ level }) => ({ servers: level === 'project' ? [] : read() })),
    'mcp.active': accept(z.object({ projectPath: z.string().nullish() }), ({ projectPath }) => ({
      servers: read().filter((entry) => isActiveInProject(entry, projectPath)),
    })),
    'mcp.upsert': accept(z.object({ server: z.unknown().optional() }), (params) => {
      accept(place, assertGlobal)(params.server);
      return accept(server, (saved) => {
        if (isMarketDataServer(saved)) return change(saved.id, { enabled: saved.enabled });
        write([...read().filter((entry) => entry.id !== saved.id), saved]);
        return { server: saved };
      })(params.server);
    }),
    'mcp.remove': accept(place.extend({ id }), (params) => {
      assertGlobal(params);
      if (isMarketDataServer(params)) {
        throw new CodedError('INVALID_ARGUMENT', 'A built-in server can only be switched off');
      }
      const servers = read();
      const left = servers.filter((entry) => entry.id !== params.id);
      write(left);
      return { ok: left.length < servers.length };
    }),
    'mcp.setEnabled': accept(place.extend({ id, enabled: z.boolean() }), (params) => {
      assertGlobal(params);
      return change(params.id, { enabled: params.enabled });
    }),
    'mcp.setScope': accept(z.object({ id, scope: z.unknown().optional() }), (params) =>
      change(params.id, { scope: resolveScope(params.scope) }),
    ),
  };
}
