/*
 * Answers the mcp.* requests from server definitions that are kept as JSON files. On the way out a
 * document passes parseDefinition and the folder's read, which fills in sealed values and switches
 * off a project's server whose fingerprint is not the agreed one. On the way in, save seals the
 * values, writes only their names to the file and stores the fingerprint as agreed to. The
 * built-in server has no file, so requests that name it are answered from its choices or refused.
 */
import { createHash } from 'node:crypto';
import { basename } from 'node:path';
import * as z from 'zod';
import { CodedError, messageOf } from '#shared/errors';
import {
  isBuiltinMarvaneMcp,
  MARVANE_MCP,
  MARVANE_MCP_ID,
  type McpMethods,
  type McpServerRecord,
} from '#shared/host';
import { GLOBAL_SCOPE, isActiveInProject, type Place } from '#shared/projects';
import { record } from '#shared/values';
import type { Core } from '../core.ts';
import { createChoices } from '../items/choices.ts';
import { createDocuments, type ItemDocument } from '../items/documents.ts';
import { createItemFolder, type Item } from '../items/folder.ts';
import {
  enabling,
  inProject,
  itemAt,
  moving,
  placed,
  placeOf,
  scope,
  scoping,
} from '../items/params.ts';
import { folderKey } from '../projects/paths.ts';
import type { Secrets } from '../providers/secrets.ts';
import { accept, type TaskHandlers } from '../server/handlers.ts';

/**
 * A letter and up to 63 more characters. No colon can occur, which keeps the parts of secretOf's
 * names apart.
 */
const ID = /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/;

const named = { label: z.string().trim().min(1), description: z.string().optional() };
const texts = z.record(z.string(), z.string()).optional();
const stdio = {
  transport: z.literal('stdio'),
  command: z.string().trim().min(1),
  args: z.array(z.string()).optional(),
  env: texts,
};
const http = {
  transport: z.literal('http'),
  url: z.url({ protocol: /^https?$/ }),
  headers: texts,
};
/**
 * Zod's plain objects drop members that they don't know, so a complete record can be parsed again
 * to get only what defines the server, as mcp.transfer does.
 */
const definition = z.discriminatedUnion('transport', [
  z.object({ ...named, ...stdio }),
  z.object({ ...named, ...http }),
]);
type Definition = z.output<typeof definition>;

const chosen = {
  id: z.string().regex(ID),
  enabled: z.boolean().optional(),
  scope: scope.optional(),
  ...placed,
};
const saved = z.discriminatedUnion('transport', [
  z.object({ ...chosen, ...named, ...stdio }),
  z.object({ ...chosen, ...named, ...http }),
]);

type Values = Record<string, string>;
/**
 * The type lets read switch a server off, but not on: that is left to the choices.
 */
type Content = Definition & Pick<McpServerRecord, 'toAgreeTo' | 'folder'> & { enabled?: false };

const valuesOf = (server: Definition): Values =>
  (server.transport === 'stdio' ? server.env : server.headers) ?? {};

/**
 * Replaces the whole set and merges nothing: a name that is missing from values is missing from
 * the copy.
 */
const withValues = (server: Definition, values: Values): Definition =>
  server.transport === 'stdio' ? { ...server, env: values } : { ...server, headers: values };

/** Identifies the program or address of a server, without the values that the user has entered. */
export function fingerprint(server: Definition | McpServerRecord): string {
  // A program gives an array and an address an object, so the two never have the same text. The
  // command "run" with the argument "x" is hashed as ["run","x"]; missing arguments count as an
  // empty list.
  const runs =
    server.transport === 'stdio' ? [server.command, ...(server.args ?? [])] : { url: server.url };
  return createHash('sha256').update(JSON.stringify(runs)).digest('hex');
}

/**
 * Headers were entered for one address: another one that a project names later gets none of them.
 */
const isRemote = ({ transport }: Definition) => transport === 'http';

/**
 * Reads the server that a document defines, or the reason why it is none. One written by hand may
 * leave out its name and its transport.
 */
function parseDefinition({ id, text }: ItemDocument): { server?: Definition; reason?: string } {
  // Requests that change the built-in server never look at files, so no file may take its id.
  if (!ID.test(id) || isBuiltinMarvaneMcp({ id })) return { reason: `"${id}" can't be its name` };
  try {
    // A url without a transport means 'http', and neither of them means 'stdio', which then needs
    // a command. The label in the file wins over the id, because rest is spread after it.
    const { url, transport = url ? 'http' : 'stdio', ...rest } = record(JSON.parse(text)) ?? {};
    const { data, error } = definition.safeParse({ label: id, ...rest, transport, url });
    if (data) return { server: data };
    const [issue] = error.issues;
    return { reason: `${issue?.path.join('.')}: ${issue?.message}` };
  } catch (error) {
    // Text that is not JSON ends here: it gets a reason, and the other servers can still be
    // listed.
    return { reason: messageOf(error) };
  }
}

