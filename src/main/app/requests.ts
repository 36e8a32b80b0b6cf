import type { IpcRegistrar } from '#main/core';
import { notAvailableYet } from '#main/core';
import type { RequestKey } from '#shared/ipc';

/** What to call the areas that are still to be built, by the beginning of their requests' names. */
const LATER: [RegExp, string][] = [
  [/^(?:phone)/, 'The phone link'],
  [/^(?:speech|voice)/, 'Voice'],
  [/^(?:account|platform|reporting)/, 'The account'],
  [/^(?:remoteHost)/, 'Working on remote hosts'],
  [/^(?:mcp)/, 'MCP servers'],
  [/^(?:skill|subagent)/, 'Managing skills and subagents'],
  [/^(?:plugin|market|extensions|commandPalette)/, 'Plugins'],
  [/^(?:browser|fs|composer|clipboard|pulls|workspace|stats|project)/, 'Files and projects'],
];

/** Answers, for the requests that no area took, that their area is still to come. */
export function registerLaterRequests(registrar: IpcRegistrar, missing: RequestKey[]): void {
  for (const key of missing) {
    const area = LATER.find(([name]) => name.test(key))?.[1] ?? key;
    registrar.handle(key, () => {
      throw notAvailableYet(area);
    });
  }
}
