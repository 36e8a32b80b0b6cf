import type { LocalToolHandler } from '#main/children';
import { type Backends, notAvailableYet } from '#main/core';
import type { JsonRecord } from '#shared/values';

export interface MediaToolOptions {
  dataDir: string;
  backends: Backends;
}

export interface ImageToolOptions extends MediaToolOptions {
  /** Told how each picture came about, or why not. */
  onDiagnostic(diagnostic: ImageGenerationDiagnostic): void;
  /** Whether pictures may be fetched from addresses that a transparent proxy made up. */
  allowFakeIp(): boolean;
}

export interface ImageGenerationDiagnostic extends JsonRecord {
  sessionId: string;
  requestId: string;
  outcome: string;
}

const resting =
  (what: string): LocalToolHandler =>
  () => ({ ok: false, isError: true, content: `${notAvailableYet(what).message}.` });

/** Until media can be made, the agent is told so. */
export const createPlatformMediaTool = (_: MediaToolOptions): LocalToolHandler =>
  resting('PlatformMedia');
export const createImageGenerationTool = (_: ImageToolOptions): LocalToolHandler =>
  resting('GenerateImages');
