/*
 * Turns MCP servers into flat members that can be compared and written back, with `true` standing
 * where a secret value would be. Reading goes from the list handler through `membersOf` to a
 * standing; writing removes a server, changes only its scope and switch, or puts it in place
 * whole. Secret values take a path of their own: a removal leaves them with `kept`, and a later
 * write takes them from the present server, the secrets store or `kept`.
 */
import { join } from 'node:path';
import { isBuiltinMarvaneMcp, type McpMethods, type McpServerRecord } from '#shared/host';
import { record } from '#shared/values';
import type { Choices } from '../../items/choices.ts';
import { fingerprint, secretOf } from '../../mcp/servers.ts';
import type { Secrets } from '../../providers/secrets.ts';
import type { TaskHandlers } from '../../server/handlers.ts';
import { isSame, type Members } from '../record.ts';
import { chosenHere } from './chosen-here.ts';
import type { KeptSecrets } from './kept-secrets.ts';
import { isSomethingAt, missingFrom, nameOfFolder } from './places.ts';
import type { ProjectIds } from './projects.ts';
import { AWAY, type FiledThings, found, type Standing, UNREADABLE } from './things.ts';

export const SERVER = 'server:';
export const ENV = 'env:';
export const HEADER = 'header:';
/**
 * These decide what is started or contacted, so they are guarded even where the server stays
 * switched off.
 */
const RUNS = ['transport', 'command', 'args', 'url'];

/** The values of variables and headers, which are secrets, all of them. */
export const secretsOf = (server: McpServerRecord): Record<string, string> =>
  (server.transport === 'stdio' ? server.env : server.headers) ?? {};

/**
 * The servers for all projects. Those of one project lie in its folder, and come with it. Variables
 * and headers are named here; what they hold goes with the secrets, or stays.
 */
export function serverThings({
  handlers,
  ids,
  folder,
  choices,
  secrets,
  kept,
}: {
  handlers: Pick<
    TaskHandlers<keyof McpMethods>,
    'mcp.list' | 'mcp.upsert' | 'mcp.remove' | 'mcp.setEnabled' | 'mcp.setScope'
  >;
  ids: ProjectIds;
  folder: string;
  choices: Choices;
  secrets: Pick<Secrets, 'read'>;
  kept: KeptSecrets;
}): FiledThings {
  // Takes the prefix for granted and does not check it: `server:files` gives `files`.
  const idOf = (key: string) => key.slice(SERVER.length);
  const list = async () => {
    const { servers } = await handlers['mcp.list']({});
    return servers.filter((server) => !isBuiltinMarvaneMcp(server));
  };

  function membersOf(server: McpServerRecord, known: Members | undefined): Members {
    const { transport, label, description, enabled } = server;
    const prefix = transport === 'stdio' ? ENV : HEADER;
    const scope = ids.scopeOut(server.scope, known?.scope);
    const members: Members = { transport, label, enabled: enabled === true, scope };
    if (description) members.description = description;
    if (server.transport === 'stdio') {
      members.command = server.command;
      // Absent arguments become an empty list, so that there is one form to compare.
      members.args = server.args ?? [];
    } else members.url = server.url;
    // Only the name becomes a member: `env:TOKEN` is `true` whatever it holds, so a new value does
    // not show as a change of the server.
    for (const name of Object.keys(secretsOf(server))) members[prefix + name] = true;
    return members;
  }

  const standingOf = (server: McpServerRecord, known: Members | undefined) =>
    found(membersOf(server, known), nameOfFolder(folder));

  /** What was entered here. Secrets for one address must not go to another. */
  function valuesFor(server: McpServerRecord, known: McpServerRecord | undefined) {
    if (known) {
      const isSameAddress =
        server.transport === 'stdio' || fingerprint(known) === fingerprint(server);
      return isSameAddress ? secretsOf(known) : {};
    }
    // Its file was away, and nobody has taken its values away.
    const isBack = choices.of(server.id, {}).agreedTo === fingerprint(server);
    if (isBack) return JSON.parse(secrets.read(secretOf(server.id, {})) ?? '{}');
    // Asks with the fingerprint of the server that is to come, as `write` filed the values under
    // that of the one it removed. Without a match the server starts with no values.
    return record(kept.find(SERVER + server.id, fingerprint(server))) ?? {};
  }

  return {
    label(_key, { label, command, args, url, ...others }) {
      // Each part is quoted by itself, so that one argument with a space can be told from two:
      // `npx` with `a b` reads "npx" "a b".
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
    lacks: () => undefined,
    place: () => nameOfFolder(folder),
    async read(known) {
      return (await list()).map((server) => {
        const key = SERVER + server.id;
        return [key, standingOf(server, known(key))];
      });
    },
    async look(key, known): Promise<Standing> {
      const id = idOf(key);
      const server = (await list()).find((one) => one.id === id);
      if (server) return standingOf(server, known(key));
      // The file is there although the list does not have its server, so it must not pass for
      // deleted. That is why this comes before the answers for an absent one.
      if (isSomethingAt(join(folder, `${id}.json`))) return UNREADABLE;
      return choices.of(id, {}).isElsewhere ? AWAY : missingFrom(folder);
    },
    ...chosenHere(choices, ids, idOf),
    async write(key, wanted, now) {
      const id = idOf(key);
      const known = (await list()).find((server) => server.id === id);
      if (!wanted) {
        // Comes before the removal, so that the values are already kept when the server goes.
        if (known) kept.keep(key, fingerprint(known), secretsOf(known));
        await handlers['mcp.remove']({ id });
        return;
      }
      const { transport, label, description, command, args, url, enabled } = wanted;
      const scope = ids.scopeIn(wanted.scope, known?.scope);
      const before = now.is === 'here' ? now.members : undefined;
      // Names from both sides are compared, so that a member missing from `wanted` counts as a
      // change, too. Scope and switch are left out because they have handlers of their own.
      const isFileSame = [...Object.keys(wanted), ...Object.keys(before ?? {})].every(
        (name) => name === 'enabled' || name === 'scope' || isSame(wanted[name], before?.[name]),
      );
      if (known && isFileSame) {
        // The file may hold more, for other programs.
        await handlers['mcp.setScope']({ id, scope });
        // A record without `enabled` switches the server off.
        await handlers['mcp.setEnabled']({ id, enabled: enabled === true });
        return;
      }
      const isProgram = transport === 'stdio';
      const prefix = isProgram ? ENV : HEADER;
      // Later entries win, so what the record says replaces what is here, even a description that
      // it no longer has. With another transport nothing is taken over from the server here.
      const server = {
        // What does not travel stays as it is here.
        ...(known?.transport === transport && known),
        id,
        label,
        enabled,
        scope,
        description,
        ...(isProgram ? { transport, command, args } : { transport, url }),
      } as McpServerRecord;
      const values = valuesFor(server, known);
      // Only the prefix of this transport counts: for a program, `env:TOKEN` gives `TOKEN`, while
      // `header:TOKEN` gives nothing.
      const names = Object.keys(wanted).flatMap((member) =>
        member.startsWith(prefix) ? member.slice(prefix.length) : [],
      );
      // The wanted names decide: one without a value here still appears, and a value whose name is
      // not wanted falls away. Names A and B with values for A and C give A and B.
      const named = Object.fromEntries(names.map((name) => [name, values[name] ?? '']));
      await handlers['mcp.upsert']({
        server: {
          ...server,
          ...(isProgram ? { env: named } : { headers: named }),
        } as McpServerRecord,
      });
      // Waits for the upsert, so that a failed one leaves the kept values for another try.
      kept.forget(key);
    },
  };
}
