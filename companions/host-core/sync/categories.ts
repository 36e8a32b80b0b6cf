import type { ConfigSyncCategory } from '#shared/host';

/** In the order in which they are put in force: what others need comes first. */
const PLACES: Record<ConfigSyncCategory, number> = {
  application: 1,
  projects: 2,
  providers: 3,
  plugins: 4,
  mcp: 5,
  skills: 6,
  subagents: 7,
  instructions: 8,
  memory: 9,
  automation: 10,
  credentials: 11,
};

export const CATEGORIES = (Object.keys(PLACES) as ConfigSyncCategory[]).sort(
  (a, b) => PLACES[a] - PLACES[b],
);
