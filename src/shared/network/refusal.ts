import { CodedError, ErrorCodes } from '#shared/errors';
import { record, trimmed } from '#shared/values';
import { ADDRESS_KINDS, type AddressKind, classifyIpLiteral } from './addresses.ts';
import type { NetworkRoute } from './hosts.ts';

/** By this `name` a refusal is known, also where it arrives as a plain object. */
export const PUBLIC_NETWORK_POLICY_ERROR = 'PublicNetworkPolicyError';

const REASONS = ['url-syntax', 'resolve-failed', 'non-public-address', 'redirect-limit'] as const;
const ROUTES = ['direct', 'proxied', 'unknown'] as const;

export interface NetworkRefusal {
  reason: (typeof REASONS)[number];
  host?: string;
  /** The address that the host turned out to have, and what it is for. */
  address?: string;
  addressKind?: AddressKind;
  route?: NetworkRoute;
}

/** A request that the network policy keeps from being sent. */
export class PublicNetworkPolicyError extends CodedError {
  override readonly name = PUBLIC_NETWORK_POLICY_ERROR;
  declare readonly errorCode: 'NETWORK_RESOLVE_FAILED' | 'NETWORK_POLICY_BLOCKED';
  readonly reason: NetworkRefusal['reason'];
  readonly host?: string;
  readonly address?: string;
  readonly addressKind?: AddressKind;
  readonly route?: NetworkRoute;

  constructor(message: string, refusal: NetworkRefusal = { reason: 'non-public-address' }) {
    const code =
      refusal.reason === 'resolve-failed'
        ? ErrorCodes.NETWORK_RESOLVE_FAILED
        : ErrorCodes.NETWORK_POLICY_BLOCKED;
    super(code, message, { ...refusal });
    this.reason = refusal.reason;
    Object.assign(this, refusal);
  }
}

export function isPublicNetworkPolicyFailure(error: unknown): boolean {
  return record(error)?.name === PUBLIC_NETWORK_POLICY_ERROR;
}

/** The refusal among the causes of an error: the network client wraps what stopped a request. */
export function networkRefusalBehind(error: unknown): PublicNetworkPolicyError | undefined {
  let at = error;
  while (at !== undefined && at !== null && !(at instanceof PublicNetworkPolicyError)) {
    at = record(at)?.cause;
  }
  return at ?? undefined;
}

export function publicNetworkRefusalReason(error: unknown): NetworkRefusal['reason'] | undefined {
  if (!isPublicNetworkPolicyFailure(error)) return undefined;
  return REASONS.find((reason) => reason === record(error)?.reason);
}

/** The details that a refusal carries, as far as they can be believed. */
export function publicNetworkRefusalDetail(error: unknown): NetworkRefusal | undefined {
  const reason = publicNetworkRefusalReason(error);
  const fields = record(error);
  if (!reason || !fields) return undefined;
  const host = trimmed(fields.host);
  const address = trimmed(fields.address);
  const addressKind = ADDRESS_KINDS.find((kind) => kind === fields.addressKind);
  const route = ROUTES.find((known) => known === fields.route);
  return {
    reason,
    ...(host && { host }),
    ...(address && classifyIpLiteral(address) !== 'invalid' && { address }),
    ...(addressKind && { addressKind }),
    ...(route && { route }),
  };
}
