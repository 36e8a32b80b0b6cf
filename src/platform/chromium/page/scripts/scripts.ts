import { createCopies } from '../../../support/copies.ts';
import { type AgentOptions, agent } from './agent.ts';
import { createCrossing } from './crossing.ts';
import { keepManners } from './manners.ts';
import { KEY_IS_KEPT, KEY_PATH } from './messages.ts';
import { createPieceReader, createPieceSender } from './pieces.ts';
import { relay } from './relay.ts';
import { keepTitleBar } from './title-bar.ts';

const NAMES = { meet: 'shell-meet', inward: 'inward', outward: 'outward' };
const KEYS = { keyPath: KEY_PATH, keyIsKept: KEY_IS_KEPT };

const sources = (functions: object) =>
  `{ ${Object.entries(functions)
    .map(([name, source]) => `${name}: ${source}`)
    .join(',\n')} }`;
const RELAY_TOOLS = sources({ createCopies, createCrossing });
const AGENT_TOOLS = sources({
  createCopies,
  createCrossing,
  createPieceReader,
  createPieceSender,
  keepManners,
  keepTitleBar,
});

/** Runs among the page's own scripts. */
export const relaySource = `(${relay})(globalThis, ${JSON.stringify(NAMES)}, ${RELAY_TOOLS});`;

/** Runs in a world of its own. The bridge script finds its host in the variable `bridgeHost`. */
export function agentSource(
  options: Omit<AgentOptions, keyof typeof NAMES | keyof typeof KEYS>,
  bridge: string | undefined,
): string {
  const host = bridge === undefined ? 'undefined' : `function (bridgeHost) {\n${bridge}\n}`;
  return `(${agent})(globalThis, ${JSON.stringify({ ...options, ...NAMES, ...KEYS })}, ${AGENT_TOOLS}, ${host});`;
}
