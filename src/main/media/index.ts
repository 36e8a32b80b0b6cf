/** Pictures and films that the service makes for the agent. */
import type { LocalToolHandler } from '#main/children';
import { type Backends, notAvailableYet } from '#main/core';

export { createImageGenerationTool } from './pictures/tool.ts';

export interface MediaToolOptions {
  dataDir: string;
  backends: Backends;
}

export const createPlatformMediaTool =
  (_: MediaToolOptions): LocalToolHandler =>
  () => ({ ok: false, isError: true, content: `${notAvailableYet('PlatformMedia').message}.` });
