/*
 * Carries single secrets between this device's stores and the shared record, each as a thing with
 * one member, `value`. On the way out, `read` and `look` find the plain value and seal it with the
 * vault's key and the thing's name; on the way in, `write` opens it with the same name before it
 * stores anything. The name alone decides the path: `providerOf` knows those of providers, and all
 * others are taken as variables of servers.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { McpMethods, McpServerRecord } from '#shared/host';
import { OAUTH_AUTH_KIND } from '#shared/models';
import { secretOf } from '../../mcp/servers.ts';
import type { ProviderStore } from '../../providers/providers.ts';
import { secretRef } from '../../providers/providers.ts';
import type { Secrets } from '../../providers/secrets.ts';
import type { TaskHandlers } from '../../server/handlers.ts';
import type { Members } from '../record.ts';
import { openSecret, sealSecret, type VaultKey } from '../vault/seal.ts';
import { nameOfFolder } from './places.ts';
import { isOwnProvider } from './providers.ts';
import { ENV, HEADER, SERVER, secretsOf } from './servers.ts';
import { DROPPED, type FiledThings, found, MISSING, type Standing, UNREADABLE } from './things.ts';

const SECRET = 'secret:';
const PROVIDER = 'provider:';

export interface CredentialOptions {
  providers: Pick<ProviderStore, 'find'>;
  secrets: Secrets;
  servers: Pick<TaskHandlers<keyof McpMethods>, 'mcp.list' | 'mcp.upsert'>;
  /** The folder of the servers' descriptions. */
  serverFolder: string;
  /** Of the open vault. */
  key(): VaultKey;
}

/** Nothing for a file that is not there. */
function isWhole(file: string): boolean | undefined {
  try {
    JSON.parse(readFileSync(file, 'utf8'));
    return true;
  } catch (error) {
    // Broken JSON has no such code, so it gives false, like a file that is there but can't be
    // read.
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? undefined : false;
  }
}

/**
 * Keys of providers, and what variables and headers of servers hold. Sealed once more, so that they
 * lie open in no table. Sign-ins are left out: they change with each use.
 */
export function credentialThings({
  providers,
  secrets,
  servers,
  serverFolder,
  key,
}: CredentialOptions): FiledThings {
  // A provider with a sign-in counts as not there, so its secret is neither read nor sealed.
  const own = (id: string) => {
    const row = providers.find(id);
    return row && isOwnProvider(row) && row.authKind !== OAUTH_AUTH_KIND ? row : undefined;
  };
  // The store lists the secret but can't give it out.
  const isClosed = (ref: string) => secrets.refs().includes(ref) && !secrets.has(ref);
  const sealed = (name: string, value: string): Members => ({
    value: sealSecret(key(), name, value),
  });

  const listServers = async () => (await servers['mcp.list']({})).servers;
  const keyOf = (id: string) => (own(id) ? secrets.read(secretRef(id)) : undefined);

  // `secret:provider:abc` gives `abc`; nothing means that the name belongs to a server.
  const providerOf = (name: string) => {
    const start = SECRET + PROVIDER;
    return name.startsWith(start) ? name.slice(start.length) : undefined;
  };
  /** Neither ids of servers nor what comes before them have a colon. */
  const serverOf = (name: string) => {
    // The variable may have colons itself: of the parts after the id, `A` and `B` are joined to
    // `A:B` again.
    const [, , id = '', ...rest] = name.split(':');
    return { id, variable: rest.join(':') };
  };

  const fileOf = (id: string) => join(serverFolder, `${id}.json`);

  function lookAtProvider(name: string, id: string): Standing {
    // A secret that can't be opened here, as in a copied data folder, is still good elsewhere.
    if (own(id) && isClosed(secretRef(id))) return UNREADABLE;
    const value = keyOf(id);
    return value ? found(sealed(name, value)) : MISSING;
  }

  function lookAtServer(name: string, servers: readonly McpServerRecord[]): Standing {
    const { id, variable } = serverOf(name);
    // This comes first: with a broken description or a closed secret, the variable would otherwise
    // look as if somebody had removed it.
    if (isWhole(fileOf(id)) === false || isClosed(secretOf(id, {}))) return UNREADABLE;
    const server = servers.find((one) => one.id === id);
    // A map finds only what the server names, not what each object inherits, such as
    // `constructor`.
    const values = new Map(Object.entries(server ? secretsOf(server) : {}));
    const value = values.get(variable);
    if (value) return found(sealed(name, value), nameOfFolder(serverFolder));
    // Emptied by somebody, or by this program, since it was entered for another address.
    const entered = JSON.parse(secrets.read(secretOf(id, {})) ?? '{}');
    // With `TOKEN` named by the server but empty, stored values `{}` give DROPPED and
    // `{"TOKEN":""}` gives MISSING. A variable that the server no longer names is MISSING, too.
    return values.has(variable) && !Object.hasOwn(entered, variable) ? DROPPED : MISSING;
  }

  return {
    guarded: () => ['value'],
    label(name) {
      const id = providerOf(name);
      if (id) return own(id)?.name ?? id;
      const { id: server, variable } = serverOf(name);
      return `${server}: ${variable}`;
    },
    place: () => nameOfFolder(serverFolder),
    // The limit of three cuts off the variable: `secret:provider:abc` gives `provider:abc`, and
    // all variables of one server give the same owner.
    owner: (name) => name.split(':', 3).slice(1).join(':'),
    // The name doesn't tell how the server is reached, so the variable may be in `env` or in the
    // headers.
    namedBy(name) {
      const { variable } = serverOf(name);
      return providerOf(name) ? ['authKind'] : [`${ENV}${variable}`, `${HEADER}${variable}`];
    },
    lacks(name) {
      const id = providerOf(name);
      // A broken description still counts as there; only a file that is not found is lacking.
      const isThere = id ? own(id) : isWhole(fileOf(serverOf(name).id)) !== undefined;
      return isThere ? undefined : {};
    },
    async read() {
      const keys = secrets
        .refs()
        .flatMap((ref) => (ref.startsWith(PROVIDER) ? ref.slice(PROVIDER.length) : []));
      const all = await listServers();
      // Empty variables are not listed here; `look` can still tell how one of them stands.
      const variables = all.flatMap((server) =>
        Object.entries(secretsOf(server)).flatMap(([name, value]) =>
          value ? `${SECRET}${SERVER}${server.id}:${name}` : [],
        ),
      );
      return [
        ...keys.map((id): [string, Standing] => {
          const name = SECRET + PROVIDER + id;
          return [name, lookAtProvider(name, id)];
        }),
        ...variables.map((name): [string, Standing] => [name, lookAtServer(name, all)]),
      ];
    },
    async look(name) {
      const id = providerOf(name);
      return id ? lookAtProvider(name, id) : lookAtServer(name, await listServers());
    },
    async write(name, wanted) {
      // Deleting writes an empty value, which `lookAtProvider` and `lookAtServer` don't count as
      // found.
      const value = wanted ? openSecret(key(), name, String(wanted.value)) : '';
      if (value === undefined) throw new Error('the secret does not open');
      const provider = providerOf(name);
      if (provider) {
        secrets.write(secretRef(provider), value);
        return;
      }
      const { id, variable } = serverOf(name);
      const server = (await listServers()).find((one) => one.id === id);
      if (!server) throw new Error(`there is no server ${id}`);
      // The other variables go along unchanged, as the whole set is replaced below.
      const values = { ...secretsOf(server), [variable]: value };
      const changed =
        server.transport === 'stdio' ? { ...server, env: values } : { ...server, headers: values };
      await servers['mcp.upsert']({ server: changed });
    },
  };
}
