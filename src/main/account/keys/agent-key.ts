import { createHash } from 'node:crypto';
import type { HostClient } from '#shared/host';
import {
  bindingForCustomModel,
  isTessaryProvider,
  type ProviderRow,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
  TESSARY_NAME,
  TESSARY_PROVIDER,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { withoutEnd } from '#shared/values';
import type { AccountSessionClient, SaveKey } from '../contract.ts';
import { AccountError } from '../error.ts';
import type { HostAccountVault } from '../vault/vault.ts';

const DEFAULT_MODEL = 'gpt-6-luna';

const NO_DEFAULT = { defaultProviderId: '', defaultModelId: '' };
const NO_ENHANCEMENT = { promptEnhancementProviderId: '', promptEnhancementModelId: '' };

export const fingerprint = (key: string) => createHash('sha256').update(key).digest('hex');

/** The key that the agent works with. It is the secret of a provider, which the user can change. */
export interface AgentKey {
  saveKey: SaveKey;
  /** The id of the key, as far as it is known to be this user's. */
  selectedId(userId: number): number | undefined;
  /** Whether the agent was ever given a key of the signed-in user. */
  hasBeenChosen(): boolean;
  /** Whether it was given this key of theirs last. */
  isChosen(tokenId: number): boolean;
  /** Looks whether the provider still has the key. */
  refreshSelection(): Promise<void>;
  /**
   * Deletes the providers that work with keys of others than the signed-in user: nobody works on
   * somebody else's money. What others have going is ended by `endWork` before that. Fails when a
   * provider stays.
   */
  leaveOthers(endWork: () => Promise<void>): Promise<void>;
  /** Deletes the providers of the service, and what refers to them. Goes on after one that stays. */
  clear(): Promise<void>;
}

export interface AgentKeyOptions {
  host: HostClient;
  http: AccountSessionClient;
  vault: HostAccountVault;
}

const isServiceRow = ({ ownerPluginId, vendorKey, baseUrl }: ProviderRow) =>
  !ownerPluginId &&
  (vendorKey === TESSARY_VENDOR_KEY || withoutEnd(baseUrl, '/') === TESSARY_BASE_URL);

export function createAgentKey({ host, http, vault }: AgentKeyOptions): AgentKey {
  /** The key that is known to be the provider's now. */
  let selectedKeyId: number | undefined;

  const chosen = () => (http.identity === null ? undefined : vault.selection(http.identity));

  async function findRow(id: string): Promise<ProviderRow | undefined> {
    const { provider } = await host.call('providers.get', { id });
    return isTessaryProvider(provider) ? provider : undefined;
  }

  /** A provider that somebody has given this very key before, by hand or before there was a sign-in. */
  async function findRowWith(key: string): Promise<ProviderRow | undefined> {
    const { providers } = await host.call('providers.list', { includeDisabled: true });
    for (const row of providers.filter(isTessaryProvider)) {
      const { value } = await host.call('providers.getSecret', { id: row.id });
      if (value === key) return row;
    }
    return undefined;
  }

  /** The ids of all providers that work with a key of the service, chosen here or typed. */
  async function findServiceRows(): Promise<string[]> {
    const chosen = vault.chosenProviders();
    const { providers } = await host.call('providers.list', { includeDisabled: true });
    return providers
      .filter((row) => chosen.includes(row.id) || isServiceRow(row))
      .map(({ id }) => id);
  }

  async function giveKey(userId: number, secretValue: string): Promise<ProviderRow> {
    const selection = vault.selection(userId);
    const known =
      (selection && (await findRow(selection.providerId))) ?? (await findRowWith(secretValue));
    if (known) {
      const change = { id: known.id, secretValue, enabled: true };
      return (await host.call('providers.update', change)).provider;
    }
    const { provider } = await host.call('providers.create', {
      ...TESSARY_PROVIDER,
      name: `${TESSARY_NAME} · ${http.currentUser?.username ?? userId}`,
      models: platformMediaModelBindings([bindingForCustomModel(DEFAULT_MODEL)]),
      defaultModelId: DEFAULT_MODEL,
      secretValue,
      headers: {},
    });
    return provider;
  }

  /** Goes on after one that stays, and fails then. */
  async function deleteProviders(ids: readonly string[]): Promise<void> {
    const deleted = await Promise.allSettled(
      ids.map((id) => host.call('providers.delete', { id })),
    );
    if (deleted.every(({ status }) => status === 'fulfilled')) return;
    throw new AccountError('account_cleanup_failed', 'account.unavailable');
  }

  return {
    async saveKey(key, { userId, tokenId }) {
      if (userId !== http.identity) {
        throw new AccountError('session_changed', 'Account session changed');
      }
      await vault.flush();
      const { id, defaultModelId, models } = await giveKey(userId, key);
      vault.select(userId, { providerId: id, tokenId, fingerprint: fingerprint(key) });
      await vault.flush();
      const { defaultProviderId } = await host.call('settings.get');
      // Otherwise the user keeps the model that they have chosen there.
      if (defaultProviderId !== id) {
        const model = { defaultModelId: defaultModelId || models[0]?.id };
        await host.call('settings.set', { defaultProviderId: id, ...model });
      }
      selectedKeyId = tokenId;
    },

    selectedId(userId) {
      return vault.selection(userId)?.tokenId === selectedKeyId ? selectedKeyId : undefined;
    },

    hasBeenChosen: () => chosen() !== undefined,
    isChosen: (tokenId) => chosen()?.tokenId === tokenId,

    async refreshSelection() {
      selectedKeyId = undefined;
      const selection = chosen();
      const row = selection && (await findRow(selection.providerId));
      if (!row?.enabled) return;
      const { defaultProviderId } = await host.call('settings.get');
      if (defaultProviderId !== row.id) return;
      const { value } = await host.call('providers.getSecret', { id: row.id });
      if (value && fingerprint(value) === selection?.fingerprint) selectedKeyId = selection.tokenId;
    },

    async leaveOthers(endWork) {
      const userId = http.identity;
      if (userId === null) return;
      const { keyOwner = userId } = vault;
      const rows = keyOwner === userId ? vault.chosenProviders() : await findServiceRows();
      const own = vault.selection(userId)?.providerId;
      const others = rows.filter((id) => id !== own);
      if (others.length > 0) {
        await endWork();
        const { defaultProviderId = '', promptEnhancementProviderId = '' } =
          await host.call('settings.get');
        await host.call('settings.set', {
          ...(others.includes(defaultProviderId) && NO_DEFAULT),
          ...(others.includes(promptEnhancementProviderId) && NO_ENHANCEMENT),
        });
        await deleteProviders(others);
      }
      vault.leaveKeysTo(userId);
    },

    async clear() {
      selectedKeyId = undefined;
      const rows = await findServiceRows();
      await host.call('settings.set', { ...NO_DEFAULT, ...NO_ENHANCEMENT });
      await deleteProviders(rows);
    },
  };
}
