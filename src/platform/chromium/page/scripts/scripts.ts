import { createCopies } from '../../../support/copies.ts';
import { type AgentOptions, agent } from './agent.ts';
import { createCrossing } from './crossing.ts';
import { relay } from './relay.ts';

const NAMES = { meet: 'shell-meet', inward: 'inward', outward: 'outward' };
const TOOLS = `{ createCopies: ${createCopies}, createCrossing: ${createCrossing} }`;

/** Runs among the page's own scripts. */
export const relaySource = `(${relay})(globalThis, ${JSON.stringify(NAMES)}, ${TOOLS});`;

/** Runs in a world of its own. The bridge script finds its host in the variable `bridgeHost`. */
export function agentSource(
  options: Omit<AgentOptions, keyof typeof NAMES>,
  bridge: string | undefined,
): string {
  const host = bridge === undefined ? 'undefined' : `function (bridgeHost) {\n${bridge}\n}`;
  return `(${agent})(globalThis, ${JSON.stringify({ ...options, ...NAMES })}, ${TOOLS}, ${host});`;
}
