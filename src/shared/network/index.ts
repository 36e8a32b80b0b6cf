export {
  ADDRESS_KINDS,
  classifyIpLiteral,
  isCloudMetadataAddress,
  isCloudMetadataHost,
} from './addresses.ts';
export { isAllowedHttpUrl, parseAllowedExternalUrl } from './external.ts';
export { inspectHeaderValue, isCredentialHeader, normalizeProviderHeaders } from './headers.ts';
export {
  classifyProxyRoute,
  isAcceptableResolvedAddress,
  isAcceptableUserEndpointAddress,
  isProxyFakeIpAddress,
  isPublicHostname,
  isPublicHttpsUrl,
  isSafeUserEndpointUrl,
  isUserSuppliedHostname,
  type NetworkRoute,
} from './hosts.ts';
export { loggableUrl } from './loggable.ts';
export {
  type Checked,
  DEFAULT_NETWORK_POLICY,
  isRelaxedNetworkPolicy,
  type NetworkPolicy,
  normalizeNetworkPolicy,
  validateNetworkPolicy,
} from './policy.ts';
export {
  DEFAULT_NETWORK_PROXY_BYPASS,
  formatProxyHref,
  type NetworkProxySettings,
  normalizeNetworkProxy,
  parseProxyUrl,
  validateNetworkProxy,
} from './proxy.ts';
export { isRefusedByProxy, PROXY_REFUSED, proxyAgentOptions } from './proxy-agent.ts';
export { createProxyChoice, PROXY_SETTINGS_VARIABLE } from './proxy-choice.ts';
export { PROXY_ENV_KEYS, proxyVariablesOf, stripProxyEnv } from './proxy-env.ts';
export {
  type NetworkRefusal,
  networkRefusalBehind,
  PublicNetworkPolicyError,
  publicNetworkRefusalDetail,
  publicNetworkRefusalReason,
} from './refusal.ts';
