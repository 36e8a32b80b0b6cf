import { isSafeUserEndpointUrl } from '#shared/network';
import { cutText, recordsOf } from '#shared/values';
import type { McpMarketSource } from './server-entry.ts';
import { isServerId } from './server-rules.ts';
import type { SkillMarketSource } from './skill-entry.ts';

/** With the official registry. */
export const MAX_MARKET_SOURCES = 16;
const MAX_NAME = 64;

export const DEFAULT_MARKET_SOURCE: McpMarketSource = {
  id: 'official',
  name: 'Official registry',
  url: 'https://registry.modelcontextprotocol.io/v0/servers',
  kind: 'registry',
  builtin: true,
};

/** Whether sources may be asked without encryption follows the network policy. */
export interface SourceRules {
  allowInsecureHttp?: boolean;
}

/** Whether a source that the user adds may have this address. */
export const isSafeMarketSourceUrl = (url: unknown, rules?: SourceRules) =>
  isSafeUserEndpointUrl(url, rules);

const nameOf = (name: string, id: string) => cutText(name, MAX_NAME) || id;

/** The user's sources of servers as far as they can be asked, with the official registry. */
export function sanitizeMarketSources(value: unknown, rules: SourceRules = {}): McpMarketSource[] {
  const kept = new Map<string, McpMarketSource>();
  for (const { id, name, url, kind } of recordsOf(value)) {
    if (!isServerId(id) || kept.has(id)) continue;
    if (typeof name !== 'string' || typeof url !== 'string') continue;
    if (kind !== 'registry' && kind !== 'catalog') continue;
    if (id === DEFAULT_MARKET_SOURCE.id) {
      const isReal = url === DEFAULT_MARKET_SOURCE.url && kind === DEFAULT_MARKET_SOURCE.kind;
      if (isReal) kept.set(id, DEFAULT_MARKET_SOURCE);
    } else if (kept.size < MAX_MARKET_SOURCES - 1 && isSafeMarketSourceUrl(url, rules)) {
      kept.set(id, { id, name: nameOf(name, id), url, kind });
    }
  }
  const sources = [...kept.values()];
  return kept.has(DEFAULT_MARKET_SOURCE.id) ? sources : [DEFAULT_MARKET_SOURCE, ...sources];
}

/** The user's sources of skills as far as they can be asked. */
export function sanitizeSkillMarketSources(
  value: unknown,
  rules: SourceRules = {},
): SkillMarketSource[] {
  const kept = new Map<string, SkillMarketSource>();
  for (const { id: given, name, url } of recordsOf(value)) {
    if (typeof given !== 'string' || typeof name !== 'string' || typeof url !== 'string') continue;
    const id = cutText(given, MAX_NAME);
    if (kept.has(id) || !isSafeMarketSourceUrl(url, rules)) continue;
    kept.set(id, { id, name: nameOf(name, id), url });
  }
  return [...kept.values()];
}
