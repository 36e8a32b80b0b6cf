/*
 * Makes one reader of the web and shares it between the market of servers and the market of
 * skills, then registers their functions for three requests. Search and fetch of skills come from
 * one aggregator, which is made once here, so its caches last from one request to the next.
 */
import type { IpcRegistrar } from '#main/core';
import type { Logger } from '#main/log';
import type { Network } from '#main/network';
import { createReadPublic } from './read-public.ts';
import { createMcpMarketAggregator } from './server-market.ts';
import { createSkillMarketAggregator } from './skill-market.ts';

export interface MarketIpcOptions {
  registrar: IpcRegistrar;
  network: Pick<Network, 'fetchPublic' | 'allowInsecureUserEndpointsEnabled'>;
  logger: Pick<Logger, 'app'>;
}

/** Answers what the markets of servers and skills are asked. */
export function registerMarketIpc({ registrar, network, logger }: MarketIpcOptions): void {
  const readPublic = createReadPublic(network);
  const skills = createSkillMarketAggregator({ readPublic, network, logger });
  registrar.handle('mcpMarketSearch', createMcpMarketAggregator({ readPublic, network, logger }));
  registrar.handle('skillMarketSearch', skills.search);
  registrar.handle('skillMarketFetch', ({ entry }) => skills.fetchEntryDocument(entry));
}
