import type { SendToRenderer } from '#main/core';
import {
  DEFAULT_NETWORK_POLICY,
  type NetworkPolicy,
  normalizeNetworkPolicy,
} from '#shared/network';

/** The network policy in force, and the one notice that belongs to it. */
export interface PolicyInForce {
  /** Whether the policy lets more through than the strict one. */
  relaxedNetworkPolicyEnabled(): boolean;
  /** Whether endpoints that the user typed may be reached without encryption. */
  allowInsecureUserEndpointsEnabled(): boolean;
  /** Call it before such a request. The user is told once, until they have said that they know. */
  noteInsecureUserEndpoint(host: string): void;
}

export function createNetworkPolicy(
  sendToRenderer: SendToRenderer,
): PolicyInForce & { apply(section: unknown): void } {
  let policy: NetworkPolicy = DEFAULT_NETWORK_POLICY;
  let isNoticeSent = false;

  const isRelaxed = () => policy.mode !== 'strict';
  return {
    apply(section) {
      policy = normalizeNetworkPolicy(section);
    },
    relaxedNetworkPolicyEnabled: isRelaxed,
    allowInsecureUserEndpointsEnabled: isRelaxed,
    noteInsecureUserEndpoint(host) {
      if (isNoticeSent || !isRelaxed() || policy.insecureNoticeAcknowledged) return;
      isNoticeSent = true;
      sendToRenderer('insecureEndpointNotice', { host });
    },
  };
}
