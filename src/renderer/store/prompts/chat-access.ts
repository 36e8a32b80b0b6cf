import {
  accountAccessStatus,
  accountApi,
  accountEpoch,
  announceChatRequired,
} from '../account/account.ts';
import { isStillToCome } from '../areas.ts';

async function isSignedIn(): Promise<boolean> {
  const local = await accountApi.snapshot('local');
  return local.ok && Boolean(local.value.user);
}

async function isSubscribed(): Promise<boolean> {
  const access = await accountApi.snapshot('access');
  const now = Date.now() / 1000;
  return access.ok && accountAccessStatus(access.value, false, null, now) === 'subscribed';
}

/** Where the application knows no accounts yet, the main process alone decides. */
const whenUnknown = isStillToCome;

/** Whether the account has paid for what the service's models do. */
export function hasSubscription(): Promise<boolean> {
  return isSubscribed().catch(whenUnknown);
}

/**
 * Whether the user may chat; the main process checks it again. When not, the account dialog is asked
 * for. To go on in a session of this machine, being signed in is enough here.
 */
export async function ensureChatAccess({ existingLocalSession = false } = {}): Promise<boolean> {
  const epoch = accountEpoch();
  const isCurrent = () => accountEpoch() === epoch;
  const mayChat = await isSignedIn()
    .then((signedIn) =>
      signedIn && isCurrent() && !existingLocalSession ? isSubscribed() : signedIn,
    )
    .catch(whenUnknown);
  // Who has signed out meanwhile knows why.
  if (!isCurrent()) return false;
  if (!mayChat) announceChatRequired();
  return mayChat;
}
