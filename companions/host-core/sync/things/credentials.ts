import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { McpMethods } from '#shared/host';
import { OAUTH_AUTH_KIND } from '#shared/models';
import { secretOf } from '../../mcp/servers.ts';
import type { ProviderStore } from '../../providers/providers.ts';
import { secretRef } from '../../providers/providers.ts';
import type { Secrets } from '../../providers/secrets.ts';
import type { TaskHandlers } from '../../server/handlers.ts';
import type { Members } from '../record.ts';
import { openSecret, sealSecret, type VaultKey } from '../vault/seal.ts';
import { isOwnProvider } from './providers.ts';
import { SERVER, secretsOf } from './servers.ts';
import type { FiledThings } from './things.ts';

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

function isUnreadable(file: string): boolean {
  try {
    JSON.parse(readFileSync(file, 'utf8'));
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== 'ENOENT';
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
  const own = (id: string) => {
    const row = providers.find(id);
    return row && isOwnProvider(row) && row.authKind !== OAUTH_AUTH_KIND ? row : undefined;
  };
  const isClosed = (ref: string) => secrets.refs().includes(ref) && !secrets.has(ref);
  const sealed = (name: string, value: string): [string, Members] => [
    name,
    { value: sealSecret(key(), name, value) },
  ];

  const listServers = async () => (await servers['mcp.list']({})).servers;
  const keyOf = (id: string) => (own(id) ? secrets.read(secretRef(id)) : undefined);

  async function read(): Promise<Map<string, Members>> {
    const keys = secrets.refs().flatMap((ref) => {
      const value = ref.startsWith(PROVIDER) && keyOf(ref.slice(PROVIDER.length));
      return value ? [sealed(SECRET + ref, value)] : [];
    });
    const values = (await listServers()).flatMap((server) =>
      Object.entries(secretsOf(server)).flatMap(([name, value]) =>
        value ? [sealed(`${SECRET}${SERVER}${server.id}:${name}`, value)] : [],
      ),
    );
    return new Map([...keys, ...values]);
  }

  const providerOf = (name: string) => {
    const start = SECRET + PROVIDER;
    return name.startsWith(start) ? name.slice(start.length) : undefined;
  };
  /** Neither ids of servers nor what comes before them have a colon. */
  const serverOf = (name: string) => {
    const [, , id = '', ...rest] = name.split(':');
    return { id, variable: rest.join(':') };
  };

  return {
    guarded: () => ['value'],
    // A secret that can't be opened here, as in a copied data folder, is still good elsewhere. So
    // are the values of a server whose description somebody is writing.
    isHidden(name) {
      const id = providerOf(name);
      if (id) return own(id) !== undefined && isClosed(secretRef(id));
      const { id: server } = serverOf(name);
      const file = join(serverFolder, `${server}.json`);
      return isUnreadable(file) || (existsSync(file) && isClosed(secretOf(server, {})));
    },
    label(name) {
      const id = providerOf(name);
      if (id) return own(id)?.name ?? id;
      const { id: server, variable } = serverOf(name);
      return `${server}: ${variable}`;
    },
    missing(name) {
      const id = providerOf(name);
      const isThere = id
        ? own(id) !== undefined
        : existsSync(join(serverFolder, `${serverOf(name).id}.json`));
      return isThere ? undefined : {};
    },
    read,
    async find(name) {
      const provider = providerOf(name);
      const { id, variable } = serverOf(name);
      const server = provider ? undefined : (await listServers()).find((one) => one.id === id);
      const value = provider
        ? keyOf(provider)
        : new Map(Object.entries(server ? secretsOf(server) : {})).get(variable);
      return value ? sealed(name, value)[1] : undefined;
    },
    async write(name, wanted) {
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
      const values = { ...secretsOf(server), [variable]: value };
      const changed =
        server.transport === 'stdio' ? { ...server, env: values } : { ...server, headers: values };
      await servers['mcp.upsert']({ server: changed });
    },
  };
}
