import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isBuiltinMarvaneMcp, type McpMethods, type McpServerRecord } from '#shared/host';
import type { TaskHandlers } from '../../server/handlers.ts';
import type { Members } from '../record.ts';
import type { ProjectIds } from './projects.ts';
import type { FiledThings } from './things.ts';

export const SERVER = 'server:';
const ENV = 'env:';
const HEADER = 'header:';
const RUNS = ['transport', 'command', 'args', 'url'];

/** The values of variables and headers, which are secrets, all of them. */
export const secretsOf = (server: McpServerRecord): Record<string, string> =>
  (server.transport === 'stdio' ? server.env : server.headers) ?? {};

/**
 * The servers for all projects. Those of one project lie in its folder, and come with it. Variables
 * and headers are named here; what they hold goes with the secrets, or stays.
 */
export function serverThings(
  handlers: Pick<TaskHandlers<keyof McpMethods>, 'mcp.list' | 'mcp.upsert' | 'mcp.remove'>,
  ids: ProjectIds,
  folder: string,
): FiledThings {
  const idOf = (key: string) => key.slice(SERVER.length);
  const list = async () => {
    const { servers } = await handlers['mcp.list']({});
    return servers.filter((server) => !isBuiltinMarvaneMcp(server));
  };

  function membersOf(server: McpServerRecord): Members {
    const { transport, label, description, enabled } = server;
    const prefix = transport === 'stdio' ? ENV : HEADER;
    const scope = ids.scopeOut(server.scope);
    const members: Members = { transport, label, enabled: enabled === true, scope };
    if (description) members.description = description;
    if (server.transport === 'stdio') {
      members.command = server.command;
      members.args = server.args ?? [];
    } else members.url = server.url;
    for (const name of Object.keys(secretsOf(server))) members[prefix + name] = true;
    return members;
  }

  return {
    label(_key, { label, command, args, url, ...others }) {
      const line = [command, ...(Array.isArray(args) ? args : [])].filter(Boolean);
      const names = Object.keys(others).flatMap((name) =>
        /^(env|header):/.test(name) ? name.slice(name.indexOf(':') + 1) : [],
      );
      return [label, url, line.map((part) => JSON.stringify(part)).join(' '), names.join(', ')]
        .filter(Boolean)
        .join('\n');
    },
    guarded: (wanted, now) => [
      ...RUNS,
      ...Object.keys({ ...wanted, ...now }).filter((name) => /^(env|header):/.test(name)),
      // Switching one off does no harm.
      ...(wanted.enabled === true ? ['enabled'] : []),
    ],
    needsSecrets: (values) => Object.keys(values).some((name) => /^(env|header):/.test(name)),
    isHidden: (key) => !existsSync(folder) || existsSync(join(folder, `${idOf(key)}.json`)),
    async read() {
      return new Map((await list()).map((server) => [SERVER + server.id, membersOf(server)]));
    },
    async find(key) {
      const server = (await list()).find(({ id }) => id === idOf(key));
      return server && membersOf(server);
    },
    async write(key, wanted) {
      const id = idOf(key);
      const known = (await list()).find((server) => server.id === id);
      if (!wanted) {
        await handlers['mcp.remove']({ id });
        return;
      }
      const { transport, label, description, command, args, url, enabled } = wanted;
      const prefix = transport === 'stdio' ? ENV : HEADER;
      const before = known ? secretsOf(known) : {};
      // Secrets entered for one address must not go to another.
      const isSame = transport === 'stdio' || (known?.transport === 'http' && known.url === url);
      const values = Object.keys(wanted).flatMap((member) => {
        const name = member.slice(prefix.length);
        return member.startsWith(prefix) ? [[name, (isSame && before[name]) || '']] : [];
      });
      const named = Object.fromEntries(values);
      await handlers['mcp.upsert']({
        server: {
          id,
          transport,
          label,
          enabled,
          scope: ids.scopeIn(wanted.scope, known?.scope),
          ...(description !== undefined && { description }),
          ...(transport === 'stdio' ? { command, args, env: named } : { url, headers: named }),
        },
      });
    },
  };
}
