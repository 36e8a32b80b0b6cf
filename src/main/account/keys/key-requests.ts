import { TESSARY_KEY_PREFIX } from '#shared/models';
import { record } from '#shared/values';
import { invalidResponse } from '../checks.ts';
import type { AccountSessionClient } from '../contract.ts';
import { AccountError } from '../error.ts';

const MAX_KEY_LENGTH = 4096;

/** A new key may do all that its group may, from anywhere, until somebody deletes it. */
const UNLIMITED = {
  expired_time: -1,
  unlimited_quota: true,
  remain_quota: 0,
  model_limits_enabled: false,
  model_limits: '',
  allow_ips: '',
};

/** The routing of a key, in the service's own words. */
export interface RoutingFields {
  group: unknown;
  cross_group_retry: boolean;
  auto_groups?: string[];
}

/** The user whose keys are asked for. */
export function signedInUser({ identity }: AccountSessionClient): number {
  if (identity !== null) return identity;
  throw new AccountError('auth_required', 'Sign in to manage API keys');
}

/** Makes a key. The service doesn't say which: it can be found by its name. */
export async function createKey(
  http: AccountSessionClient,
  epoch: number,
  key: RoutingFields & { name: string },
): Promise<void> {
  await http.ask(epoch, '/api/token/', 'POST', { ...UNLIMITED, ...key });
}

/** A key as requests carry it; the service leaves its prefix out at times. */
const canonicalPlatformKey = (key: string) =>
  /^[A-Za-z0-9]{48}$/.test(key) ? `${TESSARY_KEY_PREFIX}${key}` : key;

/** The secret of a key, as requests to the models carry it. */
export async function readKeyValue(
  http: AccountSessionClient,
  epoch: number,
  id: number,
): Promise<string> {
  const value = record(await http.ask(epoch, `/api/token/${id}/key`, 'POST'))?.key;
  const isKey = typeof value === 'string' && /^[^\s\0]+$/.test(value);
  if (!isKey || value.length > MAX_KEY_LENGTH) throw invalidResponse('API key retrieval failed');
  return canonicalPlatformKey(value);
}
