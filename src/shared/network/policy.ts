import { record } from '#shared/values';

/** How far a request may go that the user's own settings cause. */
export interface NetworkPolicy {
  /** "relaxed" also reaches typed endpoints without encryption. */
  mode: 'strict' | 'relaxed';
  /** The user has read the notice about such an endpoint. */
  insecureNoticeAcknowledged?: boolean;
}

/** The outcome of a check, with the message for whoever typed the value. */
export type Checked<Value> = { ok: true; value: Value } | { ok: false; error: string };

export const DEFAULT_NETWORK_POLICY: NetworkPolicy = { mode: 'relaxed' };

/** Settings of older versions say `allowInsecureUserEndpoints` where a mode stands now. */
export function normalizeNetworkPolicy(value: unknown): NetworkPolicy {
  const stored = record(value) ?? {};
  const older = stored.allowInsecureUserEndpoints === false ? 'strict' : 'relaxed';
  const mode = stored.mode === 'strict' || stored.mode === 'relaxed' ? stored.mode : older;
  return stored.insecureNoticeAcknowledged === true
    ? { mode, insecureNoticeAcknowledged: true }
    : { mode };
}

/** Whether endpoints that the user typed may be reached without encryption. */
export function isRelaxedNetworkPolicy(settings: unknown): boolean {
  return normalizeNetworkPolicy(record(settings)?.networkPolicy).mode !== 'strict';
}

export function validateNetworkPolicy(value: unknown): Checked<NetworkPolicy> {
  if (value === undefined || value === null) {
    return { ok: true, value: { ...DEFAULT_NETWORK_POLICY } };
  }
  const policy = record(value);
  if (!policy) return { ok: false, error: 'networkPolicy must be an object' };
  const { mode, insecureNoticeAcknowledged } = policy;
  if (mode !== undefined && mode !== 'relaxed' && mode !== 'strict') {
    return { ok: false, error: 'networkPolicy.mode must be relaxed or strict' };
  }
  if (!['undefined', 'boolean'].includes(typeof insecureNoticeAcknowledged)) {
    return { ok: false, error: 'insecureNoticeAcknowledged must be a boolean' };
  }
  return { ok: true, value: normalizeNetworkPolicy(policy) };
}
