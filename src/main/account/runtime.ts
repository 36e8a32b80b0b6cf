import { inTime } from '#main/core';
import type { Logger } from '#main/log';
import { messageOf } from '#shared/errors';
import type { HostClient } from '#shared/host';
import { createActionQueue, type RunAction } from './action-queue.ts';
import { createAccountBilling } from './billing/billing.ts';
import type { AccountBilling } from './contract.ts';
import { AccountError } from './error.ts';
import { createAgentKey } from './keys/agent-key.ts';
import { type AccountKeys, createAccountKeys } from './keys/keys.ts';
import { type AccountService, createAccountService } from './service.ts';
import { AccountHttp } from './session/http.ts';
import { type AccountAuthService, createAccountAuthService } from './sign-in.ts';
import { loadHostAccountVault } from './vault/vault.ts';

/** Signing out waits this long for the service, which hears of it even when it is slower. */
const FAREWELL_MS = 1000;

/** The account as long as one host-core keeps it. */
export interface AccountRuntime {
  http: AccountHttp;
  auth: AccountAuthService;
  billing: AccountBilling;
  keys: AccountKeys;
  service: AccountService;
  run: RunAction;
  /** Whether nobody has ever signed in here. */
  isNew: boolean;
  /** Whether the agent was ever given a key of the signed-in user. */
  hasChosenKey(): boolean;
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
  /** Whether a payment page is on screen. */
  isPaying(): boolean;
  /** Ends what an account has going here. */
  endWork(): Promise<void>;
}

export async function createAccountRuntime(
  options: AccountRuntimeOptions,
): Promise<AccountRuntime> {
  const { host, logger, copy, isPaying, endWork } = options;
  const vault = await loadHostAccountVault(host, logger);
  const http = new AccountHttp(vault);
  const run = createActionQueue(http, vault);
  const agentKey = createAgentKey({ host, http, vault });
  const endWorkOfOthers = () =>
    endWork().catch((error) => {
      // The queues rest in any case, and nobody is kept from signing in.
      const data = messageOf(error);
      logger.app('runtime', 'warn', "an earlier user's work could not be ended", { data });
    });
  // An application that ended over a sign-in has left this undone. A prompt may wait for this very
  // account, so nothing here waits for prompts.
  await agentKey.leaveOthers(async () => void endWorkOfOthers());
  const welcome = () => agentKey.leaveOthers(endWorkOfOthers);
  const auth = createAccountAuthService({ http, welcome });
  const { saveKey, selectedId, refreshSelection } = agentKey;
  const billing = createAccountBilling({
    http,
    ledger: vault,
    saveKey,
    isChosenKey: agentKey.isChosen,
  });
  return {
    http,
    auth,
    billing,
    keys: createAccountKeys({ http, saveKey, selectedId, copy }),
    service: createAccountService({
      http,
      auth,
      billing,
      run,
      persistent: vault.persistent,
      isPaying,
    }),
    run,
    isNew: vault.isNew,
    hasChosenKey: agentKey.hasBeenChosen,
    refreshSelection,

    async logout() {
      // From here on nobody is signed in; what follows belongs to the next session.
      const farewell = auth.logout().catch((error) => {
        if (!(error instanceof AccountError)) return error;
        const message = 'Account remote sign-out unavailable; local credentials were cleared';
        logger.app('runtime', 'warn', message, { data: { code: error.code } });
      });
      await run(async () => {
        await agentKey.clear();
        vault.clearAccount();
      });
      const problem = await inTime(farewell, FAREWELL_MS);
      if (problem) throw problem;
    },
  };
}