/** The file of a server. What other programs have written there for themselves stays. */
function textOf(server: Definition, before = '{}'): string {
  // Members of both transports count as known. A server that changes from http to stdio so loses
  // its old url and headers, which would otherwise be carried along as another program's.
  const known = { ...named, ...stdio, ...http };
  const others = Object.entries(JSON.parse(before)).filter(([name]) => !Object.hasOwn(known, name));
  return `${JSON.stringify({ ...server, ...Object.fromEntries(others) }, null, 2)}\n`;
}

/** The name of a server's values among the secrets. */
export const secretOf = (id: string, { level, projectPath }: Place): string =>
  `mcp:values:${id}:${level === 'project' ? folderKey(projectPath ?? '') : ''}`;

const facts = ({ path: _, ...server }: Item<Content>): McpServerRecord => server;

/**
 * The user's MCP servers: a file for each, which names its variables and headers. Their values are
 * sealed in the store.
 */
export function createMcpServers(
  core: Core,
  secrets: Secrets,
  agentsFolder: string,
): TaskHandlers<keyof McpMethods> {
  const sealedValues = (id: string, place: Place): Values =>
    JSON.parse(secrets.read(secretOf(id, place)) ?? '{}');

  // Holds what is decided about a server, such as enabled and agreedTo. Members of that name in a
  // file have no effect, as definition drops them: a project's file can't agree to itself.
  const choices = createChoices(core, 'server');
  const servers = createItemFolder<Content>({
    name: 'mcp server',
    // Many have their key among the arguments or in the address.
    documents: createDocuments(
      { folder: 'servers', ending: '.json', isPrivate: true },
      agentsFolder,
    ),
    choices,
    // Undefined says that the document defines no server; mcp.list asks parseDefinition again for
    // the reason.
    read(document, { agreedTo }, place) {
      const { id } = document;
      const { server } = parseDefinition(document);
      if (!server) return undefined;
      const isOfProject = place.level === 'project';
      const print = fingerprint(server);
      // The user's own files need no agreement. A project's server loses it as soon as its
      // command, arguments or address differ from what was agreed to.
      const isAgreed = !isOfProject || agreedTo === print;
      const sealed = isAgreed || !isRemote(server) ? sealedValues(id, place) : {};
      // The document gives the names. With A "1" and B "" in a user's file and B sealed as "2",
      // the result is A "1" and B "2". In a project A comes from the sealed values too, and is
      // empty if they have none.
      const values = Object.entries(valuesOf(server)).map(([name, value]) => [
        name,
        // A value that came with a project could make an agreed program do something else.
        (!isOfProject && value) || (sealed[name] ?? ''),
      ]);
      const complete = {
        ...withValues(server, Object.fromEntries(values)),
        ...(isOfProject && { folder: place.projectPath }),
      };
      // The client has to send this fingerprint back as agreedTo to switch the server on.
      return isAgreed ? complete : { ...complete, enabled: false, toAgreeTo: print };
    },
    // Values are written under the new name before the old one is cleared, so a failing write
    // leaves them where they were. Without a new place they are only cleared.
    onMoved(id, from, to) {
      const values = secrets.read(secretOf(id, from));
      if (values && to) secrets.write(secretOf(to.id, to.place), values);
      secrets.write(secretOf(id, from), '');
    },
  });

  /** Of the service. It lies in no file. */
  function marvaneMcp(): McpServerRecord {
    const { enabled = false } = choices.of(MARVANE_MCP_ID, {});
    return { ...MARVANE_MCP, enabled, scope: GLOBAL_SCOPE };
  }

  // Switching it on or off doesn't come here: mcp.upsert and mcp.setEnabled handle the built-in
  // server first and change nothing but enabled.
  function assertChangeable(id: string): void {
    if (!isBuiltinMarvaneMcp({ id })) return;
    throw new CodedError('INVALID_ARGUMENT', 'A built-in server can only be switched off');
  }

  /**
   * Values are sealed first: no moment has them in a file. An empty one is kept only where somebody
   * has emptied it, and not where the server runs something else from now on.
   */
  async function save(
    id: string,
    server: Definition,
    place: Place,
    { enabled, isMoving = false }: { enabled?: boolean | undefined; isMoving?: boolean } = {},
  ) {
    const values = Object.entries(valuesOf(server));
    // With KEY set to "s", the file gets KEY with an empty text, and "s" goes to the secrets.
    const names = Object.fromEntries(values.map(([name]) => [name, '']));
    const bare = withValues(server, names);
    // Saving a server is agreeing to it, so read doesn't ask about this fingerprint again.
    const choice = { enabled, agreedTo: fingerprint(server) };
    const before = secrets.read(secretOf(id, place)) ?? '';
    const known = await servers.find(id, place);
    const isSame = known && fingerprint(known) === choice.agreedTo;
    const entered = isSame && before ? JSON.parse(before) : {};
    // Given A "" and B "x", B is sealed in any case, but A only if the same program or address had
    // an A sealed before. The old values serve for this look at their names alone; none is copied.
    const kept = values.filter(([name, value]) => value || Object.hasOwn(entered, name));
    secrets.write(
      secretOf(id, place),
      kept.length > 0 ? JSON.stringify(Object.fromEntries(kept)) : '',
    );
    try {
      return known
        ? await servers.change(
            id,
            place,
            ({ text }) => textOf(bare, isMoving ? '{}' : text),
            choice,
          )
        : await servers.create(id, textOf(bare), place, choice);
    } catch (error) {
      // Otherwise the old definition would be left with the new values.
      secrets.write(secretOf(id, place), before);
      throw error;
    }
  }

  const list = async (place: Place) => {
    const own = (await servers.list(place)).map(facts);
    return place.level === 'project' ? own : [marvaneMcp(), ...own];
  };

  return {
    'mcp.list': accept(z.object(placed), async (params) => {
      const place = placeOf(params);
      const misfits = (await servers.misfits(place)).map((document) => ({
        file: basename(document.path),
        reason: parseDefinition(document).reason ?? '',
      }));
      return {
        servers: await list(place),
        ...(misfits.length > 0 && { misfits }),
      };
    }),
    'mcp.active': accept(inProject, async ({ projectPath }) => {
      const own = await servers.active(projectPath ?? null);
      return {
        servers: [marvaneMcp(), ...own.map(facts)].filter((server) =>
          isActiveInProject(server, projectPath),
        ),
      };
    }),
    'mcp.upsert': accept(z.object({ server: saved }), async ({ server }) => {
      // What remains in given, without choices and place, is the definition that save takes.
      const { id, enabled, scope: where, level, projectPath, ...given } = server;
      if (isBuiltinMarvaneMcp(server)) {
        choices.change(id, {}, { enabled });
        return { server: marvaneMcp() };
      }
      const place = placeOf({ level, projectPath });
      await save(id, given, place, { enabled });
      return { server: facts(await servers.choose(id, place, { scope: where })) };
    }),
    'mcp.remove': accept(itemAt, async (params) => {
      assertChangeable(params.id);
      return { ok: await servers.remove(params.id, placeOf(params)) };
    }),
    'mcp.setEnabled': accept(
      enabling.extend({ agreedTo: z.string().optional() }),
      async ({ id, enabled, agreedTo, ...where }) => {
        if (isBuiltinMarvaneMcp({ id })) {
          choices.change(id, {}, { enabled });
          return { server: marvaneMcp() };
        }
        const place = placeOf(where);
        const server = await servers.get(id, place);
        const { toAgreeTo } = server;
        // Switching off needs no agreement. If the file has changed since the client read it, the
        // fingerprints differ, and the user has to look again.
        if (enabled && toAgreeTo && toAgreeTo !== agreedTo) {
          throw new CodedError(
            'SERVER_CHANGED',
            `"${id}" came with the project: look at what it runs first`,
          );
        }
        const choice = { enabled, ...(enabled && toAgreeTo && { agreedTo: toAgreeTo }) };
        // Cleared before the choice is stored, because from then on read would hand the old
        // headers to the newly agreed address.
        if (choice.agreedTo && isRemote(server)) secrets.write(secretOf(id, place), '');
        return { server: facts(await servers.choose(id, place, choice)) };
      },
    ),
    'mcp.setScope': accept(scoping, async ({ id, scope: where }) => {
      assertChangeable(id);
      // The empty place is the global one, so this request reaches only servers that are kept
      // there.
      return { server: facts(await servers.choose(id, {}, { scope: where })) };
    }),
    'mcp.transfer': accept(moving, async ({ id, from, to }) => {
      assertChangeable(id);
      const found = await servers.get(id, from);
      // Among the user's own files it would need no agreement any more, so moving it there must
      // not replace the question.
      if (found.toAgreeTo) {
        throw new CodedError('PERMISSION_DENIED', `"${id}" is not agreed to yet`);
      }
      // Leaves out members such as folder, but keeps the filled-in values, which save then seals.
      const server = definition.parse(found);
      // The file may hold secrets that were written by hand, also in members for other programs.
      await save(id, server, from, { isMoving: true });
      const moved = await servers.move(id, from, to);
      // The new place needs the agreement as well: in a project, read would otherwise switch off
      // the server that the user has just moved there.
      const choice = { agreedTo: fingerprint(server) };
      return { server: facts(await servers.choose(moved.id, to, choice)) };
    }),
  };
}
