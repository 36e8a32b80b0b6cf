import type { AccountSnapshot } from '#shared/account';
import {
  accountAccessStatus,
  accountApi,
  accountEpoch,
  announceChatRequired,
} from '../account/account.ts';
import { isStillToCome } from '../areas.ts';

/** The time that a prompt waits for host-core, which keeps the account, to come back. */
const RESTART_MS = 5000;
const RETRY_MS = 100;
/** The errors of account requests while host-core restarts. */
const RESTART_CODES = ['host_unavailable', 'account_state_unavailable'];

/** The account, or nothing when it cannot be read now. */
async function readAccount(scope: 'local' | 'access'): Promise<AccountSnapshot | undefined> {
  for (const began = Date.now(); ; ) {
    const answer = await accountApi.snapshot(scope);
    if (answer.ok) return answer.value;
    const mayPass = RESTART_CODES.includes(answer.code) && Date.now() - began < RESTART_MS;
    if (!mayPass) return undefined;
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}

const isSubscribed = (account: AccountSnapshot) =>
  accountAccessStatus(account, false, null, Date.now() / 1000) === 'subscribed';

/** True where the application knows no accounts yet: the main process alone decides. */
const whenUnknown = isStillToCome;

/** Whether the account has paid for what the service's models do. */
export function hasSubscription(): Promise<boolean> {
  return readAccount('access').then(
    (account) => account !== undefined && isSubscribed(account),
    whenUnknown,
  );
}

/**
 * Whether the user may chat. True also when that can't be told: the main process checks it again.
 * When not, the account dialog is asked for. To go on in a session of this machine, being signed in
 * is enough here.
 */
export async function ensureChatAccess({ existingLocalSession = false } = {}): Promise<boolean> {
  const epoch = accountEpoch();
  const isCurrent = () => accountEpoch() === epoch;
  const check = async () => {
    const local = await readAccount('local');
    if (!local) return true;
    if (!local.user) return false;
    if (existingLocalSession || !isCurrent()) return true;
    const account = await readAccount('access');
    return !account || isSubscribed(account);
  };
  const mayChat = await check().catch(whenUnknown);
  // After signing out or in meanwhile, no message: the user knows why.
  if (!isCurrent()) return false;
  if (!mayChat) announceChatRequired();
  return mayChat;
}
