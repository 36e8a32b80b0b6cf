import type { WexaDesktop } from '#shared/ipc';

/** The road to the main process. A page that is opened without the application has none. */
export function windowBridge(): WexaDesktop | undefined {
  return (globalThis as { wexaDesktop?: WexaDesktop }).wexaDesktop;
}
