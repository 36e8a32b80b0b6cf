import { createHash } from 'node:crypto';
import type { Logger } from '#main/log';
import type { HostClient } from '#shared/host';
import {
  bindingForCustomModel,
  isTessaryProvider,
  type ProviderRow,
  platformMediaModelBindings,
  TESSARY_BASE_URL,
  TESSARY_NAME,
  TESSARY_VENDOR_KEY,
} from '#shared/models';
import { createActionQueue, type RunAction } from './actions.ts';
import { createBilling } from './billing/billing.ts';
import { invalidResponse } from './checks.ts';
import type { AccountBilling, SaveKey } from './contract.ts';
import { AccountError } from './error.ts';
import { inTime } from './in-time.ts';
import { type AccountKeys, canonicalPlatformKey, createAccountKeys, isKeyValue } from './keys.ts';
import { type AccountService, createAccountService } from './service.ts';
import { AccountHttp } from './session/http.ts';
import { type AccountAuth, createAccountAuth } from './sign-in.ts';
import { openVault } from './vault/vault.ts';

const DEFAULT_MODEL = 'gpt-6-luna';
/** Nobody waits longer for a service that is told of a sign-out. It hears of it all the same. */
const FAREWELL_MS = 1000;

export const fingerprint = (key: string) => createHash('sha256').update(key).digest('hex');

/** The account as long as one host-core keeps it. */
export interface AccountRuntime {
  http: AccountHttp;
  auth: AccountAuth;
  billing: AccountBilling;
  keys: AccountKeys;
  service: AccountService;
  run: RunAction;
  /** Whether nobody has ever signed in here. */
  isNew: boolean;
  /** Whether the agent was ever given a key of the signed-in user. */
  hasChosenKey(): boolean;
  /** Settles once every change is stored. */
  flush(): Promise<void>;
  /** Looks which key the agent works with, for those who list the keys next. */
  refreshSelection(): Promise<void>;
  /** Signs out at once, and takes what belongs to the account out of the settings. */
  logout(): Promise<void>;
}

export interface AccountRuntimeOptions {
  host: HostClient;
  logger: Pick<Logger, 'app'>;
  /** Puts a key on the clipboard. */
  copy(key: string): Promise<void>;
}

const isServiceRow = ({ ownerPluginId, vendorKey, baseUrl }: ProviderRow) =>
  !ownerPluginId &&
  (vendorKey === TESSARY_VENDOR_KEY || baseUrl.replace(/\/+$/, '') === TESSARY_BASE_URL);

export async function createAccountRuntime(
  options: AccountRuntimeOptions,
): Promise<AccountRuntime> {
  const { host, logger, copy } = options;
  const vault = await openVault(host, logger);
  const http = new AccountHttp(vault);
  const run = createActionQueue(http, vault);
  const auth = createAccountAuth(http);
  /** The key that is known to be the provider's now. */
  let selectedKeyId: number | undefined;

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

  async function giveKey(userId: number, secretValue: string): Promise<ProviderRow> {
    const selection = vault.selection(userId);
    const known =
      (selection && (await findRow(selection.providerId))) ?? (await findRowWith(secretValue));
    if (known) {
      const change = { id: known.id, secretValue, enabled: true };
      return (await host.call('providers.update', change)).provider;
    }
    const { provider } = await host.call('providers.create', {
      name: `${TESSARY_NAME} · ${http.currentUser?.username ?? userId}`,
      vendorKey: TESSARY_VENDOR_KEY,
      type: 'openai_compatible',
      protocol: 'openai_compatible',
      baseUrl: TESSARY_BASE_URL,
      authKind: 'api_key_and_base_url',
      apiStyle: 'responses',
      models: platformMediaModelBindings([bindingForCustomModel(DEFAULT_MODEL)]),
      defaultModelId: DEFAULT_MODEL,
      secretValue,
      headers: {},
    });
    return provider;
  }

  const saveKey: SaveKey = async (given, { userId, tokenId }) => {
    if (userId !== http.identity) {
      throw new AccountError('session_changed', 'Account session changed');
    }
    const key = canonicalPlatformKey(given);
    if (!isKeyValue(key)) throw invalidResponse('Invalid API key');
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
  };

  const billing = createBilling({ http, ledger: vault, saveKey });
  const keys = createAccountKeys({
    http,
    saveKey,
    copy,
    selectedId(userId) {
      return vault.selection(userId)?.tokenId === selectedKeyId ? selectedKeyId : undefined;
    },
  });

  /** The user's providers and what refers to them. Goes on after a provider that stays. */
  async function clearSettings(): Promise<void> {
    selectedKeyId = undefined;
    const owned = vault.ownedProviderIds();
    const { providers } = await host.call('providers.list', { includeDisabled: true });
    let hasFailed = false;
    for (const row of providers) {
      if (!owned.includes(row.id) && !isServiceRow(row)) continue;
      await host.call('providers.delete', { id: row.id }).catch(() => {
        hasFailed = true;
      });
    }
    await host.call('settings.set', {
      defaultProviderId: '',
      defaultModelId: '',
      promptEnhancementProviderId: '',
      promptEnhancementModelId: '',
    });
    if (hasFailed) throw new AccountError('account_cleanup_failed', 'account.unavailable');
    vault.clearAccount();
  }

  return {
    http,
    auth,
    billing,
    keys,
    service: createAccountService({ http, auth, billing, run, persistent: vault.persistent }),
    run,
    isNew: vault.isNew,
    hasChosenKey: () => http.identity !== null && vault.selection(http.identity) !== undefined,
    flush: vault.flush,

    async refreshSelection() {
      selectedKeyId = undefined;
      const userId = http.identity;
      const selection = userId === null ? undefined : vault.selection(userId);
      const row = selection && (await findRow(selection.providerId));
      if (!row?.enabled) return;
      const { defaultProviderId } = await host.call('settings.get');
      if (defaultProviderId !== row.id) return;
      const { value } = await host.call('providers.getSecret', { id: row.id });
      if (value && fingerprint(value) === selection?.fingerprint) selectedKeyId = selection.tokenId;
    },

    async logout() {
      // From here on nobody is signed in; what follows belongs to the next session.
      const farewell = auth.logout().catch((error) => {
        if (!(error instanceof AccountError)) return error;
        const message = 'Account remote sign-out unavailable; local credentials were cleared';
        logger.app('runtime', 'warn', message, { data: { code: error.code } });
      });
      await run(clearSettings);
      const problem = await inTime(farewell, FAREWELL_MS);
      if (problem) throw problem;
    },
  };
}
